// Builds what a frame carries: its payload, and the transport and network headers before the payload.
#include "formats/crc.h"
#include "traffic/frames/draft.h"
#include <numeric>

using namespace traffic;
using namespace formats;

namespace {

using enum word;

constexpr uint32_t tcp_push = 0x08;

// Fills the payload with copies of the pattern. Each step doubles the part that is filled.
void repeat(room payload, bytes pattern) {
    writer(payload).bytes(pattern);
    for (size_t done = pattern.size(); done < payload.size(); done *= 2)
        writer(payload, done).bytes(payload.first(done));
}

void draw(room payload, host::random_numbers& chance) {
    host::random_numbers own = chance; // a local copy is faster, because the compiler can keep it in a register
    for (uint8_t& byte : payload) byte = static_cast<uint8_t>(own.below(255) + 1);
    chance = own;
}

void fill_pattern(draft& work, room payload) {
    static constexpr uint8_t alternating[] = {0xAA, 0x55, 0xAA};
    static constexpr auto counting = [] {
        std::array<uint8_t, 256> all;
        std::iota(all.begin(), all.end(), 0);
        return all;
    }();

    switch (work.spec.payloadPttn.mode) {
    case increment: return repeat(payload, counting);
    case aa55: return repeat(payload, bytes(alternating).first(2));
    case x55aa: return repeat(payload, bytes(alternating).last(2));
    case zeros: return fill(payload, 0);
    case ones: return fill(payload, 0xFF);
    case specified: return fill(payload, work.spec.payloadPttn.value);
    default: return work.model.empty() ? draw(payload, work.chance) : work.adopt(work.at.payload, payload.size());
    }
}

room payload_of(const draft& work) {
    return work.frame.first(work.frame.size() - work.at.trailer).subspan(work.at.payload);
}

uint32_t tcp_flags(l2_spec_t& spec) {
    const bool push =
        spec.tcpPush.mode == specified && spec.tcpPush.value != 0 && ++spec.since_push >= spec.tcpPush.value;
    if (push) spec.since_push = 0;

    const bool highest_first[] = {spec.tcpCwr == 1,  spec.tcpEce == 1,  spec.tcpFUrg == 1, spec.tcpFAck != 1, push,
                                  spec.tcpFRst == 1, spec.tcpFSyn == 1, spec.tcpFin == 1};
    uint32_t flags = 0;
    for (const bool flag : highest_first) flags = flags << 1 | uint32_t{flag};
    return flags;
}

void build_tcp(draft& work) {
    l2_spec_t& spec = work.spec;
    const size_t start = work.at.transport;
    l2_tcp_params_t params = {work.value_of(spec.tcpSP), work.value_of(spec.tcpDP)};
    if (spec.tcpSeq.mode == specified) {
        params.sequence = spec.tcpSeq.value;
        spec.tcpSeq.value += static_cast<uint32_t>(work.from(work.at.bth).size());
    }
    if (spec.tcpAck.mode == specified) params.acknowledgement = spec.tcpAck.value;
    params.flags = tcp_flags(spec);
    if (spec.tcpPush.mode == specified && !work.model.empty())
        params.flags = (params.flags & ~tcp_push) | (byte_at(work.model, start + in_tcp::flags) & tcp_push);
    params.option_length = work.at.tcp_options;

    l2_build_tcp_header(work.from(start), params);
    if (spec.tcpSP.mode == word::random) work.adopt(start + in_tcp::source, 2);
    if (spec.tcpDP.mode == word::random) work.adopt(start + in_tcp::destination, 2);
    if (spec.tcpSeq.mode == specified) work.adopt(start + in_tcp::sequence, 4);
    if (params.option_length != 0)
        l2_main_generate_tcp_options(work, spec.tcpRandOption == on ? params.option_length : spec.tcpOptionSize);
}

uint8_t transport_protocol(const layout& at) {
    return at.l3 == ip && at.l4 == icmp ? protocol::icmp : next_header_of(at.l4);
}

// Builds the transport header and everything after it. The IP header must exist already, because the checksums include
// its addresses.
void build_transport(draft& work) {
    constexpr uint8_t echo_request = 8, echo_request_v6 = 128;
    const l2_spec_t& spec = work.spec;
    const layout& at = work.at;

    if (at.message != 0) {
        l2_build_ptpv1_message(work.from(at.payload), spec.ptpType);
    } else {
        l2_main_fill_payload(work, payload_of(work));
    }
    if (at.l4 == tcp) build_tcp(work);
    if (at.l4 == udp) l2_build_udp_header(work.from(at.transport), spec.tcpSP.value, spec.tcpDP.value);
    if (at.l4 == icmp) writer(work.frame, at.transport).u8(at.l3 == ip ? echo_request : echo_request_v6);
    if (at.has_bth()) {
        l2_build_bth(work.from(at.bth));
        const size_t end = work.frame.size() - at.trailer;
        put(work.frame, end,
            invariant_crc(work.frame.first(end).subspan(at.network), at.bth - at.network, at.l4 == udp));
    }
    if (at.bth > at.transport) sum_transport(work, at.network, at.transport, transport_protocol(at));
}

void l2_main_generate_ip_packet(draft& work) {
    const l2_spec_t& spec = work.spec;
    const l2_ipv4_params_t params = {.option_length = work.at.ip_options,
                                     .protocol = transport_protocol(work.at),
                                     .source = spec.ipSA.value,
                                     .destination = spec.ipDA.value,
                                     .ttl = spec.ipTTL,
                                     .id = take_id(work),
                                     .fragment = spec.ipFlagsFragOffset,
                                     .tos = spec.tos};
    build_ipv4(work, work.at.network, params,
               spec.ipChksumGen == specified ? std::optional(spec.ipChksumVal) : std::nullopt);
    build_transport(work);
}

void l2_main_generate_ipv6_packet(draft& work) {
    const l2_spec_t& spec = work.spec;
    uint8_t next = transport_protocol(work.at);
    size_t offset = work.at.transport;
    const auto extensions = extensions_of(spec, work.at.l3);
    for (auto kind = extensions.rbegin(); kind != extensions.rend(); ++kind) {
        if (*kind == none) continue;

        offset -= extension_length(*kind);
        l2_build_ipv6_ext_header(work.from(offset), *kind, next);
        next = next_header_of(*kind);
    }
    l2_build_ipv6_header(work.from(work.at.network), spec, spec.ipv6Priority, next);
    build_transport(work);
}

void l2_main_generate_arp_packet(draft& work) {
    const l2_spec_t& spec = work.spec;
    const size_t body = work.at.payload;
    if (work.at.l3 == arp) {
        l2_build_arp_request(work.from(body), spec.macSA.bytes, spec.ipSA.value, spec.ipDA.value);
        if (spec.ipSA.mode == word::random) work.adopt(body + in_arp::sender_ip, 4);
        if (spec.ipDA.mode == word::random) work.adopt(body + in_arp::target_ip, 4);
    } else {
        l2_build_rarp_request(work.from(body), spec.macSA.bytes);
        if (spec.macSA.mode == word::random) work.adopt(body + in_arp::target_mac, header::mac);
    }
    if (spec.macSA.mode == word::random) work.adopt(body + in_arp::sender_mac, header::mac);
}

void l2_main_generate_fcoe_packet(draft& work) {
    constexpr uint32_t end_of_frame = 0x42;

    l2_main_fill_payload(work, payload_of(work));
    l2_build_fcoe_header(work.from(work.at.network), work.at.l3 == fcoe_vft);
    const size_t end = work.frame.size() - work.at.trailer;
    put(work.frame, end, crc32(work.frame.first(end).subspan(work.at.network + header::fcoe_start)));
    put(work.frame, end + header::crc, end_of_frame);
}

}

