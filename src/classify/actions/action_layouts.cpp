#include "classify/actions/action_layouts.h"
#include <utility>

namespace classify {

namespace {

using enum act_field;

// clang-format off
constexpr action_layout older_formats[8] = {
    {16, {{{vnic, {0, 10}}, {vlan, {10, 1}}, {meter, {11, 1}}, {mirror, {12, 2}}, {drop, {14, 1}}, {hit, {15, 1}}}}},
    {16, {{{vnic, {0, 3}}, {encap_ptr, {3, 11}}, {drop, {14, 1}}, {hit, {15, 1}}}}},
    {32, {{{meter_ptr, {0, 10}}, {meter, {10, 1}}, {ttl, {11, 1}}, {decap, {12, 4}}, {vnic, {16, 10}}, {vlan, {26, 1}},
           {mirror, {28, 2}}, {drop, {30, 1}}, {hit, {31, 1}}}}},
    {32, {{{encap_ptr, {0, 11}}, {ttl, {11, 1}}, {decap, {12, 4}}, {vnic, {16, 10}}, {vlan, {26, 1}}, {meter, {27, 1}},
           {mirror, {28, 2}}, {drop, {30, 1}}, {hit, {31, 1}}}}},
    {64, {{{encap_ptr, {0, 11}}, {ip_ptr, {11, 10}}, {tcp_ptr, {21, 12}}, {meter_ptr, {33, 10}}, {ttl, {43, 1}},
           {decap, {44, 4}}, {vnic, {48, 10}}, {vlan, {58, 1}}, {meter, {59, 1}}, {mirror, {60, 2}}, {drop, {62, 1}},
           {hit, {63, 1}}}}},
    {64},
    {64},
    {128, {{{rate_ctr_ptr, {15, 10}}, {agg_ctr_ptr, {25, 6}}, {flow_st_ptr, {35, 14}}, {ctr_ptr, {49, 14}},
            {encap_ptr, {63, 11}}, {ip_ptr, {74, 10}}, {tcp_ptr, {84, 12}}, {meter_ptr, {96, 10}}, {ttl, {106, 1}},
            {decap, {107, 4}}, {vnic, {111, 10}}, {vlan, {121, 1}}, {meter, {122, 1}}, {mirror, {123, 2}},
            {drop, {125, 1}}, {hit, {126, 1}}}}},
};

constexpr action_layout p4_formats[7] = {
    {16, {{{vnic, {0, 12}}, {mirror, {12, 2}}, {drop, {14, 1}}, {hit, {15, 1}}}}},
    {8,  {{{vnic, {0, 5}}, {mirror, {5, 2}}}}},
    {32, {{{meter_ptr, {0, 10}}, {meter, {10, 1}}, {vlan, {11, 1}}, {decap, {12, 4}}, {vnic, {16, 12}},
           {mirror, {28, 2}}, {drop, {30, 1}}, {hit, {31, 1}}}}},
    {32, {{{encap_ptr, {0, 11}}, {vlan, {11, 1}}, {decap, {12, 4}}, {vnic, {16, 12}}, {mirror, {28, 2}},
           {drop, {30, 1}}, {hit, {31, 1}}}}},
    {64, {{{encap_ptr, {0, 11}}, {nat_select, {11, 1}}, {ip_ptr, {12, 10}}, {tcp_ptr, {22, 12}}, {meter_ptr, {34, 10}},
           {decap, {44, 4}}, {vnic, {48, 12}}, {vlan, {60, 1}}, {meter, {61, 1}}, {drop, {62, 1}}, {hit, {63, 1}}}}},
    {64, {{{encap_ptr, {0, 11}}, {nat_select, {11, 1}}, {ip_ptr, {12, 10}}, {tcp_ptr, {22, 12}}, {tcp_flag, {34, 10}},
           {decap, {44, 4}}, {vnic, {48, 12}}, {ttl, {60, 2}}, {drop, {62, 1}}, {hit, {63, 1}}}}},
    {64, {{{encap_ptr, {0, 11}}, {nat_select, {11, 1}}, {ip_ptr, {12, 10}}, {tcp_ptr, {22, 12}}, {tcp_flag, {34, 10}},
           {decap, {44, 4}}, {vnic, {48, 12}}, {mirror, {60, 2}}, {drop, {62, 1}}, {hit, {63, 1}}}}},
};

// The full format of p4 chips, for the receive and the transmit side. Flow state, counter and ageing share one pointer.
constexpr action_layout p4_full[2] = {
    {128, {{{flow_st_ptr, {0, 14}}, {ctr_ptr, {0, 14}}, {ctr_en, {17, 1}},
            {tcp_flag, {18, 10}}, {encap_ptr, {28, 11}}, {ip_ptr, {39, 10}}, {tcp_ptr, {49, 16}}, {meter_ptr, {91, 10}},
            {ttl, {101, 4}}, {decap, {105, 4}}, {vnic, {109, 12}}, {vlan, {121, 1}}, {meter, {122, 1}},
            {mirror, {123, 2}}, {drop, {125, 1}}, {hit, {126, 1}}}}},
    {128, {{{flow_st_ptr, {0, 14}}, {ctr_ptr, {0, 14}}, {aging, {0, 14}}, {aging_en, {14, 1}}, {ctr_en, {17, 1}},
            {tcp_flag, {18, 10}}, {encap_ptr, {28, 11}}, {ip_ptr, {65, 10}}, {tcp_ptr, {75, 12}}, {meter_ptr, {91, 10}},
            {ttl, {101, 4}}, {decap, {105, 4}}, {vnic, {109, 12}}, {vlan, {121, 1}}, {meter, {122, 1}},
            {mirror, {123, 2}}, {drop, {125, 1}}, {hit, {126, 1}}}}},
};

// In these records, the flags drop and hit are the two bits of the field mirror.
constexpr action_layout eem_actions[2] = {
    {128, {{{flow_st_ptr, {0, 14}}, {ctr_ptr, {0, 14}}, {aging, {0, 14}}, {aging_en, {15, 1}}, {ctr_en, {17, 1}},
            {tcp_flag, {19, 10}}, {encap_ptr, {29, 11}}, {local_encap, {40, 1}}, {ip_ptr, {41, 10}}, {tcp_ptr, {51, 16}},
            {meter_ptr, {93, 10}}, {ttl, {103, 4}}, {decap, {107, 4}}, {vnic, {111, 12}}, {vlan, {123, 1}},
            {meter, {124, 1}}, {mirror, {125, 2}}, {drop, {125, 1}}, {hit, {126, 1}}}}},
    {128, {{{flow_st_ptr, {0, 14}}, {ctr_ptr, {0, 14}}, {aging, {0, 14}}, {aging_en, {15, 1}}, {ctr_en, {17, 1}},
            {tcp_flag, {19, 10}}, {encap_ptr, {29, 11}}, {local_encap, {40, 1}}, {ip_ptr, {67, 10}}, {tcp_ptr, {77, 16}},
            {meter_ptr, {93, 10}}, {ttl, {103, 4}}, {decap, {107, 4}}, {vnic, {111, 12}}, {vlan, {123, 1}},
            {meter, {124, 1}}, {mirror, {125, 2}}, {drop, {125, 1}}, {hit, {126, 1}}}}},
};

constexpr action_layout extended_actions[] = {
    /*  0 */ {4,  {{{mirror, {0, 2}}, {vlan, {2, 1}}}}},
    /*  1 */ {4,  {{{ttl, {0, 2}}, {vlan, {2, 1}}}}},
    /*  2 */ {4,  {{{ttl, {0, 4}}}}},
    /*  3 */ {8,  {{{ttl, {0, 4}}, {vlan, {4, 1}}, {mirror, {6, 2}}}}},
    /*  4 */ {8,  {{{ttl, {0, 4}}}}},
    /*  5 */ {8,  {{{ttl, {0, 2}}, {vlan, {2, 1}}}}},
    /*  6 */ {16, {{{encap_ptr, {0, 11}}, {vlan, {11, 1}}, {decap, {12, 4}}}}},
    /*  7 */ {16, {{{encap_ptr, {0, 11}}, {decap, {12, 4}}}}},
    /*  8 */ {16, {{{tcp_flag, {0, 10}}, {vlan, {10, 1}}}}},
    /*  9 */ {16, {{{tcp_flag, {0, 10}}, {ttl, {10, 2}}}}},
    /* 10 */ {16, {{{tcp_flag, {0, 10}}, {ttl, {10, 4}}, {mirror, {14, 2}}}}},
    /* 11 */ {16, {{{tcp_flag, {0, 10}}, {ttl, {10, 2}}, {vlan, {12, 1}}, {mirror, {14, 2}}}}},
    /* 12 */ {16, {{{ttl, {10, 2}}, {vlan, {12, 1}}, {mirror, {14, 2}}}}},
    /* 13 */ {16, {{{ttl, {10, 2}}, {vlan, {12, 1}}, {mirror, {14, 2}}}}},
    /* 14 */ {16, {{{ttl, {10, 4}}, {vlan, {14, 1}}}}},
    /* 15 */ {16, {{{encap_ptr, {0, 11}}, {ttl, {11, 2}}, {vlan, {13, 1}}}}},
    /* 16 */ {16, {{{encap_ptr, {0, 11}}, {ttl, {11, 4}}}}},
    /* 17 */ {32, {{{encap_ptr, {0, 11}}, {tcp_flag, {11, 10}}, {decap, {21, 4}}, {ttl, {25, 4}}, {vlan, {29, 1}}}}},
    /* 18 */ {32, {{{encap_ptr, {0, 11}}, {decap, {21, 4}}, {ttl, {25, 4}}, {vlan, {29, 1}}}}},
    /* 19 */ {32, {{{nat_select, {0, 1}}, {ip_ptr, {1, 10}}, {tcp_ptr, {11, 12}}, {ttl, {23, 4}}}}},
    /* 20 */ {32, {{{ip_ptr, {0, 10}}, {tcp_ptr, {10, 12}}, {tcp_flag, {22, 10}}}}},
    /* 21 */ {32, {{{ip_ptr, {0, 10}}, {tcp_ptr, {10, 12}}}}},
    /* 22 */ {32, {{{ip_ptr, {0, 10}}, {tcp_ptr, {10, 12}}, {ttl, {22, 4}}, {vlan, {26, 1}}, {mirror, {30, 2}}}}},
    /* 23 */ {64, {{{ip_ptr, {0, 10}}, {tcp_ptr, {10, 16}}, {tcp_flag, {52, 10}}, {ttl, {62, 2}}}}},
    /* 24 */ {64, {{{ip_ptr, {0, 10}}, {tcp_ptr, {10, 16}}, {ttl, {62, 2}}}}},
    /* 25 */ {16, {{{vnic, {0, 12}}, {ttl, {12, 4}}}}},
};
constexpr action_layout extended_transmit_nat[] = {
    /* 23 */ {64, {{{ip_ptr, {26, 10}}, {tcp_ptr, {36, 16}}, {tcp_flag, {52, 10}}, {ttl, {62, 2}}}}},
    /* 24 */ {64, {{{ip_ptr, {26, 10}}, {tcp_ptr, {36, 16}}, {ttl, {62, 2}}}}},
};
// clang-format on

constexpr action_layout no_layout;

// Returns whether the engineer sets this field as a flag. The flags that are computed from other fields aren't
// included, because their value is always 0 or 1.
bool is_flag(act_field name) { return name == vlan || name == meter || name == drop || name == hit || name == ttl; }

}

formats::field action_layout::operator[](act_field name) const {
    for (const row& one : rows) {
        if (one.name == name) return one.bits;
    }
    return {};
}

const action_layout& action_layout_of(uint8_t format, bool p4, bool transmit) {
    if (format > full_format) return no_layout;
    if (!p4) return older_formats[format];
    return format == full_format ? p4_full[transmit] : p4_formats[format];
}

const action_layout& eem_action_layout(bool transmit) { return eem_actions[transmit]; }

const action_layout& extended_action_layout(uint16_t kind, bool transmit) {
    if (transmit && (kind == 23 || kind == 24)) return extended_transmit_nat[kind - 23];
    return kind < std::size(extended_actions) ? extended_actions[kind] : no_layout;
}

action_record compose(const action_layout& layout, const action_values& values) {
    action_record record{};
    for (const auto& [name, bits] : layout.rows) {
        const uint64_t value = is_flag(name) && values[name] ? ~uint64_t{0} : values[name];
        formats::set(record, bits, formats::get(record, bits) | value);
    }
    return record;
}

}

void lm_cfa_conv_full_ar_p4(classify::action_record& record) {
    using namespace classify;
    const action_layout& older = action_layout_of(full_format, false, true);
    action_values values;
    for (const auto& [name, bits] : older.rows) values[name] |= static_cast<uint16_t>(formats::get(record, bits));

    const uint16_t had_ttl = std::exchange(values[ttl], 0);
    values[ctr_ptr] = 0;
    values[ctr_en] = values[flow_st_ptr] != 0;
    record = compose(action_layout_of(full_format, true, true), values);
    formats::set(record, {103, 1}, had_ttl); // the third of the four TTL bits
}
