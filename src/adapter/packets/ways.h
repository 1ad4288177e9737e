// The structures that describe where a frame goes: out through a port, or into host memory.
#pragma once
#include "adapter/parts/resources.h"
#include "formats/bytes.h"

namespace adapter {

// A frame as the classification engines receive it.
struct Subject {
    formats::bytes frame;
    uint32_t stripped_tag; // the VLAN tag that was removed: TPID << 16 | TCI, or 0 if there was none
    uint16_t configured_tpid;
    uint16_t named_action = 0; // action that the descriptor of a sent frame asks for
    uint32_t interface = 0;    // number of the port or transmit ring that the frame comes from
    uint32_t priority = 0;     // priority of the transmit ring
};

// Where a classification engine sends a frame, or a copy of it.
struct Target {
    uint32_t place;                    // a VNIC for received frames; a bit for each port for sent frames
    std::vector<uint8_t> translated{}; // the frame with changed addresses or ports; empty if nothing changes
};

struct OuterHeaders {
    std::vector<uint8_t> bytes; // Ethernet, IP, UDP and tunnel header, still without lengths and checksums
    bool ipv6 = false;
};

// Where a frame from a transmit ring is sent.
struct Departure {
    Ring* completion = nullptr;             // null if the ring can't send
    uint32_t ports = 0;                     // a bit for each port
    std::optional<uint8_t> turns_back_at{}; // port that receives the frame directly, without a cable
    std::vector<uint8_t> translated{};      // as in Target
    std::vector<Target> copies{};           // the copies that are sent as well as the frame itself
    OuterHeaders outer{};                   // headers of a tunnel, to be put before the frame
    std::optional<uint8_t> queue{};         // transmit queue, or none if the firmware has set up the ring
};

// The rings in which a received frame is delivered, and how it is delivered there.
struct Destination {
    Ring *completion = nullptr, *receive = nullptr, *aggregation = nullptr; // `aggregation` may be null
    uint16_t vnic = 0, mru = 0;
    uint32_t hash = 0;
    bool joins_flows = false, keeps_segments = false; // keeps_segments: joins only equal lengths, except the last
    std::vector<uint8_t> translated{};                // as in Target
};

}
