// Prints an engine's interrupts and counters, and what each of its stages has found out about the last packet.
#include "debug/sections/classification/block.h"

namespace {

using namespace debug;

constexpr uint32_t int_sts_0 = 0x1000008, act_hdr_in_cnt = 0x10006E8, prof_dbg_control = 0x1000144,
                   prof_dbg_status = 0x1000148;
constexpr uint32_t lkup_dbg_em_hash0 = 0x10162C8, lkup_dbg_em_hash1 = 0x10162CC;
constexpr uint32_t wide_lookup_words = 0x123030;

// clang-format off
constexpr const char* interrupts[32] = {
    "ADDR_ERR", "PROF_L2_CTXT_TCAM_PARITY_ERR", "PROF_IPV6SN_TCAM_PARITY_ERR", "LKUP_TCAM_PARITY_ERR",
    "SP_TCAM_PARITY_ERR", "INVLD_FLDS", "BAD_DECAP", "UNSPT_ENCAP", "BAD_ENCAP", "BAD_DPCENC", "TAG_INSTERR",
    "UNSPT_ETYPE", "HRECLEN_ERR", "ACT_PRVDROP", "ACTREC_INVLD", "ACTREC_FLOWERR", "ACTREC_DROP", "MIRREC_FLOWERR",
    "MIRREC_DROP", "MIRREC_MULT", "MCREC_FLOWERR", "MCREC_DROP", "MCREC_SRCKO", "MCAST_DISABLED", "ENCREC_ERR",
    "QCNTAG_ERROR", "METER_DROP", "ACT_VEB_TCAM_PARITY_ERR", "CCA_TCAM_PARITY_ERR", "PROF_PROFILE_TCAM_PARITY_ERR",
    "IND_AGGR_INTR", "ACT_SRAM_BAD_TRANS",
};

constexpr const char* packet_errors[32] = { // from bit 31 down to bit 0
    "roce_error", "fcoe_error", "gre_cs_error", "t_cs_error", "cs_error", "tunnel_total_error", "t_udp_total_error",
    "udp_total_error", "t_ip_total_error", "ip_total_err", "mac_err", "t_l3_bad_hdr_version_error",
    "t_l3_bad_hdr_len_error", "t_l3_bad_hdr_checksum_error", "t_l3_bad_ttl_error", "t_l4_bad_hdr_len_error",
    "t_l4_bad_hdr_len_too_small_error", "t_l4_bad_opt_error", "t_l4_bad_opt_len_error", "tnl_bad_version_error",
    "tnl_bad_format_error", "tnl_bad_nz_csum_error", "tnl_bad_ttl_error", "l2_bad_llc_error", "l3_bad_ttl_error",
    "l3_bad_version_error", "l3_bad_hdr_len_error", "l3_bad_hdr_checksum_error", "l4_bad_hdr_len_error",
    "l4_bad_hdr_len_too_small_error", "l4_bad_opt_error", "l4_bad_opt_len_error",
};

struct debug_field {
    const char* name;
    uint8_t word, low, high, digits = 1;
};

constexpr debug_field input_fields[] = {
    {"pkt_ctxt", 0, 25, 29}, {"mbuf_ptr", 0, 11, 24, 4}, {"svif", 0, 0, 10},
    {"rcyc", 1, 30, 31}, {"loopback", 1, 29, 29}, {"parif", 1, 25, 28}, {"ilt_op", 1, 23, 24}, {"drop", 1, 22, 22},
    {"bypass_cfa", 1, 21, 21}, {"bypass_lookup", 1, 20, 20}, {"vlan_tag_inserted", 1, 19, 19},
    {"vlan_tag_insert_err", 1, 18, 18}, {"pkt_is_roce", 1, 17, 17}, {"agg_error", 1, 16, 16}, {"act_rec_ptr", 1, 0, 15},
    {"metadata", 2, 16, 31}, {"destination", 2, 0, 15},
};
constexpr debug_field context_fields[] = {
    {"pkt_ctxt", 4, 14, 18}, {"mbuf_ptr", 4, 0, 13},
    {"parif", 5, 20, 23}, {"drop", 5, 19, 19}, {"bypass_cfa", 5, 18, 18}, {"bypass_lookup", 5, 17, 17},
    {"l2 context", 5, 7, 16}, {"prof_func", 5, 0, 6},
    {"act_rec_ptr", 6, 0, 15},
    {"metadata", 7, 16, 31}, {"destination", 7, 0, 15},
    {"l2cntxt_id0", 8, 22, 31}, {"l2cntxt_vld0", 8, 21, 21}, {"l2cntxt_id1", 8, 11, 20}, {"l2cntxt_vld1", 8, 10, 10},
    {"l2cntxt_id2", 8, 0, 9},
    {"l2cntxt_vld2", 9, 24, 24}, {"l2cntxt_id3", 9, 14, 23}, {"l2cntxt_vld3", 9, 13, 13}, {"l2cntxt_rmp_addr", 9, 4, 12},
    {"cntxt_op_e", 9, 0, 3},
    {"ipv6_src", 10, 24, 31}, {"ipv6_dest", 10, 16, 23}, {"ipv6_tun_src", 10, 8, 15}, {"ipv6_tun_dest", 10, 0, 7},
    {"ipv6_src_tcam", 11, 24, 31}, {"ipv6_dest_tcam", 11, 16, 23}, {"ipv6_tun_src_tcam", 11, 8, 15},
    {"ipv6_tun_dest_tcam", 11, 0, 7},
};
constexpr debug_field profile_fields[] = {
    {"pkt_ctxt", 12, 25, 29}, {"mbuf_ptr", 12, 11, 24}, {"svif", 12, 0, 10},
    {"rcyc", 13, 27, 28}, {"loopback", 13, 26, 26}, {"pf_bypass_op", 13, 24, 25}, {"parif", 13, 20, 23},
    {"agg_error", 13, 19, 19}, {"drop", 13, 18, 18}, {"bypass_cfa", 13, 17, 17}, {"bypass_lookup", 13, 16, 16},
    {"act_rec_ptr", 13, 0, 15},
    {"profile_id", 14, 2, 9}, {"profile_vld", 14, 1, 1}, {"pl_byp_lkup_en", 14, 0, 0},
    {"em_search_en", 15, 31, 31}, {"em_profile", 15, 23, 30}, {"em_key_id", 15, 17, 22}, {"em_key_type", 15, 15, 16},
    {"tcam_search_en", 15, 14, 14}, {"tcam_profile", 15, 6, 13}, {"tcam_key_id", 15, 0, 5},
    {"metadata", 16, 16, 31}, {"destination", 16, 0, 15},
};

constexpr const char* packet_counters[] = {
    "dbg_rx_pkt_cnt =", "dbg_tx_pkt_cnt =", "dbg_em_hit_cnt =", "dbg_tcam_hit_cnt =", "dbg_miss_cnt =",
    "dbg_cnx_track_cnt =", "dbg_cnx_sent_cnt =",
};
// clang-format on

using debug_words = std::vector<reg>;

debug_words read_debug_words(const cfa_block& block, uint32_t count) {
    borrowed selector(block.from, block.at(prof_dbg_control));
    debug_words words;
    for (uint32_t word = 0; word < count; ++word) {
        selector.set(word);
        words.push_back(block[prof_dbg_status]);
    }
    selector.give_back();
    return words;
}

void show_profile_lookup(const cfa_block& block, const debug_words& g) {
    print("\n    Lookup TCAM- %s idx:%x \n    Lookup Remap\n", g[1].when(24, " hit", "!hit"), g[1](14, 23));
    print("      EM-   %s prof:%x key:%x msk:%x\n", g[5].when(0, " enable", "!enable"), g[5](1, 8), g[5](9, 13),
          g[5](14, 23));
    print("      TCAM- %s prof:%x key:%x \n\n", g[6].when(0, " enable", "!enable"), g[6](1, 8), g[6](9, 12));

    const reg crc = block[lkup_dbg_em_hash0], lookup3 = block[lkup_dbg_em_hash1];
    print("  Lookup\n    CRC32- em_idx:%x hash:%x\n    Lkup3- em_idx:%x hash:%x\n", crc(0, 10), crc, lookup3(0, 10),
          lookup3);
}

void print_field(const char* name, uint32_t value, int digits = 1) {
    print("\t%-22s0x%s\n", std::string(name) + ':', format("%0*x", digits, value));
}

void show_fields(const char* title, std::span<const debug_field> fields, const debug_words& words) {
    print("%s\n", title);
    for (const debug_field& it : fields) print_field(it.name, words[it.word](it.low, it.high), it.digits);
}

void show_packet_errors(reg errors) {
    print("ERRORS PRESENT!!!\n");
    for (unsigned bit = 32; const char* name : packet_errors) print("\t%-34s%x\n", name, errors[--bit]);
}

bool show_hit(const char* lookup, reg result) {
    const bool hit = result(30, 31) == 3;
    print("%s: (0x%x) %s\n", lookup, result, hit ? "hit" : "!hit");
    return hit;
}

void show_lookup_stage(const registers& r) {
    const reg in = r[0], out = r[4], exact = r[12], wildcard = r[16];
    print("IN: (0x%x)\n", in);
    print_field("pkt_ctxt", in(16, 21));
    print_field("mbuf_ptr", in(0, 14));
    print("OUT: (0x%x)\n\tdest out:             %x\n", out, out(0, 15));
    if (out[27]) print("\tring_tbl_idx:     %x\n", out(16, 26));
    if (out[31]) print("\toutput copy:      %x\n", out[30]);
    print("\tact_rec =             0x%x\n", r[8](0, 15));
    if (show_hit("EM", exact)) {
        print_field("keysize", exact(0, 10));
        print_field("keytype", exact(11, 12));
        print_field("em_rec_mem_entry", exact(13, 31));
        print("\tlkup: %s, crc: %s\n", exact.when(28, "valid", "!valid"), exact.when(29, "valid", "!valid"));
    }
    if (show_hit("LKUPTCAM", wildcard)) {
        print_field("keysize", wildcard(16, 29));
        print_field("match_addr", wildcard(0, 12));
    }
    print("Connection Tracking\n");
    for (uint32_t latch = 0; latch < 4; ++latch) print("\tdbg_cntx_latch%d =         0x%x\n", latch, r[20 + 4 * latch]);
    print("Packet Counts\n");
    for (uint32_t at = 36; const char* name : packet_counters) {
        print("\t%-26s%-5u (0x%x)\n", name, r[at], r[at]);
        at += 4;
    }
}

void cdbg_show_cfa_prof_dbg(const cfa_block& block, section_flags flags) {
    const debug_words words = read_debug_words(block, 17);
    for (size_t i = 0; flags.verbose && i < words.size(); ++i)
        print("val: %x, prof_dbg[%d] = 0x%08x\n", i, i, words[i]);

    show_fields("ILT:", input_fields, words);
    if (words[3].all) show_packet_errors(words[3]);
    show_fields("L2 context:", context_fields, words);
    show_fields("Profile TCAM", profile_fields, words);
    show_lookup_stage({view::host, block.memories + wide_lookup_words, 16});
    print("\n\tHash0:0x%x\n\tHash1:0x%x\n", block[lkup_dbg_em_hash0], block[lkup_dbg_em_hash1]);
}

}