void l2_main_fill_payload(draft& work, room payload) {
    l2_spec_t::number& serial = work.spec.SN;
    fill_pattern(work, payload);
    if (serial.mode != none && payload.size() >= sizeof serial.value) {
        const size_t place = work.at.payload + payload.size() - sizeof serial.value;
        writer(work.frame, place).u32(serial.value);
        if (serial.mode == automatic) work.adopt(place, sizeof serial.value);
    }
    if (serial.mode == automatic) ++serial.value;
}

uint32_t traffic::take_id(draft& work) {
    if (!work.id) work.id = work.spec.ipFragGen == specified ? work.spec.ipFragId : work.next_id++;
    return *work.id;
}

void traffic::build_ipv4(draft& work, size_t offset, l2_ipv4_params_t params, std::optional<uint32_t> checksum) {
    const l2_spec_t& spec = work.spec;
    l2_build_ipv4_header(work.from(offset), params);
    if (spec.ipFragGen != specified && work.id == params.id) work.adopt(offset + in_ipv4::id, 2);
    if (spec.ipSA.mode == word::random) work.adopt(offset + in_ipv4::source, 4);
    if (spec.ipDA.mode == word::random) work.adopt(offset + in_ipv4::destination, 4);

    const bytes own = work.frame.subspan(offset, header::ipv4 + params.option_length);
    writer(work.frame, offset + in_ipv4::checksum).u16(checksum.value_or(l2_inet_checksum(own, in_ipv4::checksum)));
}

void traffic::sum_transport(draft& work, size_t ip_header, size_t offset, uint8_t number) {
    const bool given = work.spec.tcpChksumGen == specified && (number == protocol::tcp || number == protocol::udp);
    const uint32_t checksum =
        given ? work.spec.tcpChksumVal : transport_checksum(work.from(ip_header), number, work.from(offset));
    writer(work.frame, offset + checksum_field(number)).u16(checksum);
}

void traffic::build_content(draft& work) {
    const l2_spec_t& spec = work.spec;
    const room body = work.from(work.at.payload);
    switch (work.at.l3) {
    case ip: return l2_main_generate_ip_packet(work);
    case ipv6:
    case roce: return l2_main_generate_ipv6_packet(work);
    case arp:
    case rarp: return l2_main_generate_arp_packet(work);
    case fcoe:
    case fcoe_vft: return l2_main_generate_fcoe_packet(work);
    case flow: return l2_build_pause_frame(body, spec.pauseTime);
    case pfc: return l2_build_pfc_frame(body, spec.pfc_classes, spec.pfc_times);
    case ptp: return l2_build_ptpv2_message(body, spec.ptpType);
    default: return l2_main_fill_payload(work, body);
    }
}
