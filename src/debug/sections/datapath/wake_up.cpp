// Prints the wake-on-LAN filters, which recognise the frames that wake the host. There are five kinds of filters, and
// sixteen filters of each kind.
#include "debug/sections/tables.h"

namespace {

using namespace debug;

constexpr uint32_t filters = 16, no_port = 3;
constexpr uint32_t pattern_size = 104, bitmap_size = 28; // in bytes

// Offsets of the addresses and ports in a filter's pattern. Filters for magic packets, IPv4 and IPv6 have such a
// pattern.
// clang-format off
enum : uint32_t {
    mac_lsb = 0, mac_msb = 4, ipv4_src = 8, ipv4_src_mask = 12, ipv4_dest = 16, ipv4_dest_mask = 20, ipv6_src = 24,
    ipv6_dest = 40, src_port = 56, dest_port = 60, ipv6_src_mask = 64, ipv6_dest_mask = 80, src_port_mask = 96,
    dest_port_mask = 100,
};
// clang-format on
enum : uint32_t { crc = 0, crc_offset = 4, crc_size = 8, crc_mask = 12 };

struct wake_up_block {
    registers control{view::host, 0x215548, 4}; // enables the ports; then a bit for each filter that checks L2
    registers ports{view::host, 0x215568, 4 * filters};
    registers eapol_ports{view::host, 0x21572C, filters + 1}; // then a bit for each filter that checks the id
    registers eapol_ids{view::host, 0x215770, filters};
    registers patterns{view::host, 0x2157B0, pattern_size / 4 * filters};
    registers bitmaps{view::host, 0x2164B0, bitmap_size / 4 * filters};
};

std::string bytes(reg r) { return fill("%02x.%02x.%02x.%02x", {r(24, 31), r(16, 23), r(8, 15), r(0, 7)}); }

std::string four_words(const registers& r, uint32_t at) {
    return fill("%08x:%08x:%08x:%08x", {r[at + 12], r[at + 8], r[at + 4], r[at]});
}

std::string magic_packet(const wake_up_block& block, uint32_t filter) {
    const reg low = block.patterns[filter * pattern_size + mac_lsb];
    const reg high = block.patterns[filter * pattern_size + mac_msb];
    return fill("%04x:%04x:%04x", {high(0, 15), low(16, 31), low(0, 15)});
}

std::string ipv4(const wake_up_block& block, uint32_t filter) {
    const auto r = [&](uint32_t offset) { return block.patterns[filter * pattern_size + offset]; };
    return fill("%s/%s %s/%s %04x/%04x %04x/%04x",
                {bytes(r(ipv4_src)), bytes(r(ipv4_src_mask)), bytes(r(ipv4_dest)), bytes(r(ipv4_dest_mask)),
                 r(src_port), r(src_port_mask), r(dest_port), r(dest_port_mask)});
}

std::string ipv6(const wake_up_block& block, uint32_t filter) {
    const registers& r = block.patterns;
    const uint32_t at = filter * pattern_size;
    return fill("%s %s\n       %s %s\n       srL4Port %04x/%04x                 dstL4Port %04x/%04x",
                {four_words(r, at + ipv6_src), four_words(r, at + ipv6_dest), four_words(r, at + ipv6_src_mask),
                 four_words(r, at + ipv6_dest_mask), r[at + src_port], r[at + src_port_mask], r[at + dest_port],
                 r[at + dest_port_mask]});
}

std::string bitmap(const wake_up_block& block, uint32_t filter) {
    const registers& r = block.bitmaps;
    const uint32_t at = filter * bitmap_size;
    return fill("%02x %02x %s %08x", {r[at + crc_offset], r[at + crc_size], four_words(r, at + crc_mask), r[at + crc]});
}

std::string eapol(const wake_up_block& block, uint32_t filter) {
    return fill("%c %02x", {block.eapol_ports[4 * filters].when(filter, "y", "_"), block.eapol_ids[4 * filter]});
}

struct filter_kind {
    const char* name;
    std::string (*pattern)(const wake_up_block&, uint32_t filter);
    const char* head;
};
constexpr filter_kind kinds[] = {
    {"magic packet", magic_packet, "id|P V       mac\n==|= = ==============\n"},
    {"interest packet IPv4", ipv4,
     "id|P V    SrcIP data/mask          DstIP data/mask      srcPort   DstPort\n"
     "==|= = ======================= ======================= ========= =========\n"},
    {"interest packet IPv6", ipv6,
     "id|P V          srcIP val/mask                     dstIP val/mask\n"
     "==|= = =================================== ===================================\n"},
    {"interest packet bitmap", bitmap,
     "id|P V offset,len     byte mask                   crc\n"
     "==|= = ===== =================================== ========\n"},
    {"interest packet EAPOL", eapol, "id|P V C eapolId\n==|= = = ========\n"},
};

void show_filters(const wake_up_block& block, uint32_t kind, bool verbose) {
    print("[%s filters]*16\n", kinds[kind].name);
    heading head(kinds[kind].head);
    const reg validating = block.control[4 + kind / 2 * 4];
    for (uint32_t filter = 0; filter < filters; ++filter) {
        const uint32_t port = (kind < 4 ? block.ports[16 * filter + 4 * kind] : block.eapol_ports[4 * filter])(0, 1);
        if (port == no_port && !verbose) continue;
        head.print_row(fill("%2d|%c %c %s\n", {filter, "012-"[port], validating.when(kind % 2 * 16 + filter, "y", "_"),
                                               kinds[kind].pattern(block, filter)}));
    }
    shell::print(head.shown() ? "\n" : "    No active filters\n\n");
}

}

void cdbg_show_wol(section_flags flags) {
    const wake_up_block block;
    print("RXP WoL @b1210000   enable:%s %s\n  Captions: P=port0,1,- V=l2Validation\n", block.control[0].when(0, "p0"),
          block.control[0].when(1, "p1"));
    for (uint32_t kind = 0; kind < std::size(kinds); ++kind) show_filters(block, kind, flags.verbose);
    print("\n");
}
