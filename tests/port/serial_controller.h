// The serial controller of chips that have an external PHY. It reads the EEPROM of an optical module over a two-wire
// bus.
#pragma once
#include "adapter/chip.h"
#include "adapter/parts/module.h"
#include "formats/bytes.h"
#include <utility>

class SerialController {
public:
    explicit SerialController(adapter::Chip& board) : chip(board) {
        chip.registers.claim(control, 4, {}, [this](uint32_t, uint32_t value) { command(value); });
        chip.registers.claim(data, 16,
                             [this](uint32_t address) { return formats::get<uint32_t>(buffer, address - data); });
    }

private:
    static constexpr uint32_t control = 0x85900, target = 0x85904, data = 0x85920;
    static constexpr uint32_t enabled = 1u << 31, outcome = 0x30000, done = 0x10000, no_answer = 0x20000;

    // Carries out a command. If the controller was off, the command only switches it on. A transfer takes some
    // time, and a new command aborts the transfer.
    void command(uint32_t word) {
        constexpr uint64_t us = 1000;
        uint32_t& shown = chip.registers.stored(control);
        const bool was_enabled = shown & enabled;
        shown = word & ~outcome;
        ++commands;
        if (!was_enabled) return;

        chip.later(chip.duration(200 * us, 8000 * us), [this, &shown, own = commands] {
            if (own == commands) shown = run(shown);
        });
    }

    // Carries out a transfer. Returns the new value of the control register.
    uint32_t run(uint32_t command) {
        constexpr uint32_t send_address = 0xA, read = 0x9;
        switch (command >> 28) {
        case send_address: return command | (address() ? done : no_answer);
        case read: return command | (receive(command >> 8 & 0xFF, command & 0xFF) ? done : no_answer);
        default: return command;
        }
    }

    bool address() {
        offset = chip.registers.stored(target) & 0xFFFF;
        return chip.own<adapter::Module>().read(device(), offset, {});
    }

    bool receive(uint32_t place, uint32_t count) {
        if (place + count > buffer.size()) return false;
        return chip.own<adapter::Module>().read(device(), std::exchange(offset, offset + count),
                                                {buffer.data() + place, count});
    }

    uint32_t device() { return chip.registers.stored(target) >> 16; }

    adapter::Chip& chip;
    uint64_t commands = 0;
    uint32_t offset = 0; // address of the next read from the module
    std::array<uint8_t, 16> buffer{};
};
