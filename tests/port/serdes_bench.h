// A simulated SerDes core without the rest of the chip. Its bus is like the one that the port macro provides.
#pragma once
#include "adapter/serdes/core.h"
#include "fake_host.h"
#include "port/serdes/qscf16/kavrel16.h"

// Returns the description of another model or revision of the same core. With the id 0, the core has no PCS.
constexpr adapter::serdes::Kind with_id(adapter::serdes::Kind kind, uint16_t serdes_id) {
    kind.serdes_id = serdes_id;
    return kind;
}

struct SerdesBench : FakeHost {
    adapter::Faults faults;
    adapter::serdes::Core core;
    phyhub_bus_t bus = {.name = "bench", .read = read, .write = write, .flags = PHYHUB_BUS_TAKES_AER};
    uint64_t reads = 0, writes = 0;
    uint64_t failing_access = UINT64_MAX; // number of this access, reads and writes together

    explicit SerdesBench(const adapter::serdes::Kind& kind) : core(kind, faults) {
        kavrel16_qsc_INTERNAL_info_block().reset();
    }

    phyhub_access_t access(uint32_t lane_mask) { return {.user = this, .bus = &bus, .lane_mask = lane_mask}; }

private:
    static uint8_t device(uint32_t address) { return static_cast<uint8_t>(address >> 27); }

    static int read(void* user, uint32_t, uint32_t address, uint32_t& value) {
        SerdesBench& bench = *static_cast<SerdesBench*>(user);
        if (bench.reads++ + bench.writes == bench.failing_access) return -1;

        const uint8_t lane = adapter::serdes::lanes_of_code(address >> 16 & 7).front();
        value = bench.core.read(device(address), lane, static_cast<uint16_t>(address));
        return 0;
    }

    static int write(void* user, uint32_t, uint32_t address, uint32_t value) {
        SerdesBench& bench = *static_cast<SerdesBench*>(user);
        if (bench.reads + bench.writes++ == bench.failing_access) return -1;

        for (const uint8_t lane : adapter::serdes::lanes_of_code(address >> 16 & 7))
            bench.core.write(device(address), lane, static_cast<uint16_t>(address), static_cast<uint16_t>(value));
        return 0;
    }
};
