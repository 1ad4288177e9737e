// Checks how the chip's packet buffers are used. Each class of service has some buffers of its own. It also belongs to
// one of four pools, and shares the pool's buffers with other classes.
#include "debug/sections/health/checks.h"

using namespace debug;

namespace {

constexpr uint32_t pools = 4, classes = 20, with_internal = classes + 1;
constexpr uint32_t buffer_bytes = 128;

// Offsets of registers in a buffer manager. There is a row of registers at each offset, with one register for each
// class of service or for each pool.
constexpr uint32_t full_threshold = 0x100, most_allowed = 0x900, reserved_of = 0xB00, used_of = 0xD00, pool_of = 0x1000;
constexpr uint32_t shared_of = 0xF04, allocated_of = 0x1230;

struct buffer_manager {
    const char *name, *capitals;
    uint32_t base;
    uint32_t chip::sizes::*bytes; // the size of all buffers together
    uint32_t budgeted_classes;

    // Returns the number of all buffers, or 0 if it isn't known for this chip.
    uint32_t buffers() const { return chip_sizes().*bytes / buffer_bytes; }
    uint32_t at(uint32_t row, uint32_t index) const { return nth(base + row, index).all; }
};
constexpr buffer_manager transmit = {"Tx", "TX", 0x190000, &chip::sizes::tx_bytes, with_internal};
constexpr buffer_manager receive = {"Rx", "RX", 0x230000, &chip::sizes::rx_bytes, classes};

void report_budget(const buffer_manager& side) {
    uint32_t all_shared = 0, all_reserved = 0;
    for (uint32_t pool = 0; pool < pools; ++pool) {
        const uint32_t shared = side.at(shared_of, pool);
        all_shared += shared;
        for (uint32_t cos = 0; cos < side.budgeted_classes; ++cos) {
            if (side.at(pool_of, cos) != pool) continue;

            const uint32_t reserved = side.at(reserved_of, cos), full = side.at(full_threshold, cos);
            all_reserved += reserved;
            if (reserved && side.at(most_allowed, cos) > reserved && reserved + shared != full)
                print("shared:%u + reserved:%u != full:%u for %s COS%u\n", shared, reserved, full, side.capitals, cos);
        }
    }

    const uint32_t total = all_shared + all_reserved, most = side.buffers();
    if (most == 0) return;
    if (total <= most) return print("%s: %u of max %u used\n", side.name, total, most);
    print("%s: actual mbuf:%u (shared:%u + reserved:%u) > max:%u\n", side.name, total, all_shared, all_reserved, most);
}

void report_consumption(const buffer_manager& side, uint32_t pool) {
    uint32_t consumed = 0;
    for (uint32_t cos = 0; cos < with_internal; ++cos) {
        if (side.at(pool_of, cos) != pool) continue;

        const uint32_t used = side.at(used_of, cos), reserved = side.at(reserved_of, cos);
        if (used <= reserved) continue;
        print("%s COS%u consumed %u shared mbuf%u\n", side.name, cos, used - reserved, pool + 1);
        consumed += used - reserved;
    }

    const uint32_t allocated = side.at(allocated_of, pool) >> 16;
    if (allocated != consumed) {
        print("%s shared mbuf%u allocated: (%u) != computed(%u)\n", side.name, pool + 1, allocated, consumed);
    } else if (allocated) {
        print("%s shared mbuf%u allocated: %u\n", side.name, pool + 1, allocated);
    }
}

// Returns how many buffers the queues of the RDMA transmitter hold, for each class of service.
std::array<uint32_t, classes> held_by_trp() {
    constexpr uint32_t queues = 4, queue_control = 0x5300400, prefetched = 0x5300800;

    std::array<uint32_t, classes> held{};
    for (uint32_t queue = 0; queue < queues; ++queue) {
        const uint32_t cos = nth(queue_control, queue)(8, 15);
        if (cos < classes) held[cos] += nth(prefetched, queue)(0, 15);
    }
    return held;
}

}

void hwdiag_tx_mbuf(findings& found) {
    constexpr uint32_t ports = 3, current_credit = 0x2401300, most_credit = 0x7FF;

    for (const buffer_manager& side : {transmit, receive}) {
        report_budget(side);
        for (uint32_t pool = 0; pool < pools; ++pool) report_consumption(side, pool);
    }
    for (uint32_t port = 0; port < ports; ++port) {
        if (const reg credit = nth(current_credit, port); credit.all > most_credit)
            found.error("port %u credit overflow: 0x%x\n", port, credit);
    }
}

void hwdiag_mbuf_leaks(findings& found) {
    constexpr uint32_t queue_control = 0x104000, initial_credit = 62;
    constexpr debug_port queues = {0x100028, 0x100034};

    const auto trp = held_by_trp();
    for (uint32_t cos = 0; cos < classes; ++cos) {
        if (!nth(queue_control, cos)[0]) continue;

        const uint32_t tdi = queues.select(cos << 9)(11, 17);
        if (const uint32_t credit = host_reg(queues.status)(25, 31); credit != initial_credit) {
            print("COS%u TE credit %u does not match initial default for %s\n.", cos, credit, cur_chip_name);
        }
        if (const uint32_t used = nth(transmit.base + used_of, cos)(0, 12); used != tdi + trp[cos]) {
            print("MBUF leak detected on COS %u\n", cos);
            found.error("COS %u MBUF allocation does NOT match the sum of TDI and TRP allocation: %u %u %u\n", cos, tdi,
                        trp[cos], used);
        }
    }
}
