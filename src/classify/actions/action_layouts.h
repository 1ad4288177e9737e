// Action records: what the engine does with a packet that matched, and where each format keeps it.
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
    nat_select, ctr_en, aging_en, local_encap, // bits of records that follow from the others
    count
};

inline constexpr std::string_view act_field_names[] = { // by act_field
    "vlan", "meter", "mirror", "drop", "hit", "type", "vnic", "decap", "ttl", "meter_ptr", "tcp_ptr", "ip_ptr",
    "encap_ptr", "ctr_ptr", "flow_st_ptr", "agg_ctr_ptr", "rate_ctr_ptr", "encap_idx", "sp_idx", "bd_act_en",
    "spif_en", "mc_cnt", "tcp_flag", "aging", "eem_en", "ext_ar_en", "ext_encap_en", "ext_flow_en", "eem_idx",
    "xar_en", "xar_fmt",
};
// clang-format on

struct action_values { // 0: not set
    std::array<uint16_t, static_cast<size_t>(act_field::count)> values{};

    uint16_t& operator[](act_field name) { return values[static_cast<size_t>(name)]; }
    uint16_t operator[](act_field name) const { return values[static_cast<size_t>(name)]; }
};

using action_record = std::array<uint32_t, 4>; // a shorter one fills it from the lowest bit

// Where each field lies. On the transmit side vnic is a map of ports.
struct action_layout {
    struct row {
        act_field name;
        formats::field bits;
    };
    uint8_t bits = 0; // of the record; 0: there is no such format
    std::array<row, 19> rows{};

    formats::field operator[](act_field name) const; // without width if the format lacks it
    bool has(act_field name) const { return (*this)[name].width != 0; }
};

// Formats as the region registers number them: 0 to 6, and the full one.
inline constexpr uint8_t full_format = 7;
const action_layout& action_layout_of(uint8_t format, bool p4, bool transmit);
const action_layout& eem_action_layout(bool transmit);                     // of a record in host memory
const action_layout& extended_action_layout(uint16_t kind, bool transmit); // kinds 0 to 25

// A flag that is set fills its bits, a number is cut to them.
action_record compose(const action_layout& layout, const action_values& values);

// The first record of a multicast group. Six pointers of 16 bits lie below, and eight in each further record.
namespace multicast {
inline constexpr formats::field counter{96, 14}, source_knockout{118, 1}, members{119, 8}, valid{127, 1};
}

}

void lm_cfa_conv_full_ar_p4(classify::action_record& record); // from the older full format to the transmit one of p4
