#include "adapter/packets/wire.h"
#include "adapter/parts/addresses.h"
#include "adapter/parts/cable.h"
#include <utility>

namespace adapter {

namespace {

const Fault plug{"plug", "each port has a loopback plug", Nature::fitting};
const Fault broken_phy{"phy", "the PHYs pass no frames: only a loop at the MAC returns them"};
const Fault others{"others=N",
                   "before every Nth frame, a port sends a frame of the firmware or the management controller"};

}

// Returns the speed of the port's link in Mbit/s, or 0 if the port has no link. Also returns 0 if the MAC is set to
// another speed, because no frame passes then. The MAC's setting isn't checked if the firmware runs the port.
uint32_t Wire::speed_of(uint8_t port) const {
    constexpr uint16_t mac_mode = 0x601;
    constexpr uint32_t fastest = 10000, mbps[] = {10, 100, 1000, 2500, fastest}; // by the mode of the MAC
    const Port& line = chip.ports[port];
    const uint32_t speed = line.line_speed();
    const uint64_t mode = macs.of_port(port, mac_mode) >> 4 & 7;
    const bool fits = mode < std::size(mbps) && mbps[mode] == std::min(speed, fastest);
    return fits || line.firmware_speeds != 0 ? speed : 0;
}

// Returns the port that receives what PORT sends. Returns nothing if no port of this board receives it, because PORT
// has no link, or because its cable leads to another device.
std::optional<uint8_t> Wire::far_end(uint8_t port) const {
    const Port& line = chip.ports[port];
    if (line.mac_looped) return port;

    const bool looped = line.phy_looped || chip.faults.find(plug);
    const bool joined = !looped && chip.faults.find(fault::cable);
    if (!(looped || joined) || chip.faults.find(broken_phy) || speed_of(port) == 0) return {};
    if (looped) return port;

    const uint8_t other = other_end(port);
    const Port& partner = chip.ports[other];
    const bool listens = !partner.is_looped() && speed_of(other) == speed_of(port);
    return listens ? std::optional(other) : std::nullopt;
}

// Makes a frame that doesn't come from a driver. Every second frame is an LLDP frame from the firmware. The others are
// ARP broadcasts from the management controller.
WireFrame Wire::frame_of_others(uint8_t port) {
    constexpr MacAddress nearest_bridge{0x01, 0x80, 0xC2, 0, 0, 0x0E}, everybody{0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF},
        controller{2, 0, 0, 0, 1, 1};
    constexpr uint16_t lldp = 0x88CC, arp = 0x0806;
    constexpr size_t shortest = 60;

    others_turn = !others_turn;
    Frame frame(shortest);
    formats::put(frame, 0, others_turn ? nearest_bridge : everybody);
    formats::put(frame, header::mac, others_turn ? chip.own<Addresses>().of(port) : controller);
    formats::put(frame, header::macs, formats::swapped(others_turn ? lldp : arp));
    return {std::move(frame)};
}

void Wire::send(uint8_t port, WireFrame& frame) {
    if (const uint32_t* const every = chip.faults.find(others); every && ++host_frames % std::max(*every, 1u) == 0) {
        WireFrame other = frame_of_others(port);
        transmit(port, other);
    }
    if (pauses.hold(port, frame)) {
        waiting[port].push_back(std::move(frame));
    } else {
        transmit(port, frame);
    }
}

void Wire::resume(uint8_t port) {
    for (WireFrame& frame : std::exchange(waiting[port], {})) send(port, frame);
}

void Wire::pause_partner(uint8_t port, uint32_t priority, bool stop) {
    if (auto request = pauses.request(port, priority, stop)) transmit(port, *request);
}

void Wire::transmit(uint8_t port, WireFrame& frame) {
    macs.count_sent(port, frame.bytes, frame.good_crc);

    const uint32_t* const every = chip.faults.find(fault::lose);
    frames_sent = every ? frames_sent + 1 : 0;
    if (every && frames_sent % std::max(*every, 1u) == 0) return;

    const std::optional<uint8_t> to = far_end(port);
    if (!to) return;

    macs.count_received(*to, frame.bytes, frame.good_crc);
    if (!pauses.obey(*to, frame)) arrive(*to, frame);
}

}
