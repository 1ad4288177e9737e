#include "formats/frames/decode.h"

namespace formats {

namespace {

using enum l2_kind::framing;

// clang-format off
constexpr l2_kind
    plain      = {"ethernetII",       "ETHERNET II",                  ethernet, 14, 0},
    plain_vlan = {"ethernetII-VLAN",  "802.1Q VLAN / ETHERNET II",    ethernet, 18, 1},
    plain_qinq = {"ethernetII-2VLAN", "802.1AD VLAN / ETHERNET II",   ethernet, 22, 2},
    raw_only   = {"802.3raw",         "802.3 \"Raw\"",                raw,      14, 0},
    raw_vlan   = {"802.3raw-VLAN",    "802.1Q VLAN / 802.3 \"Raw\"",  raw,      18, 1},
    snap_only  = {"802.3snap",        "802.3 SNAP",                   snap,     22, 0},
    snap_vlan  = {"802.3snap-VLAN",   "802.1Q VLAN / 802.3 SNAP",     snap,     26, 1},
    snap_qinq  = {"802.3snap-2VLAN",  "802.1AD VLAN / 802.3 SNAP",    snap,     30, 2},
    fcoe_vlan  = {"FCoE_vlan",        "802.1Q VLAN / ETHERNET II",    ethernet, 18, 1},
    fcoe_qinq  = {"FCoE_2vlan",       "802.1AD VLAN / ETHERNET II",   ethernet, 22, 2},
    one_label  = {"mpls_u",           "MPLS / ETHERNET II",           other,    18, 0},
    two_labels = {"mpls_2u",          "2 MPLS / ETHERNET II",         other,    22, 0},
    qcn        = {"QCN",              "802.1Qau QCN / ETHERNET II",   other,    18, 0};
// clang-format on

bool snap_at(bytes frame, size_t at) { return be16(frame, at) == 0xAAAA && byte_at(frame, at + 2) == 0x03; }

uint16_t type_behind(const l2_kind& kind, bytes frame) { return be16(frame, kind.length - 2u); }

bool is_routed(uint16_t type) { return type == ether::ipv4 || type == ether::ipv6 || type == ether::roce; }

const l2_kind& tagged_kind(bytes frame) {
    const uint16_t second = type_behind(plain_vlan, frame), third = type_behind(plain_qinq, frame);
    if (is_tpid(second) && is_routed(third)) return plain_qinq;
    if (is_tpid(second) && third == ether::fcoe) return fcoe_qinq;
    if (is_tpid(second) && snap_at(frame, plain_qinq.length)) return snap_qinq;
    if (snap_at(frame, plain_vlan.length)) return snap_vlan;
    if (is_routed(second) || second == ether::arp) return plain_vlan;
    return second == ether::fcoe ? fcoe_vlan : raw_vlan;
}

// Finds out what follows one or two MPLS labels. The explicit null label 0 means IPv4, and 2 means IPv6. Only the
// lowest four bits of the last label are compared.
l2_header behind_labels(bytes frame) {
    constexpr uint8_t bottom_of_stack = 1;

    const l2_kind& kind = byte_at(frame, one_label.length - 2u) & bottom_of_stack ? one_label : two_labels;
    const int label = byte_at(frame, kind.length - 2u) >> 4;
    return {&kind, label == 0 ? ether::ipv4 : label == 2 ? ether::ipv6 : uint16_t{0}};
}

// Returns the first SIZE bytes of REST, and removes them from it. If REST is shorter, it stays as it is, and the result
// is empty.
bytes take(bytes& rest, size_t size) {
    const bytes taken = slice(rest, 0, size);
    rest = rest.subspan(taken.size());
    return taken;
}

void parse_transport(l2_decoded_frame& found) {
    if (found.protocol == protocol::udp) found.udp = take(found.payload, header::udp);
    if (found.protocol != protocol::tcp) return;

    found.tcp = take(found.payload, header::tcp);
    found.tcp_options = take(found.payload, tcp_option_length(found.tcp));
}

void l2_parse_ipv4(l2_decoded_frame& found) {
    found.ipv4 = take(found.payload, header::ipv4);
    found.ip_options = take(found.payload, ipv4_option_length(found.ipv4));
    found.protocol = byte_at(found.ipv4, in_ipv4::protocol);
    parse_transport(found);
}

void l2_parse_ipv6(l2_decoded_frame& found) {
    found.ipv6 = take(found.payload, header::ipv6);
    found.protocol = byte_at(found.ipv6, in_ipv6::next_header);
    parse_transport(found);
}

}

bool is_tpid(uint16_t type) {
    constexpr uint16_t known[] = {ether::vlan, ether::service_vlan, 0x9100, 0x9200, 0x9300, 0x8888};
    return std::ranges::count(known, type) != 0;
}

l2_header l2_parse_l2_header(bytes frame) {
    const uint16_t first = be16(frame, header::macs);
    if (first == ether::mpls || first == ether::mpls_multicast) return behind_labels(frame);

    const l2_kind* kind = first == ether::qcn ? &qcn : &plain;
    if (first <= ether::longest || first == ether::jumbo_llc)
        kind = snap_at(frame, plain.length) ? &snap_only : &raw_only;
    if (is_tpid(first)) kind = &tagged_kind(frame);
    return {kind, type_behind(*kind, frame)};
}

l2_decoded_frame l2_main_decode_frame(bytes frame) {
    l2_decoded_frame found = {.l2 = l2_parse_l2_header(frame), .frame = frame};
    found.payload = within(frame, found.l2.kind->length);
    switch (found.l2.type) {
    case ether::ipv4: l2_parse_ipv4(found); break;
    case ether::ipv6: l2_parse_ipv6(found); break;
    case ether::arp:
    case ether::rarp: found.arp = take(found.payload, header::arp); break;
    case ether::control: found.control = take(found.payload, 4); break; // the opcode and its first parameter
    }
    return found;
}

}
