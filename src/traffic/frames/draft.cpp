// Builds the Ethernet headers of a frame, and calls the other steps of building it.
#include "traffic/frames/draft.h"

using namespace traffic;
using namespace formats;

namespace {

using enum word;

void add_addresses(draft& work, size_t offset, const l2_spec_t::mac_address& to, const l2_spec_t::mac_address& from) {
    writer(work.frame, offset).bytes(to.bytes).bytes(from.bytes);
    if (to.mode == word::random) work.adopt(offset, header::mac);
    if (from.mode == word::random) work.adopt(offset + header::mac, header::mac);
}

// Each of these returns the offset after what it has written.
size_t add_tag(draft& work, size_t offset, const tagging& tags, uint32_t tag) {
    writer(work.frame, offset).u32(tag);
    if (tags.tag.mode == word::random) work.adopt(offset + 2, 2);
    return offset + header::tag;
}

size_t add_software_tags(draft& work, size_t offset, const tagging& tags, uint32_t value) {
    constexpr uint32_t customer_tag = uint32_t{ether::vlan} << 16;

    if (tags.insertion == software || tags.insertion == soft_soft)
        offset = add_tag(work, offset, tags, tags.outermost(value));
    if (tags.insertion == soft_soft)
        return add_tag(work, offset, tags, customer_tag | tags.priority << 13 | (value & 0xFFF));
    return tags.insertion == hard_soft ? add_tag(work, offset, tags, customer_tag | (value & 0xFFFF)) : offset;
}

size_t add_vntag(draft& work, size_t offset) {
    const l2_spec_t& spec = work.spec;
    if (spec.vntagType == none) return offset;

    writer(work.frame, offset).u16(ether::vntag).u32(work.value_of({spec.vntagValMode, spec.vntagVal}));
    if (spec.vntagValMode == word::random) work.adopt(offset + 2, 4);
    return offset + header::vntag;
}

void add_stacking_header(draft& work) {
    if (work.at.macs == 0) return;

    const uint32_t value = work.value_of({work.spec.torixValMode, work.spec.torixHdrVal});
    fill(work.frame.first(work.at.macs), value);
}

void add_type(draft& work, size_t offset, uint16_t type) {
    constexpr uint8_t snap_header[] = {0xAA, 0xAA, 0x03, 0, 0, 0};

    const word encapsulation = work.at.encapsulation;
    const auto carried = static_cast<uint32_t>(work.frame.size() - work.at.outer_ip);
    writer out(work.frame, offset);
    if (encapsulation == llc || encapsulation == snap) {
        const uint32_t length = encapsulation == snap ? carried + header::snap : carried;
        out.u16(carried < ether::longest ? length : ether::jumbo_llc).bytes(snap_header);
    }
    out.u16(encapsulation == raw ? carried : type);
}

uint16_t outer_type(const layout& at) {
    if (at.has_outer_ip()) return at.outer_ipv6 ? ether::ipv6 : ether::ipv4;
    return at.tunnel != none ? l2_ethertype_of_l3(at.tunnel) : inner_type(at);
}

uint32_t draw_tag(const draft& work, const tagging& tags) {
    return tags.insertion == none ? 0 : work.value_of(tags.tag);
}

void leave_inner_crc(draft& work) {
    const room trailer = work.frame.last(work.at.trailer);
    std::shift_left(trailer.begin(), trailer.end(), work.at.adapters_crc);
    work.frame = work.frame.first(work.frame.size() - work.at.adapters_crc);
}

}

uint16_t traffic::inner_type(const layout& at) { return l2_ethertype_of_l3(at.l4 == bth ? roce : at.l3); }

void traffic::build_ethernet(draft& work, size_t offset, const tagging& tags, uint16_t type) {
    add_addresses(work, offset, work.spec.macDA, work.spec.macSA);
    writer(work.frame, add_software_tags(work, offset + header::macs, tags, draw_tag(work, tags))).u16(type);
}

// The adapter inserts its tag directly after the MAC addresses. So a vntag comes after the adapter's tag, and before
// the tags that the tool writes.
void l2_build_l2_header(draft& work) {
    const l2_spec_t& spec = work.spec;
    const layout& at = work.at;
    const bool in_tunnel = at.tunnel != none || at.adapters_tunnel;
    add_addresses(work, at.macs, in_tunnel && spec.tunnelmacDA.mode == specified ? spec.tunnelmacDA : spec.macDA,
                  in_tunnel && spec.tunnelmacSA.mode == specified ? spec.tunnelmacSA : spec.macSA);

    const uint32_t tag = draw_tag(work, at.tags);
    add_stacking_header(work);
    size_t offset = at.macs + header::macs;
    if (at.tags.by_adapter() != 0) offset = add_tag(work, offset, at.tags, at.tags.outermost(tag));
    offset = add_vntag(work, offset);
    add_type(work, add_software_tags(work, offset, at.tags, tag), outer_type(at));
}

void traffic::build_frame(draft& work) {
    fill(work.frame.first(work.at.payload + work.at.message), 0);
    build_content(work);
    build_tunnel(work);
    l2_build_l2_header(work);
}

void traffic::leave_sums_to_adapter(draft& work) {
    const l2_spec_t& spec = work.spec;
    const layout& at = work.at;

    if (spec.ipChksumGen == hardware && at.l3 == ip) writer(work.frame, at.network + in_ipv4::checksum).u16(0);
    if (spec.tunnelIpChksumGen == hardware && at.has_outer_ip() && !at.outer_ipv6)
        writer(work.frame, at.outer_ip + in_ipv4::checksum).u16(0);
    if (spec.tcpChksumGen == hardware) {
        if (at.l4 == tcp)
            writer(work.frame, at.transport + in_tcp::checksum)
                .u16(pseudo_header_sum(work.from(at.network), protocol::tcp));
        if (at.l4 == udp) writer(work.frame, at.transport + in_udp::checksum).u16(0);
        if (at.has_outer_udp() && spec.RoCEv2Mode == 0)
            // The checksum must not be 0, because 0 means that the packet has no checksum.
            writer(work.frame, at.outer_udp + in_udp::checksum).u16(1);
    }
    leave_inner_crc(work);
}

void l2_main_generate_pktlog_packet(draft& work, const packet_log& log) {
    const size_t behind_addresses = work.at.macs + header::macs + work.at.tags.by_adapter();
    writer(work.frame, behind_addresses).bytes(within(log.start, header::macs));
    add_addresses(work, work.at.macs, work.spec.macDA, work.spec.macSA);
}
