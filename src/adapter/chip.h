// The state of one simulated chip, which its PCI functions and its blocks share.
#pragma once
#include "adapter/board.h"
#include "adapter/bus.h"
#include "adapter/clock.h"
#include "adapter/faults.h"
#include "adapter/firmware.h"
#include "adapter/function.h"
#include "adapter/model.h"
#include "adapter/nvram/nvram.h"
#include "platform/platform.h"
#include <random>
#include <typeindex>

namespace adapter {

// The state of a network port, as far as several blocks need it.
struct Port {
    bool is_looped() const { return mac_looped || phy_looped; }

    // Returns the speed of the port's link in Mbit/s, or 0 if there is no link. The link may have been brought up by
    // the firmware, or by the tool without the firmware.
    std::function<uint32_t()> line_speed;
    bool mac_looped = false, phy_looped = false;
    // The speeds that the firmware may use for the port, with a bit for each speed as in Model::port_speeds. The value
    // is 0 if the firmware doesn't control the port.
    uint32_t firmware_speeds = 0;
};

struct Chip {
    Chip(const Model& row, Clock& time, platform::Memory& all_memory) : model(row), clock(time), memory(all_memory) {}

    // Returns the chip's only object of the type State. The first call creates this object, and passes the chip to its
    // constructor if the constructor takes one. The object lives as long as the chip.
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

    // Calls WORK after NS nanoseconds of virtual time, unless the chip no longer exists by then.
    void later(uint64_t ns, std::function<void()> work) {
        clock.later(ns, [there = std::weak_ptr(life), work = std::move(work)] {
            if (!there.expired()) work();
        });
    }

    // Takes the adapter off the PCI bus for NS nanoseconds. During this time, every read from the adapter returns all
    // ones.
    void leave_bus(uint64_t ns) {
        on_bus = false;
        later(ns, [this] { on_bus = true; });
    }

    // Returns a random number between LEAST and MOST, for operations that don't always take equally long. The random
    // numbers are the same in every run of the program.
    uint64_t duration(uint64_t least, uint64_t most) { return least + durations() % (most - least + 1); }

    // Returns a 32-bit word of a function's configuration space. The faults named `unmapped` and `pcie` change some of
    // these words.
    uint32_t config_word(const Function& function, uint32_t offset) const;

    // Returns SIZE bytes of the host's memory. Returns nothing if the host has no memory there, or if it has switched
    // off bus mastering for all functions.
    std::span<uint8_t> host_memory(uint64_t address, uint64_t size) const;

    // Sends an MSI-X interrupt: writes the vector's data to the vector's address. If MSI-X is off or the vector is
    // masked, nothing is sent.
    void raise(uint8_t function, uint32_t vector);

    const Model& model;
    Clock& clock;
    Faults faults;
    Bus registers{faults}; // the chip's address space, as the host sees it
    // The address space of the chip's management processor. The debug UART and the firmware's debug requests access it.
    Bus processor{faults};
    Nvram nvram{faults};
    Firmware firmware{*this};
    Firmware kong{*this};                   // the firmware of the processor KONG, which receives requests of its own
    std::map<uint32_t, Function> functions; // by function number: PCI device * 8 + PCI function
    // This function is called when the host writes a 32-bit word to BAR 1. BAR 1 holds the doorbells: registers by
    // which a driver tells the chip of new ring entries.
    std::function<void(uint8_t function, uint32_t offset, uint32_t value)> doorbell;
    std::array<Port, 4> ports;
    struct Range {
        uint32_t start, size;
    };
    std::vector<Range> guarded; // the host's writes to these registers are ignored until the host has unlocked them
    bool on_bus = true;

private:
    platform::Memory& memory;
    std::map<std::type_index, std::shared_ptr<void>> states;
    std::minstd_rand durations;
    std::shared_ptr<char> life = std::make_shared<char>();
};

// Adds the adapter's physical and virtual PCI functions to the host. START is the first of the PCI addresses that the
// host has reserved for the board.
void add_functions(Chip& chip, Functions& host, platform::Location slot, uint32_t start);
// Reads or writes memory at a PCI address: see Board::access_memory().
bool access_memory(Chip& chip, uint64_t address, int width, uint64_t& value, bool writes);
// Adds the PCI bridge to which the adapter is connected.
void add_root_port(Chip& chip, Functions& host, platform::Location port, uint8_t bus, uint32_t start);
// Adds a PCI bridge that has nothing to do with the adapter.
void add_bridge(Functions& host);
std::unique_ptr<platform::SerialPort> debug_uart(Chip& chip);

}
