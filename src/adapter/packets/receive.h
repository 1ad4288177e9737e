// Writes the frames that a port has received into the driver's buffers.
#pragma once
#include "adapter/packets/flows.h"
#include "adapter/packets/queues.h"
#include "adapter/packets/routes.h"
#include "adapter/packets/wire.h"
#include "formats/rings.h"

namespace adapter {

class Receiver {
public:
    Receiver(Chip& board, Routes& ways, Statistics& counters, ReceiveQueues::Pause pause);

    void take(uint8_t port, WireFrame& frame);

private:
    void deliver(uint8_t port, uint32_t tag, WireFrame& frame);
    void hand_over(const Delivery& done, formats::bytes frame, const Headers& headers);
    bool place(const Delivery& done, formats::bytes frame, const Headers& headers);

    Chip& chip;
    Routes& routes;
    Statistics& statistics;
    ReceiveQueues queues;
    Flows flows;
};

}
