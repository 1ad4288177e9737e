// For tests: a PCI function whose classification engines are set up. The chip's registers are plain memory.
#pragma once
#include "adapter/chip.h"
#include "bench.h"
#include "classify/init.h"
#include "classify/state.h"
#include <gtest/gtest.h>

using words = std::vector<uint32_t>;

// The values of driver_flag for a chip of each generation, after the driver is loaded.
inline constexpr uint32_t zv2_chip = 0, p3_chip = 0x2, p4_chip = 0x62, p45_chip = 0x162;

inline constexpr uint32_t transmit = 0x1000000; // above the receive engine
inline constexpr uint32_t older_sram = 0x1040000, p4_sram = 0x10C0000;

struct EngineBench : Bench {
    lm_device& function = device();
    std::string traced;

    explicit EngineBench(uint32_t flags, size_t memory_size = 16 << 20) : Bench("", memory_size) {
        board->inside().registers.keeps = {}; // it has the registers of any chip
        function.driver_flag = flags;
        function.vnic_id = 9;
        function.port_num = 2;
        current = this;
        host::set_trace_output([](std::string_view text) { current->traced += text; });
    }
    ~EngineBench() {
        host::set_trace_output([](std::string_view) {});
    }

    EngineBench& loaded() {
        EXPECT_EQ(lm_cfa_init(function), 0);
        return *this;
    }

    uint32_t at(uint32_t address) { return board->inside().registers.read(address); }
    words at(uint32_t address, uint32_t count) {
        words found;
        for (uint32_t i = 0; i < count; ++i) found.push_back(at(address + 4 * i));
        return found;
    }
    void put(uint32_t address, const words& values) {
        for (uint32_t i = 0; i < values.size(); ++i) board->inside().registers.write(address + 4 * i, values[i]);
    }
    words row(uint32_t select, uint32_t number, uint32_t data, uint32_t count) {
        put(select, {number});
        return at(data, count);
    }
    bool said(std::string_view text) {
        os_if_trace_flush_ring();
        return traced.find(text) != std::string::npos;
    }

private:
    static inline EngineBench* current;
};
