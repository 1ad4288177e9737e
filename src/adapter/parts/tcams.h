// The TCAMs of the two classification engines, receive first. An entry's mask lies word for word like its data.
#pragma once
#include "adapter/parts/table.h"
#include <array>

namespace adapter {

struct Chip;

inline constexpr uint32_t receive_engine = 0x1000000, transmit_engine = 0x2000000; // where their registers begin

struct Tcams {
    explicit Tcams(Chip& chip); // claims their registers

    std::array<Table, 2> l2_context, ipv6_prefix, profile, lookup, source_property, eem_low, eem_high;
    Table veb; // of the transmit engine
};

}
