// The receive queues, one for each class of service of a port, as a host has programmed them.
#pragma once
#include "adapter/packets/statistics.h"
#include "adapter/parts/table.h"

namespace adapter {

class ReceiveQueues {
public:
    ReceiveQueues(Bus& bus, Statistics& counters) : registers(bus), statistics(counters), by_class(bus, lookup) {}

    // TAG: TPID << 16 | TCI, or 0. False: the frame's queue has no room for it.
    bool take(uint8_t port, uint32_t tag, formats::bytes frame);

private:
    static constexpr Table::Layout lookup{0x214E24, 0x214E28, 1, 64};

    Bus& registers;
    Statistics& statistics;
    Table by_class; // queues, by port and class
};

}
