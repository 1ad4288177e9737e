// An address space of the chip: plain 32-bit storage, in which blocks claim the registers that do something.
#pragma once
#include "adapter/faults.h"
#include <cstdint>
#include <functional>
#include <vector>

namespace adapter {

class Bus {
public:
    using Reader = std::function<uint32_t(uint32_t address)>;
    using Writer = std::function<void(uint32_t address, uint32_t value)>;
    using Locator = std::function<uint32_t&(uint32_t address)>;

    explicit Bus(const Faults& chip_faults);
    ~Bus();
    Bus(const Bus&) = delete;
    Bus& operator=(const Bus&) = delete;

    uint32_t read(uint32_t address); // the fault "stuck" acts here
    void write(uint32_t address, uint32_t value);
    uint32_t& stored(uint32_t address) { return words[address / 4]; } // behind the claims
    uint32_t latched(uint32_t address);                               // the same, but for the fault "stuck"

    // Reader and writer stand in place of the storage; an empty one leaves it. An overlap stops the start.
    void claim(uint32_t start, uint32_t bytes, Reader read, Writer write = {});
    void alias(uint32_t start, uint32_t bytes, Bus& other, uint32_t there);
    void redirect(uint32_t start, uint32_t bytes, Locator word); // to storage that a select register chooses
    bool is_claimed(uint32_t address) const { return find(address) != nullptr; }

    // Returns the bits of a written value that stay, if no block has a claim. Without it the chip has all registers.
    std::function<uint32_t(uint32_t address)> keeps;

private:
    struct Claim {
        uint32_t first, last;
        Reader read;
        Writer write;
    };
    const Claim* find(uint32_t address) const;

    const Faults& faults;
    uint32_t* words;           // the whole address space; a page exists once it is touched
    std::vector<Claim> claims; // by address
};

}
