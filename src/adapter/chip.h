// What the functions of one board share.
#pragma once
#include "adapter/faults.h"
#include "adapter/firmware.h"
#include "adapter/nvram.h"
#include "adapter/registers.h"
#include "platform/platform.h"

namespace adapter {

struct Model {
    std::string_view name;
    uint16_t device_id;
    uint8_t functions, vfs;  // virtual ones of each function
    uint8_t revision, metal; // 1 and 0: B0
    uint32_t release_id;
    uint32_t window_base; // where BAR 0 has the register of window 0
    uint8_t link_speed, link_width;
    uint32_t port_speeds; // a bit each for 1, 10, 25, 40, 50, 100 and 200 Gbit/s
};

struct Chip {
    Chip(const Model& row, platform::Clock& clock, platform::Arena& arena)
        : model(row), memory(arena), registers(clock) {}

    uint32_t read_register(uint32_t address) {
        const uint32_t* const stuck = faults.stuck_register(address);
        return stuck ? *stuck : registers.read(address);
    }
    void write_register(uint32_t address, uint32_t value) { registers.write(address, value); }

    const Model& model;
    platform::Arena& memory;
    Faults faults;
    Registers registers;
    Nvram nvram{faults};
    Firmware firmware{*this};
};

void add_functions(Chip& chip, platform::Host& host); // physical and virtual ones
void add_bridge(platform::Host& host);                // a function that isn't the adapter's
std::unique_ptr<platform::SerialPort> debug_uart(Chip& chip);

}
