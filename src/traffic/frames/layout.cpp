#include "traffic/frames/layout.h"
#include "shell/print.h"
#include "traffic/frames/headers.h"
#include "traffic/packet.h"

namespace traffic {

namespace {

using enum word;
namespace header = formats::header;

constexpr uint32_t most_options = 40;

bool carries_ethernet(word tunnel) { return over_udp(tunnel) || tunnel == nvgre || tunnel == l2gre; }

// Returns the spec's tunnel, or none if that tunnel can't carry frames of this kind.
word tunnel_for(const l2_spec_t& spec, word l3) {
    if (l3 == ip || l3 == ipv6) return spec.tunnel;
    if (l3 == fcoe || l3 == fcoe_vft) return carries_ethernet(spec.tunnel) ? spec.tunnel : none;
    return l3 == arp && over_udp(spec.tunnel) && spec.tunnelHwInsert == software ? spec.tunnel : none;
}

bool is_tagged(word mode, bool tagged) { return mode == specified || (mode == word::random && tagged); }

tagging own_tags(const l2_spec_t& spec, bool tagged) {
    if (!is_tagged(spec.vlanMode, tagged)) return {};
    return {spec.vlanHwInsert, spec.vlanTag, spec.vlanType, spec.vlanQoSVal};
}

tagging tunnel_tags(const l2_spec_t& spec, bool tagged) {
    if (!is_tagged(spec.tunnelvlanMode, tagged)) return {};
    return {spec.tunnelHwInsert, spec.tunnelvlanTag, spec.tunnelvlanType, spec.tunnelvlanQoSVal};
}

uint32_t ethernet_length(const l2_spec_t& spec, const layout& at) {
    const bool with_snap = at.encapsulation == llc || at.encapsulation == snap;
    return header::ethernet + at.tags.by_adapter() + (spec.vntagType == vntag ? header::vntag : 0) +
           at.tags.by_software() + (with_snap ? header::snap : 0);
}

uint32_t outer_ip_length(const layout& at) {
    if (!carries_ethernet(at.tunnel) && at.tunnel != gre && at.tunnel != ip) return 0;
    return at.outer_ipv6 ? header::ipv6 : header::ipv4 + at.ip_options;
}

uint32_t tunnel_header_length(const l2_spec_t& spec, word tunnel) {
    if (tunnel == gre || tunnel == l2gre) return gre_length(malformed_variant(spec));
    return carries_ethernet(tunnel) ? header::overlay : labels_of(tunnel) * header::label;
}

uint32_t network_length(const l2_spec_t& spec, const layout& at) {
    if (at.l3 == ip) return header::ipv4 + at.ip_options;
    if (at.is_fcoe()) return fcoe_length + (at.l3 == fcoe_vft ? vft_length : 0);
    if (!at.is_ip()) return 0;

    uint32_t length = header::ipv6;
    for (const word kind : extensions_of(spec, at.l3)) length += extension_length(kind);
    return length;
}

uint32_t transport_length(const layout& at) {
    if (at.l4 == tcp) return header::tcp + at.tcp_options;
    return at.l4 == udp ? header::udp : at.l4 == icmp ? header::icmp : 0;
}

bool is_ptp_over_udp(const l2_spec_t& spec, const shape& decided) { return decided.l4 == udp && spec.ptpUDPMode != 0; }

uint32_t message_length(const l2_spec_t& spec, const shape& decided) {
    if (decided.l3 == arp || decided.l3 == rarp) return header::arp;
    if (decided.l3 == flow || decided.l3 == pfc) return control_length;
    if (decided.l3 == ptp) return ptpv2_length(spec.ptpType);
    return is_ptp_over_udp(spec, decided) ? ptpv1_length(spec.ptpType) : 0;
}

// Returns the smallest maxPktLen that allows a frame with this layout. Messages such as ARP or PTP always have their
// own length, even if it is greater than maxPktLen.
uint32_t least_length(const layout& at) {
    constexpr uint32_t ptpv1_header_length = 40;

    if (at.l3 == flow || at.l3 == pfc) return shortest_frame + header::crc;
    if (at.l3 == arp || at.l3 == rarp) return at.overhead() - header::crc + header::arp;
    if (at.l3 == ptp) return at.overhead() + ptpv2_header_length;
    return at.overhead() + (at.message != 0 ? ptpv1_header_length : 0);
}

// Returns why frames of this kind can't be built, or null if they can.
const char* obstacle(const l2_spec_t& spec, const shape& fullest) {
    if (fullest.ip_options > most_options) return "An IP header holds at most 40 bytes of options";
    if (fullest.tcp_options > most_options) return "A TCP header holds at most 40 bytes of options";

    const bool may_be_udp = fullest.l4 == udp || (fullest.l3 == ip && spec.ipType == word::random);
    const bool no_ptpv1 = may_be_udp && spec.ptpUDPMode != 0 && ptpv1_length(spec.ptpType) == 0;
    if (no_ptpv1 || (fullest.l3 == ptp && ptpv2_length(spec.ptpType) == 0))
        return "There is no PTP message of this ptpType";

    const layout at = layout_of(spec, fullest);
    if (spec.maxPktLen > longest_frame - at.uncounted) return "A frame holds at most 65535 bytes";
    if (least_length(at) > spec.maxPktLen) return "Specified frame size cannot accomodate protocol overhead";
    return nullptr;
}

}

uint32_t tagging::by_adapter() const { return insertion == hardware || insertion == hard_soft ? header::tag : 0; }

uint32_t tagging::by_software() const {
    return insertion == soft_soft ? 2 * header::tag : insertion == software || insertion == hard_soft ? header::tag : 0;
}

uint32_t tagging::outermost(uint32_t value) const {
    constexpr uint32_t vlan = formats::ether::vlan, service_vlan = formats::ether::service_vlan;

    if (insertion == soft_soft) return service_vlan << 16 | ((priority + 1) & 7) << 13 | ((value + 1) & 0xFFF);
    if (insertion == software) return type << 16 | (type == vlan ? priority << 13 | (value & 0xFFF) : value & 0xFFFF);

    const uint32_t control = priority << 13 | (insertion == hard_soft ? value + 1 : value);
    return (tag.mode == specified ? type : vlan) << 16 | (control & 0xFFFF);
}

uint32_t layout::overhead() const { return payload - tags.by_adapter() + trailer - uncounted + header::crc; }

uint32_t layout::size_for(uint32_t length) const {
    return payload + (message != 0 ? message : std::max(length, overhead()) - overhead()) + trailer;
}

uint32_t labels_of(word tunnel) {
    return tunnel == mpls_u || tunnel == mpls_m ? 1 : tunnel == mpls_2u || tunnel == mpls_2m ? 2 : 0;
}

std::span<const word> extensions_of(const l2_spec_t& spec, word l3) {
    return l3 == ipv6 ? std::span<const word>(spec.extensions) : std::span<const word>();
}

shape fullest_shape(const l2_spec_t& spec, word l3) {
    shape fullest = {l3, none, spec.encapMode == word::random ? snap : spec.encapMode};
    if (l3 == ipv6) fullest.l4 = spec.ipv6NextHdr;
    if (l3 == roce) fullest.l4 = bth;
    if (l3 == ip) fullest.l4 = spec.ipType == word::random ? tcp : spec.ipType;
    if (l3 == ip) fullest.ip_options = whole_words(spec.ipOptionSize);
    if (fullest.l4 == tcp) fullest.tcp_options = whole_words(spec.tcpOptionSize);
    return fullest;
}

// Returns the VLAN tags of the outermost Ethernet header. Usually these are the spec's own tags. If a tunnel carries
// ARP, or if the adapter puts FCoE into a tunnel, they are the spec's tunnel tags.
tagging outer_tags(const l2_spec_t& spec, word l3, bool tagged) {
    const bool by_adapter = (l3 == fcoe || l3 == fcoe_vft) && spec.tunnelHwInsert == hardware;
    const bool exchanged = (l3 == arp || by_adapter) && tunnel_for(spec, l3) != none;
    return exchanged ? tunnel_tags(spec, tagged) : own_tags(spec, tagged);
}

uint32_t malformed_variant(const l2_spec_t& spec) {
    // For the tunnel NGE, tunnelFlag holds the options. For the others, it can hold the number of a malformed variant,
    // as badFormat does.
    return spec.badFormat != 0 || spec.tunnel == nge ? spec.badFormat : spec.tunnelFlag;
}

layout layout_of(const l2_spec_t& spec, const shape& decided) {
    layout at = {decided};
    if (spec.tunnelHwInsert == software) at.tunnel = tunnel_for(spec, at.l3);
    at.adapters_tunnel = spec.tunnelHwInsert == hardware && tunnel_for(spec, at.l3) != none;
    at.outer_ipv6 = spec.tunnell3Type == ipv6 || (at.l3 == ipv6 && spec.tunnell3Type != ip);
    at.tags = outer_tags(spec, at.l3, at.tagged);
    if (carries_ethernet(at.tunnel)) at.inner_tags = (at.l3 == arp ? own_tags : tunnel_tags)(spec, at.tagged);
    at.message = message_length(spec, at);
    const bool with_bth = at.l4 == bth || (at.is_ip() && spec.RoCEv2Mode != 0 && at.message == 0);

    at.macs = spec.torixHdrType == torix ? torix_length : spec.torixHdrType == torix2 ? torix2_length : 0;
    at.outer_ip = at.macs + ethernet_length(spec, at);
    at.outer_udp = at.outer_ip + outer_ip_length(at);
    at.tunnel_header = at.outer_udp + (over_udp(at.tunnel) ? header::udp : 0);
    at.inner_macs = at.tunnel_header + tunnel_header_length(spec, at.tunnel);
    at.network = at.inner_macs + (carries_ethernet(at.tunnel) ? header::ethernet + at.inner_tags.by_software() : 0);
    at.transport = at.network + network_length(spec, at);
    at.bth = at.transport + transport_length(at);
    at.payload = at.bth + (with_bth ? header::bth : 0);

    at.trailer = with_bth ? header::crc : at.is_fcoe() ? header::fcoe_trailer : 0;
    if (at.trailer != 0 && (with_bth ? spec.roceCrc : spec.fcoeCrc) != software) at.adapters_crc = header::crc;
    at.uncounted = at.is_fcoe() ? 0 : at.l3 == roce ? at.trailer : at.adapters_crc;
    return at;
}

}

bool l2_main_compute_overhead(l2_spec_t& spec) {
    using namespace traffic;

    uint32_t least = spec.minPktLen;
    for (const word l3 : spec.l3Type == word::random ? std::span<const word>(random_l3) : std::span(&spec.l3Type, 1)) {
        const shape fullest = fullest_shape(spec, l3);
        if (const char* const reason = obstacle(spec, fullest)) {
            say("\n\nError - %s!!!\n", reason);
            return false;
        }
        least = std::max(least, least_length(layout_of(spec, fullest)));
    }
    spec.minPktLen = least;
    return true;
}
