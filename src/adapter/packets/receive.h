// What a port has received, on its way into the host's buffers.
#pragma once
#include "adapter/packets/routes.h"
#include "adapter/packets/statistics.h"
#include "adapter/packets/wire.h"
#include "formats/rings.h"

namespace adapter {

class Receiver {
public:
    Receiver(Chip& board, Routes& ways, Statistics& counters) : chip(board), routes(ways), statistics(counters) {}

    void take(uint8_t port, WireFrame& frame);

private:
    bool place(const Destination& to, formats::bytes frame, const Headers& headers, const completion_tail& verdict);

    Chip& chip;
    Routes& routes;
    Statistics& statistics;
};

}
