#include "formats/frames/dump.h"
#include "formats/crc.h"
#include "formats/frames/decode.h"
#include "formats/frames/layers.h"
#include "formats/names.h"
#include "formats/text.h"

namespace formats {

namespace {

constexpr int most_layers = 16; // limits the time for a frame that contains only tunnels

// clang-format off
constexpr code_name type_names[] = {
    {ether::ipv4,    "IP"},    {ether::ipv6,           "IP"},    {ether::arp,  "ARP"},   {ether::rarp, "RARP"},
    {ether::mpls,    "MPLS"},  {ether::mpls_multicast, "MPLS"},  {ether::fcoe, "FCoE"},  {ether::roce, "RoCE"},
    {ether::qcn,     "QCN"},   {ether::control,        "802.3 CONTROL"},
};
// clang-format on

constexpr code_name arp_operations[] = {
    {1, "ARP Request"}, {2, "ARP Response"}, {3, "RARP Request"}, {4, "RARP Response"}};

void add_verdict(field_list& out, const char* name, uint32_t stored, uint32_t computed) {
    if (stored == computed) return out.add(name, "0x%04x  [CORRECT]", stored);
    out.add(name, "0x%04x  [INCORRECT] vs. calc 0x%04x", stored, computed);
}

void add_transport_sum(field_list& out, const char* name, const carrier& ip, uint32_t stored, uint32_t computed) {
    if (ip.is_fragment) return out.add(name, "0x%04x", stored);
    add_verdict(out, name, stored, computed);
}

void add_options(field_list& out, const char* name, const char* lead, bytes options) {
    for (size_t i = 0; i < options.size(); ++i) out.add(numbered(name, i), "%s0x%02x ", lead, options[i]);
}

void add_class(field_list& out, const char* name, unsigned value) {
    out.add(name, "0x%02x DSCP:0x%x ECN:%x", value, value >> 2, value & 3);
}

void l2_dump_mark_outer(field_list& out, std::string_view first) {
    const auto start = std::ranges::find(out.entries, first, &field_list::entry::name);
    for (auto entry = start; entry != out.entries.end(); ++entry) entry->name.insert(0, "t_");
}

void dump_roce(field_list& out, bytes packet, size_t bth, bool behind_udp) {
    if (packet.size() < bth + header::bth + header::crc) return;

    const size_t end = packet.size() - header::crc;
    add_verdict(out, "roceICRC", get<uint32_t>(packet, end), invariant_crc(packet.first(end), bth, behind_udp));
}

void dump_fcoe(field_list& out, bytes packet) {
    if (packet.size() < header::fcoe_start + header::fcoe_trailer) return;

    const size_t end = packet.size() - header::fcoe_trailer;
    add_verdict(out, "fcoeCRC", get<uint32_t>(packet, end), crc32(packet.first(end).subspan(header::fcoe_start)));
}

// If the checksum's value is 0, TCP allows both 0 and 0xFFFF in the field. UDP requires 0xFFFF, because there 0 means
// "no checksum".
void add_tcp_verdict(field_list& out, const carrier& ip) {
    const uint16_t stored = be16(ip.rest(), in_tcp::checksum);
    const uint16_t computed = transport_checksum(ip.packet, ip.protocol, ip.segment());
    add_transport_sum(out, "tcpChksum", ip, stored, stored == 0 && computed == 0xFFFF ? stored : computed);
}

void dump_tcp(field_list& out, const carrier& ip) {
    const bytes tcp = ip.rest();
    if (tcp.size() < header::tcp) return;

    const unsigned word = be16(tcp, 12);
    out.add("tcpSP", "0x%04x", be16(tcp, 0));
    out.add("tcpDP", "0x%04x", be16(tcp, 2));
    out.add("tcpSeqNum", "0x%08x", be32(tcp, 4));
    out.add("tcpAckNum", "0x%08x", be32(tcp, 8));
    out.add("tcpHdrLen", "0x0%1x", word >> 12);
    out.add("tcpRsvField", "0x%02x", word >> 6 & 0x3F);
    out.add("tcpCodeBits", "0x%02x", word & 0x3F);
    out.add("tcpWinSize", "%d", be16(tcp, 14));
    add_tcp_verdict(out, ip);
    out.add("tcpUrgPtr", "0x%04x", be16(tcp, 18));
    add_options(out, "tcpOptPad", "Options and Padding: ", within(tcp, header::tcp, tcp_option_length(tcp)));
}

void dump_udp(field_list& out, const carrier& ip) {
    const bytes udp = ip.rest();
    if (udp.size() < header::udp) return;

    const uint16_t port = be16(udp, 2);
    out.add("tcpSP", "0x%04x", be16(udp, 0));
    out.add("tcpDP", "0x%04x", port);
    out.add("udpMsgLen", "%d", be16(udp, 4));
    add_transport_sum(out, "udpChksum", ip, be16(udp, 6), transport_checksum(ip.packet, ip.protocol, ip.segment()));
    if (port != udp_port::roce) return;

    dump_roce(out, within(ip.packet, 0, ip.length), ip.headers + header::udp, true);
    out.add("TUNNEL", "RRoCE");
}

layer dump_carried(field_list& out, const carrier& ip) {
    const layer inner = tunnel_in(ip);
    if (ip.protocol == protocol::tcp) {
        dump_tcp(out, ip);
    } else if (ip.protocol == protocol::udp) {
        dump_udp(out, ip);
    } else if (ip.protocol != protocol::gre && !inner.tunnel) {
        out.add("l4Protocol", "UNKNOWN");
    }
    if (!inner.tunnel) return {};

    l2_dump_mark_outer(out, inner.type == ether::bridged ? "macHdr" : "ipVer");
    out.add("TUNNEL", "%s", inner.tunnel);
    return inner;
}

layer l2_dump_ipv4(field_list& out, bytes packet) {
    if (packet.size() < header::ipv4) return {};

    const carrier ip = carrier_in({ether::ipv4, packet});
    const bytes own = within(packet, 0, ip.headers);
    out.add("ipVer", "0x0%1x", own[0] >> 4);
    out.add("ipHdrLen", "0x0%1x", own[0] & 0xF);
    add_class(out, "ipType", own[1]);
    out.add("ipPduLen", "%d", be16(own, 2));
    out.add("ipFragID", "%d", be16(own, 4));
    out.add("ipFragFlags", "0x0%1x", own[6] >> 5);
    out.add("ipFragOffset", "%d", be16(own, 6) & 0x1FFF);
    out.add("ipProtocol", "%d", own[9]);
    out.add("ipTTL", "%d", own[8]);
    add_verdict(out, "ipHdrChksum", be16(own, 10), l2_inet_checksum(own, in_ipv4::checksum));
    out.add("ipSA", "%s", dotted_bytes(be32(own, 12)).c_str());
    out.add("ipDA", "%s", dotted_bytes(be32(own, 16)).c_str());
    add_options(out, "ipOptPad", "", own.subspan(header::ipv4));
    return dump_carried(out, ip);
}

layer l2_dump_ipv6(field_list& out, bytes packet) {
    if (packet.size() < header::ipv6) return {};

    out.add("ipVer", "0x0%1x", packet[0] >> 4);
    add_class(out, "ipv6Priority", be16(packet, 0) >> 4 & 0xFF);
    out.add("ipv6FlowLabel", "0x%02x%04x", packet[1] & 0xF, be16(packet, 2));
    out.add("ipv6NextHeader", "0x%02x", packet[6]);
    out.add("ipHopLimit", "%d", packet[7]);
    out.add("ipv6SA", "%s", ipv6_text(packet.subspan(8)).c_str());
    out.add("ipv6DA", "%s", ipv6_text(packet.subspan(24)).c_str());
    return dump_carried(out, carrier_in({ether::ipv6, packet}));
}

void l2_dump_arp(field_list& out, bytes arp) {
    constexpr uint16_t ethernet = 1;
    if (arp.size() < header::arp) return;

    const uint16_t hardware = be16(arp, 0), type = be16(arp, 2), operation = be16(arp, 6);
    out.add("arpHwType", "0x%04x [%s]", hardware, hardware == ethernet ? "ETHERNET" : "UNKNOWN");
    out.add("arpProtType", "0x%04x [%s]", type, type == ether::ipv4 ? "IP" : "UNKNOWN");
    out.add("arpHwAddrLen", "%d\n", arp[4]);
    out.add("arpProtAddrLen", "%d\n", arp[5]);
    out.add("arpOp", "%d [%s]", operation, name_of(arp_operations, operation, "UNKNOWN"));
    if (hardware != ethernet || type != ether::ipv4) return;

    out.add("arpSenderMacAddr", "%s", mac_text(arp.subspan(8), "%02x", '-').c_str());
    out.add("arpSenderIpAddr", "%s", dotted_bytes(be32(arp, 14)).c_str());
    out.add("arpTargetMacAddr", "%s", mac_text(arp.subspan(18), "%02x", '-').c_str());
    out.add("arpTargetIpAddr", "%s", dotted_bytes(be32(arp, 24)).c_str());
}

void dump_control(field_list& out, bytes body) {
    const uint16_t opcode = be16(body, 0);
    if (opcode == mac_control::pause) return out.add("macOpcode", "0x%04x [PAUSE: Time = %d]", opcode, be16(body, 2));
    if (opcode != mac_control::priority_pause) return out.add("macOpcode", "0x%04x [UNKNOWN]", opcode);

    std::string times;
    for (size_t priority = 0; priority < 8; ++priority) times += " " + std::to_string(be16(body, 4 + 2 * priority));
    out.add("macOpcode", "0x%04x [PFC PAUSE 0x%x=%s]", opcode, be16(body, 2), times.c_str());
}

void l2_dump_mac_header(field_list& out, bytes frame, uint16_t type) {
    out.add("macDA", "%s", mac_text(frame, "%02X", '-').c_str());
    out.add("macSA", "%s", mac_text(frame.subspan(header::mac), "%02X", '-').c_str());
    out.add("l3Type", "0x%04x  [%s]", type, name_of(type_names, type, "UNKNOWN"));
}

layer dump_ethernet(field_list& out, bytes frame) {
    const auto [kind, type] = l2_parse_l2_header(frame);
    if (frame.size() < kind->length) return {};

    out.add("macHdr", "%s", kind->title);
    if (kind->framed == l2_kind::framing::other && type == 0) return {};
    l2_dump_mac_header(out, frame, type);
    if (kind->tags > 0) out.add("vlanTag", "0x%04x", be16(frame, 14));

    const bytes rest = frame.subspan(kind->length);
    switch (type) {
    case ether::ipv4:
    case ether::ipv6: return {type, rest};
    case ether::arp:
    case ether::rarp: l2_dump_arp(out, rest); break;
    case ether::control: dump_control(out, rest); break;
    case ether::fcoe: dump_fcoe(out, rest); break;
    case ether::roce: dump_roce(out, rest, header::ipv6, false); break;
    }
    return {};
}

}

field_list l2_dump_frame(bytes frame) {
    field_list out;
    layer next = {ether::bridged, frame};
    for (int i = 0; i < most_layers && next.type != 0; ++i) {
        const auto dump = next.type == ether::ipv4   ? l2_dump_ipv4
                          : next.type == ether::ipv6 ? l2_dump_ipv6
                                                     : dump_ethernet;
        next = dump(out, next.data);
    }
    return out;
}

std::string numbered(const char* name, size_t number) { return format("%s%03zu", name, number); }

}
