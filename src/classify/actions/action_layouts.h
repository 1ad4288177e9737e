// An action record says what the engine does with a packet that a lookup has matched. This file tells where each format
// of record keeps its fields.
#pragma once
#include "formats/bits.h"
#include <array>
#include <string_view>

namespace classify {

// clang-format off
enum class act_field : uint8_t {
    vlan, meter, mirror, drop, hit, type, vnic, decap, ttl, meter_ptr, tcp_ptr, ip_ptr, encap_ptr, ctr_ptr,
    flow_st_ptr, agg_ctr_ptr, rate_ctr_ptr, encap_idx, sp_idx, bd_act_en, spif_en, mc_cnt, tcp_flag, aging,
    eem_en, ext_ar_en, ext_encap_en, ext_flow_en, eem_idx, xar_en, xar_fmt,
    nat_select, ctr_en, aging_en, local_encap, // not given by the engineer: computed from the other fields
    count
};

inline constexpr std::string_view act_field_names[] = { // in the order of act_field
    "vlan", "meter", "mirror", "drop", "hit", "type", "vnic", "decap", "ttl", "meter_ptr", "tcp_ptr", "ip_ptr",
    "encap_ptr", "ctr_ptr", "flow_st_ptr", "agg_ctr_ptr", "rate_ctr_ptr", "encap_idx", "sp_idx", "bd_act_en",
    "spif_en", "mc_cnt", "tcp_flag", "aging", "eem_en", "ext_ar_en", "ext_encap_en", "ext_flow_en", "eem_idx",
    "xar_en", "xar_fmt",
};
// clang-format on

struct action_values { // a value of 0 means that the field isn't set
    std::array<uint16_t, static_cast<size_t>(act_field::count)> values{};

    uint16_t& operator[](act_field name) { return values[static_cast<size_t>(name)]; }
    uint16_t operator[](act_field name) const { return values[static_cast<size_t>(name)]; }
};

using action_record = std::array<uint32_t, 4>; // a record of fewer than 128 bits begins at the lowest bit

// The position of each field in a record. In the transmit engine's records, the field vnic is a bit map of ports.
struct action_layout {
    struct row {
        act_field name;
        formats::field bits;
    };
    uint8_t bits = 0; // the record's length; 0 if there is no such format
    std::array<row, 19> rows{};

    formats::field operator[](act_field name) const; // the result's width is 0 if the format lacks the field
    bool has(act_field name) const { return (*this)[name].width != 0; }
};

// FORMAT is a number from 0 to 7, where 7 stands for the full format. The chip's registers use the same numbers, but
// the engineer's commands use others (see act_format in classify/state.h).
inline constexpr uint8_t full_format = 7;
const action_layout& action_layout_of(uint8_t format, bool p4, bool transmit);
const action_layout& eem_action_layout(bool transmit);                     // for a record in host memory
const action_layout& extended_action_layout(uint16_t kind, bool transmit); // for kinds 0 to 25

// Returns a record with these values. A flag that is set fills all bits of its field. A number that is too large for
// its field loses its highest bits.
action_record compose(const action_layout& layout, const action_values& values);

// Fields of the first record of a multicast group. The lowest 96 bits of this record hold six pointers of 16 bits to
// the group's members. Each further record of the group holds eight pointers.
namespace multicast {
inline constexpr formats::field counter{96, 14}, source_knockout{118, 1}, members{119, 8}, valid{127, 1};
}

}

// Converts a record from the full format of older chips to the full transmit format of p4 chips.
void lm_cfa_conv_full_ar_p4(classify::action_record& record);
