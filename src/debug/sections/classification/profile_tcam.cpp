// Prints the TCAM that gives a packet its profile. The entries of this TCAM say which headers a packet of the profile
// has.
#include "debug/sections/classification/block.h"

namespace {

using namespace debug;

constexpr const char* head_of_entries = " id                                        Fields\n"
                                        "=== ================================ ===============================\n";

// A field of a TCAM entry, and how it is printed. The field is left out if all its bits are 0 in the mask. TEXT is one
// of these:
// - a format for the field's data and mask
// - if there are NAMES: the text before the name of the field's value
// - the name of a flag
struct criterion {
    uint8_t low, high;
    const char* text;
    std::span<const char* const> names{};
    bool by_mask = false; // whether NAMES has a row for each value of the mask
};

// clang-format off
constexpr const char* tunnel_or_not[] = {"n-tun ", "tun "};
constexpr const char* tunnel_l3[] = {"!tl3 ", "tl3"};
constexpr const char* tunnel_l3_error[] = {"!tl3_err ", "tl3_err"};
constexpr const char* compressed[] = {"dst ", "src "};
constexpr const char* outer_transports[16] = {
    "tcp ", "udp ", {}, "upar1 ", "upar2 ", {}, {}, {}, {}, {}, {}, {}, {}, {}, {}, "other "};
constexpr const char* framings[] = {"dix ", "llc_snap ", "llc "};
constexpr const char* casts_by_mask[] = {
    {},       {},    {},       {},
    "UC MC ", "BC ", {},       {},
    "UC ",    {},    "MC BC ", {},
    "UC ",    {},    "MC ",    "BC ",
};
constexpr const char* networks[16] = {
    "ipv4 ", "ipv6 ", "arp ", "ptp ", "eapol ", "roce ", "fcoe ", "upar1 ", "upar2 ", {}, {}, {}, {}, {}, {}, "other "};
constexpr const char* transports[16] = {
    "tcp ", "udp ", "icmp ", "upar1 ", "upar2 ", "bth ", {}, {}, {}, {}, {}, {}, {}, {}, {}, "other "};

constexpr criterion criteria[] = {
    {76, 79, "pkt_typ:(%x:%x) "}, {74, 75, "cnt:(%x:%x) "}, {73, 73, "agg_err:%x "}, {66, 72, "prof_func:%x "},
    {56, 56, "", tunnel_or_not},
    {55, 55, "tl2 "}, {53, 54, "tl2_type:(%x:%x) "}, {51, 52, "tl2_uc_mc_bc:(%x:%x) "}, {50, 50, "tl2_vtag "},
    {49, 49, "tl2_2_vtags "},
    {48, 48, "", tunnel_l3}, {47, 47, "", tunnel_l3_error}, {43, 46, "tl3_type:(%x:%x) "}, {42, 42, "tl3_isIP "},
    {40, 41, "tl3_ipv6_comp: ", compressed},
    {39, 39, "tl4 "}, {38, 38, "tl4_err "}, {34, 37, "tl4_type: ", outer_transports}, {33, 33, "tl4_udp_tcp "},
    {32, 32, "tun_hdr "}, {31, 31, "tun_err "}, {27, 30, "tun_type: ", outer_transports}, {24, 26, "tun_flags:(%x:%x) "},
    {23, 23, "l2 "}, {22, 22, "l2_err "}, {20, 21, "l2_type:", framings}, {18, 19, "", casts_by_mask, true},
    {17, 17, "l2_vtag "}, {16, 16, "l2_2_vtag "},
    {15, 15, "l3 "}, {14, 14, "l3_err "}, {10, 13, "l3_type:", networks}, {9, 9, "l3_isIP "},
    {7, 8, "l3_ipv6_comp:", compressed},
    {6, 6, "l4 "}, {5, 5, "l4_err "}, {1, 4, "l4_type:", transports}, {0, 0, "l4_is_udp_tcp "},
};

constexpr const char* wide_outer_framings[] = {"tdix "};
constexpr const char* wide_outer_networks[] = {"tipv4 ", "tipv6 ", {}, {}, {}, {}, {}, "tupar1 ", "tupar2 "};
constexpr const char* wide_outer_transports[] = {"ttcp ", "tudp ", {}, "tupar1 ", "tupar2 "};
constexpr const char* wide_tunnels[] = {
    "vxlan ", "nge ", "nvgre ", "gre ", "ipv4 ", "ipv6 ", "pppoe ", "mpls ", "upar1 ", "upar2 ", "upar3 ", "upar4 "};
constexpr const char* wide_framings[] = {"dix ", "llc ", "pllc "};
constexpr const char* casts[] = {"UC ", {}, "MC ", "BC "};
constexpr const char* wide_transports[16] = {
    "tcp ", "udp ", "icmp ", "upar1 ", "upar2 ", "bth_v1_2 ", {}, {}, {}, {}, {}, {}, {}, {}, {}, "other "};

constexpr criterion wide_criteria[] = {
    {93, 93, "v "}, {89, 92, "pt:%x "}, {73, 88, "m:%04x "}, {72, 72, "ae "}, {65, 71, "prof:%x "}, {64, 64, "t "},
    {63, 63, "t_l2_hv "}, {61, 62, "", wide_outer_framings}, {59, 60, "", casts}, {58, 58, "t_l2_v+ "},
    {57, 57, "t_l2_2v "},
    {56, 56, "t_l3hv "}, {55, 55, "t_l3he "}, {51, 54, "", wide_outer_networks}, {50, 50, "t_l3hip "},
    {49, 49, "t_l3cs "}, {48, 48, "t_l3cd "},
    {47, 47, "t_l4hv "}, {46, 46, "t_l4he "}, {42, 45, "", wide_outer_transports}, {41, 41, "t_h_ut "},
    {40, 40, "t_hv "}, {39, 39, "t_he "}, {35, 38, "", wide_tunnels}, {32, 34, "t_hf:%x "},
    {31, 31, "l2_hv "}, {30, 30, "l2_he "}, {28, 29, "", wide_framings}, {26, 27, "", casts}, {25, 25, "l2_v+ "},
    {24, 24, "l2_2v "},
    {23, 23, "l3_hv "}, {22, 22, "l3_he "}, {18, 21, "", networks}, {17, 17, "l3_hip "}, {16, 16, "ipv6_cs "},
    {15, 15, "ipv6_cd "}, {7, 14, "ieh:%x "},
    {6, 6, "l4_hv "}, {5, 5, "l4_he "}, {1, 4, "", wide_transports}, {0, 0, "l4_ut "},
};
// clang-format on

std::string text_of(const criterion& field, uint32_t data, uint32_t mask, const char* nameless) {
    if (field.names.empty()) {
        const bool is_flag = std::string_view(field.text).find('%') == std::string_view::npos;
        return (is_flag && !data ? "!" : "") + fill(field.text, {data, mask});
    }
    const uint32_t index = field.by_mask ? mask << (field.high - field.low + 1) | data : data;
    return field.text + std::string(index < field.names.size() && field.names[index] ? field.names[index] : nameless);
}

std::string described(uint32_t index, const ternary& it, std::span<const criterion> fields, const char* nameless) {
    std::string text = fill("%3x data: %s ", {index, it.data.dotted(3)});
    for (const criterion& field : fields) {
        if (const uint32_t mask = it.mask(field.low, field.high))
            text += text_of(field, it.data(field.low, field.high), mask, nameless);
    }
    return text;
}

void show_remaps(const cfa_block& block, const dwords& in_use, int chosen, bool verbose) {
    using namespace classify::profile_remap;
    constexpr line row = {
        "%3x   %x    %x %2x  %2x  %3x %x %2x  %2x\n",
        {number, 37, em_on, em_profile, em_key, em_mask, wildcard_on, wildcard_profile, wildcard_key}};

    const memory remaps = block.table(prof_profile_tcam_remap_mem, cfa_entries().profiles, 2);
    print("\n[CFA Profile Lookup remap]*%d @%08x\n", remaps.entries, remaps.address);
    heading head(
        "          |      EM     |  TCAM\n id Bypass|E ID Key Mask|E ID Key\n=== ======|= == === ====|= ======\n");
    for (const uint32_t index : in_use) {
        if (const entry it = remaps[index]; !it.blank() || is_chosen(chosen, index))
            head.print_row(row.of(it) + (verbose ? raw_line("remap", it) : ""));
    }
}

}

