#include "classify/lookups/key_layouts.h"

namespace classify {

namespace {

using enum key_field;

struct column {
    key_field name;
    uint8_t width;
};

// A key type with its fields. Each field begins where the one before it ends. The list ends at the first column without
// width.
struct key_row {
    uint8_t type;
    uint16_t bits;
    std::array<column, 10> columns;
    uint8_t start = 8;
};

// clang-format off
constexpr column context{l2_ctxt, 10}, cos{lcos, 3}, dmac{l2_dst, 48}, smac{l2_src, 48};
constexpr column ivid{l2_ivid, 12}, ovid{l2_ovid, 12}, etype{l2_etype, 16};
constexpr column sip{l3_src, 32}, dip{l3_dst, 32}, proto{l3_proto, 8}, sport{l4_src, 16}, dport{l4_dst, 16};
constexpr column sip6{l3_ip6src, 128}, dip6{l3_ip6dst, 128}, short_sip6{l3_ip6src, 72}, short_dip6{l3_ip6dst, 72};
constexpr column t_type{tunl_type, 4}, t_flags{tunl_flag, 3}, t_id{tunl_id, 24}, long_t_id{tunl_id, 32};
constexpr column t_dmac{tl2_dst, 48}, t_smac{tl2_src, 48}, t_ivid{tl2_ivid, 12}, t_ovid{tl2_ovid, 12};
constexpr column t_sip{tl3_src, 32}, t_dip{tl3_dst, 32}, t_proto{tl3_proto, 8}, t_sport{tl4_src, 16}, t_dport{tl4_dst, 16};
constexpr column t_sip6{tl3_ip6src, 128}, t_dip6{tl3_ip6dst, 128};
constexpr column short_t_sip6{tl3_ip6src, 72}, short_t_dip6{tl3_ip6dst, 72};

// Key types 0 and 1 contain the number of the source interface, which is wider on newer chips.
constexpr key_row p4_em_keys[] = {
    {0,  99,  {{{parif, 4}, {svif, 8}, dmac, ivid, etype, cos}}},
    {1,  199, {{{parif, 4}, {svif, 8}, dmac, smac, ovid, ivid, etype, dip, proto, cos}}},
};
constexpr key_row p45_em_keys[] = {
    {0,  103, {{{parif, 4}, {svif, 12}, dmac, ivid, etype, cos}}},
    {1,  203, {{{parif, 4}, {svif, 12}, dmac, smac, ovid, ivid, etype, dip, proto, cos}}},
};
constexpr key_row em_keys[] = {
    {0,  95,  {{{svif, 8}, dmac, ivid, etype, cos}}},
    {1,  195, {{{svif, 8}, dmac, smac, ovid, ivid, etype, dip, proto, cos}}},
    {2,  109, {{context, sip, dip, proto, dport, cos}}},
    {3,  173, {{context, smac, sip, dip, proto, sport, dport, cos}}},
    {4,  173, {{context, dmac, sip, dip, proto, sport, dport, cos}}},
    {5,  205, {{context, short_sip6, short_dip6, proto, sport, dport, cos}}},
    {6,  301, {{context, dmac, smac, short_sip6, short_dip6, proto, sport, dport, cos}}},
    {7,  413, {{context, dmac, smac, sip6, dip6, proto, sport, dport, cos}}},
    {8,  109, {{context, t_type, t_flags, t_id, dmac, ivid}}},
    {9,  92,  {{context, t_type, t_flags, long_t_id, {tunl_ctxt, 32}, cos}}},
    // The context begins in the first byte, and takes five bits of it.
    {10, 109, {{context, sip, dip, sport, dport}}, 3},
    {11, 109, {{context, t_type, t_flags, t_id, smac, ivid}}},
    {12, 97,  {{context, dmac, ivid, etype, cos}}},
    {13, 97,  {{context, t_dmac, t_ivid, {tl2_etype, 16}}}},
    {14, 201, {{context, t_dmac, t_ovid, t_ivid, long_t_id, dmac, ovid, ivid, cos, t_type}}},
    {16, 189, {{context, t_sip, t_dip, sip, dip, proto, sport, dport, cos}}},
    {17, 269, {{context, t_sip, t_dip, short_sip6, short_dip6, proto, sport, dport, cos}}},
    {18, 269, {{context, short_t_sip6, short_t_dip6, sip, dip, proto, sport, dport, cos}}},
    {19, 349, {{context, short_t_sip6, short_t_dip6, short_sip6, short_dip6, proto, sport, dport, cos}}},
    {20, 197, {{context, t_id, t_smac, t_sip, t_dip, t_proto, t_sport, t_dport, cos}}},
    {21, 197, {{context, t_id, smac, sip, dip, proto, sport, dport, cos}}},
    {22, 277, {{context, t_id, t_smac, short_t_sip6, short_t_dip6, t_proto, t_sport, t_dport, cos}}},
    {23, 277, {{context, t_id, smac, short_sip6, short_dip6, proto, sport, dport, cos}}},
    {24, 389, {{context, t_id, t_smac, t_sip6, t_dip6, t_proto, t_sport, t_dport, cos}}},
    {25, 389, {{context, t_id, smac, sip6, dip6, proto, sport, dport, cos}}},
};

// Each wildcard key has two unused bits before the field `context`. In a key of type 0 (the first row), the second byte
// is unused too.
constexpr key_row wildcard_keys[] = {
    {0, 150, {{context, t_type, t_id, sip, dip, proto, sport, dport}}, 18},
    {1, 158, {{context, t_type, t_id, short_sip6, proto, sport, dport}}, 10},
    {2, 158, {{context, t_type, t_id, short_dip6, proto, sport, dport}}, 10},
    {3, 78,  {{context, t_type, sip, proto, dport}}, 10},
    {4, 78,  {{context, t_type, dip, proto, dport}}, 10},
    {5, 78,  {{context, t_type, sip, proto, sport}}, 10},
    {6, 78,  {{context, t_type, dip, proto, sport}}, 10},
    {7, 318, {{context, t_type, sip6, dip6, proto, sport, dport}}, 10},
};
// clang-format on

key_layout layout_in(std::span<const key_row> rows, uint32_t type) {
    for (const key_row& row : rows) {
        if (row.type != type) continue;

        key_layout layout{row.bits};
        uint16_t start = row.start;
        for (const auto [name, width] : row.columns) {
            if (width != 0) layout.parts.push_back({name, start, width});
            start += width;
        }
        return layout;
    }
    return {};
}

}

key_layout em_key_layout(uint32_t type, engine_generation chip) {
    if (type <= 1 && chip == engine_generation::p4) return layout_in(p4_em_keys, type);
    if (type <= 1 && chip == engine_generation::p45) return layout_in(p45_em_keys, type);
    return layout_in(em_keys, type);
}

key_layout wildcard_key_layout(uint32_t type) { return layout_in(wildcard_keys, type); }

}
