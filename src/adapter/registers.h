// The chip's registers: plain 32-bit storage, with rules for those that the tool waits for.
#pragma once
#include "platform/clock.h"
#include <cstdint>
#include <map>
#include <vector>

namespace adapter {

class Registers {
public:
    explicit Registers(platform::Clock& clock);
    ~Registers();
    Registers(const Registers&) = delete;
    Registers& operator=(const Registers&) = delete;

    uint32_t read(uint32_t address);
    void write(uint32_t address, uint32_t value);

private:
    struct PortMacro { // a register file behind a command register and data words: low, then high
        std::map<uint32_t, uint64_t> values;
        uint32_t selected = 0;
        bool high = false;
        uint32_t read();
        void write(uint32_t word);
    };

    platform::Clock& clock;
    uint32_t* words;                 // the whole address space; a page exists once it is touched
    std::vector<uint8_t> first_rule; // for each page the number of its first rule, from 1; 0: it has none
    PortMacro port_macro;
};

}