void cdbg_show_cfa_state(engine side, section_flags) {
    struct stage {
        const char* name;
        uint32_t counters;
    };
    constexpr stage stages[] = {{"Prof", 0x1000304}, {"Key", 0x1000328}, {"Lkup", 0x10004B4}, {"Act", 0x10006D4}};
    if (cfa_is_off()) return;

    const cfa_block block(side);
    print("cfa status\n");
    const reg pending = block[int_sts_0];
    print(" int_sts_0[%08x]@8| ", pending);
    for (unsigned bit = 0; bit < 32; ++bit)
        if (pending[bit]) print("%s ", interrupts[bit]);
    print("\n");
    for (const auto [name, counters] : stages) {
        const registers r(block.from, block.at(counters), 3);
        print("%5s-fields_in_cnt:%x ops_in_cnt:%x end_in_cnt:%x\n", name, r[0], r[4], r[8]);
    }
    const registers r(block.from, block.at(act_hdr_in_cnt), 3);
    print("  Act-hdr_in_cnt:%x drop_cnt:%x\n", r[0], r[4]);
    print("  Act-error_act_rec:%x last_act_rec:%x\n\n", r[8](16, 31), r[8](0, 15));
}

void cdbg_show_cfa_debug(engine side, section_flags flags) {
    if (cfa_is_off()) return;

    const cfa_block block(side);
    if (in_tavik_group()) return cdbg_show_cfa_prof_dbg(block, flags);

    const debug_words g = read_debug_words(block, 9);
    const uint32_t contexts[] = {g[0](0, 9), g[0](10, 19), g[0](20, 29), g[1](0, 9)};
    const bool bypassed = g[6][17];
    print("cfa debug\n  Profile\n    Pass\n      cnt:%d\n", g[0](30, 31));
    for (unsigned pass = 0; pass < 4; ++pass)
        print("      %d- %s l2_ctxt_id:%x\n", pass, g[1].when(10 + pass, " hit", "!hit"), contexts[pass]);
    print("\n    %s:%x\n", bypassed ? "act_rec_ptr" : "l2_context", bypassed ? g[3](16, 31) : g[4](16, 25));
    print("\n    parif:%x\n    sp_rec_ptr:%x\n", g[4](0, 3), g[3](0, 15));
    if (!bypassed) show_profile_lookup(block, g);
    if (flags.verbose) {
        print("\n");
        for (size_t i = 0; i < g.size(); ++i) print("Dbg Grp%d:%08x\n", i, g[i]);
    }
    print("\n");
}
