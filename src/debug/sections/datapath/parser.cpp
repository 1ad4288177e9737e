// Prints the settings of the three packet parsers: which headers they know, and the user-defined rules by which they
// find other headers.
#include "debug/sections/tables.h"

namespace {

using namespace debug;

constexpr uint32_t bases[] = {0x0242F000, 0x014AF000, 0x0021F000}; // one for each engine

// Offsets of the parser's registers. There are two user-defined rules of each kind. The names stand for the registers
// of rule 0, and those of rule 1 follow at a fixed distance.
// clang-format off
enum : uint32_t {
    vxlan_cfg = 0x00, l2_enables = 0x04, l2_root_shift = 0x08, p0_chdr_data = 0x0C, spif = 0x20, vlan_tpid = 0x28,
    tag_style0 = 0x2C, tag_style1 = 0x30, tag_style2 = 0x34, l2_upar0_tun = 0x38, l2_upar0 = 0x3C, l3_upar0 = 0x48,
    l4_upar0 = 0x50, l3_upar_option = 0x58, l4_upar_option = 0x5C, tun_upar0 = 0x60, tun_upar_option = 0x68,
    gre_upar0 = 0x6C, l3_upar0_1 = 0x74, l3_upar0_2 = 0x78, l3_upar0_3 = 0x7C, l4_upar0_1 = 0x8C, l4_upar0_2 = 0x90,
    t_upar0 = 0x9C, t_id = 0xA0, t_upar0_1 = 0xA4, t_context = 0xA8, l3_enables = 0xBC, l3_llc_type_thresh = 0xC0,
    l3_nge_type = 0xC4, tun_enables = 0xC8, ptp_dest_port = 0xCC, svif_table = 0xD0, svif_table_1 = 0xD4, qos = 0xD8,
    error_en = 0xDC, ieh_type = 0xE0, tun_gre_key_mask = 0xE4, tun_nvgre_key_mask = 0xE8,
    ipv6_ucfg_ext_hdr_proto = 0xEC, ipv6_ucfg_ext_hdr_ctrl = 0xF0, l2_special_add_msb = 0xF4, l2_special_add_lsb = 0xF8,
};

constexpr flag protocols[] = {
    {0, "tcp "}, {1, "udp "}, {2, "icmp4 "}, {3, "icmp6 "}, {4, "gre "}, {5, "encap4 "}, {6, "encap6 "},
    {11, "hop "}, {12, "dstOpt "}, {13, "route "}, {14, "frag "},
};
constexpr flag more_protocols[] = {
    {15, "esp "}, {16, "ah "}, {17, "mob "}, {18, "gre4 "}, {19, "gre6 "}, {20, "nvgre "}, {21, "tbrdg "},
    {22, "natTrav "},
};
// clang-format on

const char* mark(reg r, unsigned bit) { return r.when(bit, "*.", " ."); }

void show_layer_2(const registers& r, bool verbose) {
    const reg on = r[l2_enables], vxlan = r[vxlan_cfg];
    print("[config enables]    %sfixedLatency  llcTthres=%04x  errEn=%08x  arpPA/HA:%d\n", mark(on, 22),
          r[l3_llc_type_thresh](0, 15), r[error_en], on[23]);
    if (verbose || vxlan[16]) print(" L4    vxlan|%s%04x\n", mark(vxlan, 16), vxlan(0, 15));
    if (verbose || on(6, 11)) {
        print(" L2     vlan|%s8100 %s9100 %s9200 %s9300 %s88a8 %s%04x\n", mark(on, 6), mark(on, 7), mark(on, 8),
              mark(on, 9), mark(on, 10), mark(on, 11), r[vlan_tpid](0, 15));
    }
    if (verbose || on(12, 14)) {
        print("    tagStyle|%s%04x %s%04x %s%04x\n", mark(on, 12), r[tag_style0](0, 15), mark(on, 13),
              r[tag_style1](0, 15), mark(on, 14), r[tag_style2](0, 15));
    }
    if (verbose || on(15, 19) || on[21]) {
        print("       etype|%s0800 %s86dd %s0806 %s8915 %s8906 %s888e\n", mark(on, 15), mark(on, 16), mark(on, 17),
              mark(on, 18), mark(on, 19), mark(on, 21));
    }
    print("     special|addr=%04x-%04x-%03xx\n", r[l2_special_add_msb](16, 31), r[l2_special_add_msb](0, 15),
          r[l2_special_add_lsb](0, 11));
}

void show_layer_3(const registers& r, bool verbose) {
    const reg nge = r[l3_nge_type], tunnels = r[tun_enables], ptp = r[ptp_dest_port];
    print(" L3   l4prot|%s\n            |%s\n", r[l3_enables].flags(protocols), r[l3_enables].flags(more_protocols));
    if (verbose || nge(16, 19)) {
        print("         nge|%s%04x  encap:%s\n", mark(nge, 16), nge(0, 15),
              nge.flags({{17, "l2(6558) "}, {18, "ipv4 "}, {19, "ipv6 "}}));
    }
    if (!verbose && !tunnels(0, 11)) return;

    print("      tunnel|l2:%s  mplsExpNullLable:%s\n",
          tunnels.flags({{0, "8847 "}, {1, "8848"}, {4, "88f7"}, {7, "8863"}, {8, "8864"}}),
          tunnels.flags({{2, "v4 "}, {3, "v6 "}}));
    print("            |udpPort:%s%04x %s%04x  pppoe:%s  roceUdp:%s%04x\n", mark(tunnels, 5), ptp(0, 15),
          mark(tunnels, 6), ptp(16, 31), tunnels.flags({{9, "v4 "}, {10, "v6 "}}), mark(tunnels, 11), tunnels(16, 31));
}

void show_defaults(const registers& r, bool verbose) {
    const reg svif = r[svif_table], control = r[ipv6_ucfg_ext_hdr_ctrl], protocol = r[ipv6_ucfg_ext_hdr_proto];
    if (verbose || svif.all || r[svif_table_1].all) {
        print("    def svif|p0:%02x p1:%02x p2:%02x p3:%02x pL:%02x\n", svif(0, 7), svif(8, 15), svif(16, 23),
              svif(24, 31), r[svif_table_1](0, 7));
    }
    if (verbose || r[qos].all) print("     def qos|l3:%02x tunnel:%x\n", r[qos](0, 7), r[qos](8, 10));
    if (verbose || control(16, 17)) {
        print(" ipv6 nxtHdr|(E,vec,val,len) hdr0:%s%02x %02x %c   hdr1:%s%02x %02x %c\n", mark(control, 16),
              r[ieh_type](0, 7), protocol(0, 7), control[3] ? '0' + control(0, 2) : 'v', mark(control, 17),
              r[ieh_type](8, 15), protocol(8, 15), control[7] ? '0' + control(4, 6) : 'v');
    }
    print("  tunnel key|gre_msk:%08x  nvgre_msk:%08x\n", r[tun_gre_key_mask], r[tun_nvgre_key_mask]);
}

void show_custom_headers(const registers& r, bool verbose) {
    if (!verbose && !r[l2_root_shift].all) return;

    print("\n[custom header] per port\n p  shift|meta(E,sh,sz,msk)|SVIF(E,sh,msk)|SPIF(E,sh,nib)\n"
          " == =====|= == == ==       |= == ==       |= == =\n");
    for (uint32_t port = 0; port < 5; ++port) {
        const uint32_t shift = r[l2_root_shift](5 * port, 5 * port + 4);
        if (!verbose && !shift) continue;

        const reg w = r[p0_chdr_data + 4 * port], p = {r[spif + port].all >> 8 * (port % 4)};
        print(" p%c   %2d |%s%2d %2d %02x       |%s%2d %02x       |%s%2d %c\n", "0123L"[port], shift, mark(w, 0),
              w(1, 5), w(6, 10), w(11, 17), mark(w, 18), w(19, 23), w(24, 31), mark(p, 0), p(1, 5),
              p.when(7, "u", "l"));
    }
}

struct rule {
    bool enabled;
    std::string text;
};

// Returns the text for the options of the user-defined rule ROW, 0 or 1. BOTH is the register with the options of both
// rules, and each rule has one half of it.
std::string options(const char* enabled, reg both, uint32_t row) {
    constexpr const char* units[] = {"1", "2", "4"};
    const reg o = {both.all >> 16 * row};
    return fill("%s%2dx%c %c %2d", {enabled, o(5, 8), name_at(units, o(10, 11)), o.when(9, "u", "l"), o(0, 4)});
}

std::string extraction(reg x) { return fill("%s%2d %02x %2d ", {mark(x, 0), x(7, 12), x(13, 19), x(1, 6)}); }

rule network_rule(const registers& r, uint32_t i) {
    const reg header = r[l3_upar0 + 4 * i];
    const reg flow = r[l3_upar0_1 + 12 * i], source = r[l3_upar0_2 + 12 * i], destination = r[l3_upar0_3 + 12 * i];
    return {header(13, 14) || source[0] || source[20] || flow[0] || flow[20] || destination[0],
            fill(" %d|%s%2d %2d %s%02x %s %s%s%s%s%2d",
                 {i, mark(header, 14), 2 * header(8, 12), header(15, 20), mark(header, 13), header(0, 7),
                  options(mark(source, 20), r[l3_upar_option], i), extraction(flow), extraction(source),
                  extraction(destination), mark(flow, 20), flow(21, 26)})};
}

rule transport_rule(const registers& r, uint32_t i) {
    const reg header = r[l4_upar0 + 4 * i], a = r[l4_upar0_1 + 8 * i], b = r[l4_upar0_2 + 8 * i];
    const reg type = r[l2_upar0 + 8 * i], tunnel_type = r[l2_upar0_tun + 8 * i], gre = r[gre_upar0 + 4 * i];
    return {header(21, 22) || b[13] || b[20] || a[0] || a[20] || type[16] || tunnel_type[16] || gre[16],
            fill(" %d|%s%3d %2d %s%04x %s ", {i, mark(header, 22), 2 * header(16, 22), header(23, 28), mark(header, 21),
                                              header(0, 15), options(mark(b, 20), r[l4_upar_option], i)}) +
                extraction(a) +
                fill("%s%2d %02x %2d %s%2d|", {mark(a, 20), b(0, 5), b(6, 12), a(21, 26), mark(b, 13), b(14, 19)}) +
                fill("%s%04x|%s%04x|%s%04x", {mark(type, 16), type(0, 15), mark(tunnel_type, 16), tunnel_type(0, 15),
                                              mark(gre, 16), gre(0, 15)})};
}

rule tunnel_rule(const registers& r, uint32_t i) {
    constexpr const char* payloads[] = {"__", "l2", "v4", "v6"};
    const reg network = r[l3_upar0 + 4 * i], header = r[tun_upar0 + 4 * i];
    const reg id = r[t_upar0 + 16 * i], context = r[t_upar0_1 + 16 * i];
    return {network[30] || header(21, 22) || id[0] || id[13] || id[23] || context[0],
            fill(" %d|%s%02x|%s%2d %2d %s %s%04x %s|",
                 {i, mark(network, 30), network(22, 29), mark(header, 22), 2 * header(16, 20), header(25, 30),
                  payloads[header(23, 24)], mark(header, 21), header(0, 15),
                  options(mark(id, 23), r[tun_upar_option], i)}) +
                fill("%s%2d %2d %08x %s%2d %2d ",
                     {mark(id, 0), id(7, 12), id(1, 6), r[t_id + 16 * i], mark(id, 13), id(14, 16), id(17, 22)}) +
                fill("%s%2d %2d %08x", {mark(context, 0), context(7, 12), context(1, 6), r[t_context + 16 * i]})};
}

struct rule_kind {
    rule (*read)(const registers&, uint32_t row);
    const char* head;
};
constexpr rule_kind rule_kinds[] = {
    {network_rule, "L3:\n"
                   "  |header  prot   option     flow        src         dst     csum\n"
                   " i|  sz >> pat    sz u n >> szb msk >> szb msk >> szb msk >>   >>\n"
                   " =|======= ==== =========== ========== ========== ========== ====\n"},
    {transport_rule, "L4/L2/Misc:\n"
                     "  |header    L4      option     src        dst       csum| L2,tunnel L2| gre\n"
                     " i|   sz >>  pat     sz u n >> szb msk >> szb msk >>   >>| etype|etype | pat\n"
                     " =|======== ====== =========== ========== ========== ====|======|======|======\n"},
    {tunnel_rule, "Tunnels:\n"
                  "  | L3 | header              option       ID            qos        context\n"
                  " i|prot|  sz >> en  pat     sz u n >>| szb >> msk      szb >>   szb >>   msk\n"
                  " =|====|======= == ====== ===========|================ ======= ================\n"},
};

void show_rules(const registers& r, bool verbose) {
    print("\n[user defined parsing]    >>:offset(in byte)\n");
    for (const rule_kind& kind : rule_kinds) {
        heading head(kind.head);
        for (const uint32_t row : {0u, 1u})
            if (const rule it = kind.read(r, row); it.enabled || verbose) head.print_row(it.text + "\n");
    }
}

}

void cdbg_show_graph_parser(engine block, section_flags flags) {
    if (cdbg_in_vaux && block != engine::rxp) return print(" RE/TE GPAR not active in Vaux\n");

    const registers r(view::host, bases[static_cast<size_t>(block)], 63);
    print("graph parser @%08x-f8\n", r.base);
    for (const auto show : {show_layer_2, show_layer_3, show_defaults, show_custom_headers, show_rules})
        show(r, flags.verbose);
    if (flags.verbose) r.dump();
    print("\n");
}
