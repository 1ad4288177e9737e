// An address space of the simulated chip. It is plain 32-bit storage, in which blocks claim the registers that do
// something when they are read or written.
#pragma once
#include "adapter/faults.h"
#include <cstdint>
#include <functional>
#include <memory>
#include <vector>

namespace adapter {

class Bus {
public:
    using Reader = std::function<uint32_t(uint32_t address)>;
    using Writer = std::function<void(uint32_t address, uint32_t value)>;
    using Locator = std::function<uint32_t&(uint32_t address)>;

    explicit Bus(const Faults& chip_faults);
    ~Bus() = default;
    Bus(const Bus&) = delete;
    Bus& operator=(const Bus&) = delete;

    uint32_t read(uint32_t address); // the value as the host reads it; the fault named `stuck` can change it
    void write(uint32_t address, uint32_t value);
    // Returns the storage of a register. The functions that claim() has set for the register aren't called.
    uint32_t& stored(uint32_t address) {
        uint32_t*& page = pages[address / page_bytes];
        if (!page) join(address, 1);
        return page[address % page_bytes / 4];
    }
    // Puts the storage of a range into one piece, so that a pointer to one register reaches the registers after it too.
    void join(uint32_t start, uint32_t bytes);
    uint32_t latched(uint32_t address); // the stored value, or the value that the fault `stuck` gives

    // Calls READ and WRITE when registers of this range are accessed. If one of the two is empty, that kind of access
    // uses the storage. If two blocks claim the same register, the program aborts.
    void claim(uint32_t start, uint32_t bytes, Reader read, Writer write = {});
    // Makes this range show the registers of the bus OTHER from the address THERE on.
    void alias(uint32_t start, uint32_t bytes, Bus& other, uint32_t there);
    // For each access to this range, calls WORD and uses the storage that it returns. With this, a select register can
    // decide which storage the range shows.
    void redirect(uint32_t start, uint32_t bytes, Locator word);
    bool is_claimed(uint32_t address) const { return find(address) != nullptr; }

    // A function that returns which bits of a written value an unclaimed register keeps. If the function isn't set, all
    // registers keep all bits.
    std::function<uint32_t(uint32_t address)> keeps;

private:
    struct Claim {
        uint32_t first, last;
        Reader read;
        Writer write;
    };
    const Claim* find(uint32_t address) const;

    const Faults& faults;
    static constexpr uint32_t page_bytes = 1 << 16;
    std::vector<uint32_t*> pages = std::vector<uint32_t*>((size_t{1} << 32) / page_bytes); // null before the first use
    std::vector<std::unique_ptr<uint32_t[]>> pieces; // the memory that PAGES point to
    std::vector<Claim> claims;                       // sorted by address
};

}
