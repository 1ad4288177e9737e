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
};

struct Departure {
    Ring* completion = nullptr;             // null: the ring doesn't send
    uint32_t ports = 0;                     // a bit each
    std::optional<uint8_t> turns_back_at{}; // the port on which it arrives without leaving the chip
    std::vector<uint32_t> copies{};         // the ports of each further one
};

struct Destination {
    Ring *completion = nullptr, *receive = nullptr, *aggregation = nullptr; // the last may be missing
    uint16_t vnic = 0, mru = 0;
    uint32_t hash = 0;
    bool joins_flows = false, keeps_segments = false; // so that each but the last is as long as the first
};

}
