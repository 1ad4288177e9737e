#include "adapter/packets/wire.h"

namespace adapter {

namespace {

const Fault broken_phy{"phy", "the PHYs pass no frames: only a loop at the MAC brings them back"};

}

// From beyond the MAC. Without a closed loop a frame goes to the link partner, without a link nowhere.
bool Wire::comes_back(uint8_t port) const {
    const Port& line = chip.ports[port];
    const bool looped = line.loopback != Port::Loopback::none || chip.faults.find(fault::plug);
    return looped && !chip.faults.find(broken_phy) && line.line_speed() != 0;
}

void Wire::send(uint8_t port, WireFrame& frame) {
    macs.count_sent(port, frame.bytes, frame.good_crc);

    const uint32_t* const every = chip.faults.find(fault::lose);
    frames_sent = every ? frames_sent + 1 : 0;
    if (every && frames_sent % std::max(*every, 1u) == 0) return;
    if (chip.ports[port].loopback != Port::Loopback::mac && !comes_back(port)) return;

    macs.count_received(port, frame.bytes, frame.good_crc);
    arrive(port, frame);
}

}