void debug::show_profile_tcam(const cfa_block& block, int chosen, bool verbose) {
    constexpr unsigned valid = 80;

    print("\n[CFA Profile Lookup TCAM]*%d @%08x\n", cfa_entries().profiles, block.base);
    heading head(head_of_entries);
    dwords in_use;
    for (uint32_t index = 0; index < cfa_entries().profiles; ++index) {
        const ternary it = tcam_entry(block.te ? CFA_TX_PROFILE_LOOKUP_TCAM : CFA_RX_PROFILE_LOOKUP_TCAM, index);
        if (!it.data[valid] && !is_chosen(chosen, index)) continue;

        in_use.push_back(index);
        if (!it.blank())
            head.print_row(described(index, it, criteria, "err ") + "\n    mask: " + it.mask.dotted(3) + "\n\n");
    }
    show_remaps(block, in_use, chosen, verbose);
}

void debug::show_wide_profile_tcam(const cfa_block& block, int chosen) {
    constexpr unsigned valid = 93, bypass = 32;
    constexpr uint32_t mask_registers = 0x121310, result_table = 0x146000;
    constexpr line bypassed = {"|| by_op:%x act_rec_ptr:%04x\n", {{16, 17}, {0, 15}}};
    constexpr line looked_up = {
        "|| em_en:%x em_prof_id:%02x em_key_id:%02x em_key_t:%x wc_en:%x wc_prof_id:%02x wc_key_id:%02x\n",
        {31, {23, 30}, {17, 22}, {15, 16}, 14, {6, 13}, {0, 5}}};

    // In the Tavik group, this TCAM's access types for the two directions are swapped.
    const indirect_access_type type = block.te ? CFA_RX_PROFILE_LOOKUP_TCAM : CFA_TX_PROFILE_LOOKUP_TCAM;
    const memory results = {view::host, block.memories + result_table, cfa_entries().profiles, 2};
    print("\n[CFA Profile Lookup TCAM]*%d @%08x\n", results.entries, results.address);
    heading head(head_of_entries);
    for (uint32_t index = 0; index < results.entries; ++index) {
        const ternary it = {tcam_row(type, index), read_entry(view::host, block.memories + mask_registers, 4)};
        if (it.blank() || (!it.data[valid] && !is_chosen(chosen, index))) continue;

        const entry result = results[index];
        head.print_row(described(index, it, wide_criteria, "") + (result[bypass] ? bypassed : looked_up).of(result));
    }
}
