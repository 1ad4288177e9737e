// The TCAMs of the two classification engines, which decide where the chip sends a frame. A TCAM is a memory that
// compares a key with all its entries. In each array of two TCAMs, the first belongs to the receive engine and the
// second to the transmit engine. Each 32-bit word of an entry's mask applies to the same word of the entry's data.
#pragma once
#include "adapter/parts/table.h"
#include <array>

namespace adapter {

struct Chip;

// The addresses at which the registers of the two engines begin.
inline constexpr uint32_t receive_engine = 0x1000000, transmit_engine = 0x2000000;

struct Tcams {
    explicit Tcams(Chip& chip); // claims the registers of the TCAMs

    std::array<Table, 2> l2_context, ipv6_prefix, profile, lookup, source_property, eem_low, eem_high;
    Table veb; // of the bridge between the functions (VEB), which only the transmit engine has
};

}
