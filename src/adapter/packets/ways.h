// Where a frame goes, out of the chip and into the host.
#pragma once
#include "adapter/parts/resources.h"
#include "formats/bytes.h"

namespace adapter {

// A frame as the classification engines get it.
struct Subject {
    formats::bytes frame;
    uint32_t stripped_tag; // TPID << 16 | TCI; 0: there was none
    uint16_t configured_tpid;
    uint16_t named_action = 0; // by the descriptor of one that leaves
    uint32_t interface = 0;    // of the port or transmit ring that it came by
    uint32_t priority = 0;     // of the transmit ring
};

// Where a classification engine sends a frame, or a copy of it.
struct Target {
    uint32_t place;                    // a VNIC, or on the transmit side a map of ports
    std::vector<uint8_t> translated{}; // the frame with another address or port; empty if it stays as it is
};

struct OuterHeaders {
    std::vector<uint8_t> bytes; // Ethernet, IP, UDP and the tunnel's own; their lengths and sums are still to be made
    bool ipv6 = false;
};

struct Departure {
    Ring* completion = nullptr;             // null: the ring doesn't send
    uint32_t ports = 0;                     // a bit each
    std::optional<uint8_t> turns_back_at{}; // the port on which it arrives without leaving the chip
    std::vector<uint8_t> translated{};      // as in Target
    std::vector<Target> copies{};           // further ones, which leave the chip
    OuterHeaders outer{};                   // to put in front of it
    std::optional<uint8_t> queue{};         // the transmit queue; none: one of the firmware's
};

struct Destination {
    Ring *completion = nullptr, *receive = nullptr, *aggregation = nullptr; // the last may be missing
    uint16_t vnic = 0, mru = 0;
    uint32_t hash = 0;
    bool joins_flows = false, keeps_segments = false; // so that each but the last is as long as the first
    std::vector<uint8_t> translated{};                // as in Target
};

}
