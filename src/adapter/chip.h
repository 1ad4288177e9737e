// What the functions and the blocks of one board share.
#pragma once
#include "adapter/bus.h"
#include "adapter/faults.h"
#include "adapter/firmware.h"
#include "adapter/function.h"
#include "adapter/model.h"
#include "adapter/nvram/nvram.h"
#include "platform/platform.h"
#include <random>
#include <typeindex>

namespace adapter {

// What the blocks tell each other of a port.
struct Port {
    bool is_looped() const { return mac_looped || phy_looped; }

    std::function<uint32_t()> line_speed; // of its link, whoever brought it up, in Mb/s; 0: none
    bool mac_looped = false, phy_looped = false;
    uint32_t firmware_speeds = 0; // while the firmware runs the port: those it may use, as in Model::port_speeds
};

struct Chip {
    Chip(const Model& row, platform::Clock& time, platform::Arena& arena) : model(row), clock(time), memory(arena) {}

    // A block's state, made at its first use (from the chip, if it takes one) and kept as long as the chip lives.
    template <class State> State& own() {
        std::shared_ptr<void>& state = states[typeid(State)];
        if (state) return *static_cast<State*>(state.get());

        if constexpr (std::is_default_constructible_v<State>) {
            state = std::make_shared<State>();
        } else {
            state = std::make_shared<State>(*this);
        }
        return *static_cast<State*>(state.get());
    }

    // Does the work after so long, unless the chip is gone by then.
    void later(uint64_t ns, std::function<void()> work) {
        clock.later(ns, [there = std::weak_ptr(life), work = std::move(work)] {
            if (!there.expired()) work();
        });
    }

    // Every access reads as all ones meanwhile.
    void leave_bus(uint64_t ns) {
        on_bus = false;
        later(ns, [this] { on_bus = true; });
    }

    // What takes the chip now this long and now that, from a sequence that is the same in every run.
    uint64_t duration(uint64_t least, uint64_t most) { return least + durations() % (most - least + 1); }

    // A word of a function's configuration space, as faults of the bus show it.
    uint32_t config_word(const Function& function, uint32_t offset) const;

    // Writes the vector's data to its address, unless MSI-X is off or the vector masked.
    void raise(uint8_t function, uint32_t vector);

    const Model& model;
    platform::Clock& clock;
    platform::Arena& memory;
    Faults faults;
    Bus registers{faults}; // as the host sees the chip
    Bus processor{faults}; // as the debug UART and the firmware's debug requests do
    Nvram nvram{faults};
    Firmware firmware{*this};
    Firmware kong{*this};                   // that of another processor, which has a channel of its own
    std::map<uint32_t, Function> functions; // by number: device * 8 + function
    std::function<void(uint8_t function, uint32_t offset, uint32_t value)> doorbell; // a dword written to BAR 1
    std::array<Port, 4> ports;
    struct Range {
        uint32_t start, size;
    };
    std::vector<Range> guarded; // registers where the host's writes are dropped until it has unlocked them
    bool on_bus = true;

private:
    std::map<std::type_index, std::shared_ptr<void>> states;
    std::minstd_rand durations;
    std::shared_ptr<char> life = std::make_shared<char>();
};

void add_functions(Chip& chip, platform::Host& host, platform::Location slot);              // physical and virtual ones
void add_root_port(Chip& chip, platform::Host& host, platform::Location port, uint8_t bus); // the bridge above them
void add_bridge(platform::Host& host); // a function that isn't the adapter's
std::unique_ptr<platform::SerialPort> debug_uart(Chip& chip);

}
