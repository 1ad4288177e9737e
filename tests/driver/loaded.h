// For tests: a simulated board with a PCI function that load() starts through the firmware, and a record of all
// requests.
#pragma once
#include "bench.h"
#include "driver/life_cycle.h"
#include "formats/bytes.h"
#include "host/time.h"

// Records every request, and passes it on to the simulated function.
struct Listener : platform::PciFunction {
    using request = std::array<uint8_t, hwrm_window_size>;

    platform::PciFunction& real;
    request window{};
    std::vector<request> requests;
    std::function<void(uint16_t type, std::span<uint8_t> response)> edit; // changes what the firmware responds
    std::function<void()> written = [] {};                                // called after each write to a BAR
    platform::Memory& memory;

    Listener(platform::PciFunction& io, platform::Memory& arena) : real(io), memory(arena) {}
    platform::Location location() const override { return real.location(); }
    int config_read(uint32_t at, int width, uint32_t& value) override { return real.config_read(at, width, value); }
    int config_write(uint32_t at, int width, uint32_t value) override { return real.config_write(at, width, value); }
    int bar_read(int bar, uint64_t at, int width, uint64_t& value) override {
        return real.bar_read(bar, at, width, value);
    }
    int bar_write(int bar, uint64_t at, int width, uint64_t value) override {
        const int status = real.bar_write(bar, at, width, value);
        written();
        if (bar == 0 && at >= 0x200 && at < 0x280) formats::put(window, at - 0x200, static_cast<uint32_t>(value));
        if (bar != 0 || at != 0x300) return status;

        requests.push_back(window);
        if (!edit) return status;

        os_if_udelay(4000); // until the response has come
        edit(formats::get<uint16_t>(window), memory.at(formats::get<uint64_t>(window, 8), 704));
        return status;
    }

    std::vector<uint16_t> types() const {
        std::vector<uint16_t> all;
        for (const request& sent : requests) all.push_back(formats::get<uint16_t>(sent));
        return all;
    }
    // Returns one field of every request of a type.
    template <class Field> std::vector<uint64_t> fields(uint16_t type, size_t offset) const {
        std::vector<uint64_t> all;
        for (const request& sent : requests) {
            if (formats::get<uint16_t>(sent) == type) all.push_back(formats::get<Field>(sent, offset));
        }
        return all;
    }
};

struct DriverBench : Bench {
    Listener wire;
    lm_device function{wire};
    chip::settings& settings = function.settings;

    explicit DriverBench(std::string_view words = "", size_t number = 0)
        : Bench(words), wire((device(), br_devices()[number]->device->pci_io), memory) {
        um_setup_drv(function);
        hwrm_set_mode(function, 1);
        settings.rx_desc_cnt.fill(8); // the test has little memory
    }
    ~DriverBench() {
        hwrm_set_mode(function, 0);
        um_fini_drv(function);
    }

    bool load() { return um_init_drv(function) == 0 && um_start_drv(function) == 0; }
    std::pair<size_t, size_t> held() const { return {memory.blocks_taken(), board->ids_taken()}; }
};
