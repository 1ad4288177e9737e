#include "adapter/packets/offloads.h"
#include "formats/crc.h"
#include <cstring>

namespace adapter {

using namespace formats;

namespace {

using extension = tx_bd_extension;

constexpr size_t end_of_frame_size = 4; // of an FCoE frame

// Computes the checksum that IP, TCP and UDP use: the ones' complement sum of all 16-bit words. The words are added in
// the byte order of the host, and only the result is swapped.
class Sum {
public:
    Sum& add(bytes data) {
        const size_t whole = data.size() / 16 * 16;
        uint64_t lanes[4] = {}; // four sums side by side, so that the compiler can use vectors
        for (size_t at = 0; at < whole; at += 16) {
            uint32_t words[4];
            std::memcpy(words, &data[at], sizeof words);
            for (size_t i = 0; i < 4; ++i) lanes[i] += words[i];
        }
        for (const uint64_t lane : lanes) total += lane;
        for (size_t at = whole; at < data.size(); ++at) total += at % 2 ? data[at] * 0x100u : data[at];
        return *this;
    }
    Sum& add_number(size_t number) {
        total += swapped(static_cast<uint16_t>(number));
        return *this;
    }
    bool is_good() const { return total % 0xFFFF == 0; }
    // Returns the checksum to write into a header. It is never 0.
    uint16_t complement() const { return swapped(static_cast<uint16_t>(-(total % 0xFFFF) - 1)); }

private:
    uint64_t total = 0;
};

Sum header_sum(bytes frame, const Layer& ip) { return Sum().add(frame.subspan(ip.network, ip.transport - ip.network)); }

Sum transport_sum(bytes frame, const Layer& ip) {
    const bytes segment = frame.subspan(ip.transport, ip.end - ip.transport);
    return Sum().add(ip.addresses(frame)).add_number(ip.protocol).add_number(segment.size()).add(segment);
}

// Whether the frame holds the whole TCP or UDP segment.
bool has_whole_segment(bytes frame, const Layer& ip) { return ip.has_ports() && ip.end <= frame.size(); }

void make_header_sum(Frame& frame, const Layer& ip) {
    if (ip.kind != Layer::ipv4) return;

    set_word(frame, ip.network + in_ipv4::checksum, 0);
    set_word(frame, ip.network + in_ipv4::checksum, header_sum(frame, ip).complement() % 0xFFFF);
}

void make_transport_sum(Frame& frame, const Layer& ip) {
    if (!has_whole_segment(frame, ip)) return;

    set_word(frame, checksum_place(ip), 0);
    set_word(frame, checksum_place(ip), transport_sum(frame, ip).complement());
}

// Returns the place of the mark that ends an FCoE frame, or 0 if there is none. The CRC belongs directly before the
// mark. Only padding can follow it.
size_t before_end_of_frame(bytes frame, const Layer& fcoe) {
    size_t mark = frame.size() - end_of_frame_size;
    while (mark > fcoe.network && frame[mark] == 0) --mark;
    return mark >= fcoe.network + header::fcoe_start + header::crc ? mark : 0;
}

uint32_t fc_crc(bytes frame, const Layer& fcoe, size_t end) {
    return crc32(frame.first(end).subspan(fcoe.network + header::fcoe_start));
}

bool is_icmp(const Layer& ip) { return ip.protocol == protocol::icmp || ip.protocol == protocol::icmpv6; }

size_t bth_of(const Layer& ip) { return ip.payload + (is_icmp(ip) ? header::icmp : 0); }

// Returns the CRC of a RoCE packet. For this CRC, the fields that routers may change count as if all their bits were 1.
// Eight bytes of ones are counted before the packet, in place of a link header.
uint32_t roce_crc(bytes frame, const Layer& ip) {
    constexpr size_t link_header = 8;
    Frame packet(link_header, 0xFF);
    append(packet, frame.first(ip.end - header::crc).subspan(ip.network));
    const auto at = [&](size_t place) -> uint8_t& { return packet[link_header + place - ip.network]; };

    if (ip.kind == Layer::ipv4) {
        for (const size_t place : {in_ipv4::tos, in_ipv4::ttl, in_ipv4::checksum, in_ipv4::checksum + 1})
            at(ip.network + place) = 0xFF;
    } else {
        at(ip.network) |= 0x0F; // the traffic class and the flow label
        at(ip.network + 1) = at(ip.network + 2) = at(ip.network + 3) = at(ip.network + in_ipv6::hop_limit) = 0xFF;
    }
    if (ip.has_ports()) at(checksum_place(ip)) = at(checksum_place(ip) + 1) = ip.protocol == protocol::udp ? 0xFF : 0;
    if (is_icmp(ip)) at(ip.transport + 2) = at(ip.transport + 3) = 0; // as 0: this checksum covers the CRC itself
    at(bth_of(ip) + 4) = 0xFF;
    return crc32(packet);
}

bool has_bth(size_t frame_size, const Layer& ip) {
    return ip.is_ip() && bth_of(ip) + header::bth + header::crc <= ip.end && ip.end <= frame_size;
}

void insert(Frame& frame, size_t at, uint32_t value) {
    const bytes added = bytes_of(value);
    frame.insert(frame.begin() + static_cast<ptrdiff_t>(at), added.begin(), added.end());
}

void add_inner_crc(Frame& frame, const Layer& layer, uint16_t lflags) {
    if (lflags & extension::roce_crc && has_bth(frame.size() + header::crc, layer))
        insert(frame, layer.end - header::crc, roce_crc(frame, layer));
    if (!(lflags & extension::fcoe_crc) || layer.kind != Layer::fcoe) return;

    if (const size_t end = before_end_of_frame(frame, layer)) insert(frame, end, fc_crc(frame, layer, end));
}

bool has_wrong_inner_crc(bytes frame, const Layer& layer) {
    if (layer.roce && layer.part == Layer::whole)
        return !has_bth(frame.size(), layer) || get<uint32_t>(frame, layer.end - header::crc) != roce_crc(frame, layer);
    if (layer.kind != Layer::fcoe) return false;

    const size_t end = before_end_of_frame(frame, layer);
    return end == 0 || get<uint32_t>(frame, end - header::crc) != fc_crc(frame, layer, end - header::crc);
}

void fit_lengths(Frame& segment, const Layer& ip, size_t number) {
    constexpr size_t udp_length = 4;
    if (!ip.is_ip()) return;

    const size_t size = segment.size();
    if (ip.length_field != 0 && size - ip.length_field - 2 <= ether::longest)
        set_word(segment, ip.length_field, size - ip.length_field - 2);
    if (ip.protocol == protocol::udp) set_word(segment, ip.transport + udp_length, size - ip.transport);
    if (ip.kind == Layer::ipv6)
        return set_word(segment, ip.network + in_ipv6::length, size - ip.network - header::ipv6);

    set_word(segment, ip.network + in_ipv4::length, size - ip.network);
    set_word(segment, ip.network + in_ipv4::id, be16(segment, ip.network + in_ipv4::id) + number);
}

void check(completion_tail& verdict, uint16_t sum, bool good) {
    verdict.flags2 |= sum;
    if (!good) verdict.errors_v2 |= static_cast<uint16_t>(sum << completion_tail::sum_error_shift);
}

void check_layer(completion_tail& verdict, bytes frame, const Layer& ip, uint16_t ip_sum, uint16_t l4_sum) {
    if (ip.kind == Layer::ipv4) check(verdict, ip_sum, header_sum(frame, ip).is_good());
    if (!has_whole_segment(frame, ip) || ip.part != Layer::whole) return; // the checksum covers all fragments

    const bool has_none = ip.protocol == protocol::udp && be16(frame, checksum_place(ip)) == 0;
    check(verdict, l4_sum, has_none || transport_sum(frame, ip).is_good());
}

uint32_t toeplitz(bytes key, bytes input) {
    uint32_t hash = 0;
    uint64_t window = be32(key, 0);
    for (size_t i = 0; i < input.size(); ++i) {
        window = window << 8 | byte_at(key, i + 4);
        for (int bit = 7; bit >= 0; --bit) hash ^= input[i] >> bit & 1 ? static_cast<uint32_t>(window >> (bit + 1)) : 0;
    }
    return hash;
}

}

void finish_frame(Frame& frame, uint16_t lflags, uint16_t configured_tpid) {
    constexpr uint16_t any = extension::l4_checksum | extension::ip_checksum | extension::tunnel_ip_checksum |
                             extension::roce_crc | extension::fcoe_crc;
    if (!(lflags & any)) return;

    // The checksums of the inner headers are computed first, because the outer checksums cover them.
    const auto [tunnel, inner] = parse_for_offloads(frame, configured_tpid);
    add_inner_crc(frame, inner, lflags);
    if (lflags & extension::ip_checksum) make_header_sum(frame, inner);
    if (lflags & extension::l4_checksum) make_transport_sum(frame, inner);
    // A UDP checksum of 0 means that the tunnel uses none.
    if (lflags & extension::l4_checksum && be16(frame, checksum_place(tunnel)) != 0) make_transport_sum(frame, tunnel);
    if (lflags & extension::tunnel_ip_checksum) make_header_sum(frame, tunnel);
}

Frame cut_segment(bytes frame, const Headers& headers, size_t header_size, size_t mss, size_t number) {
    constexpr uint8_t fin_and_push = 0x09, window_reduced = 0x80;
    const bytes data = frame.first(std::min(headers.inner.end, frame.size())).subspan(header_size);
    const size_t start = number * mss;
    if (number != 0 && start >= data.size()) return {};

    Frame segment(frame.begin(), frame.begin() + static_cast<ptrdiff_t>(header_size));
    append(segment, data.subspan(start, std::min(mss, data.size() - start)));
    fit_lengths(segment, headers.tunnel, number);
    fit_lengths(segment, headers.inner, number);

    const size_t sequence = headers.inner.transport + in_tcp::sequence, flags = headers.inner.transport + in_tcp::flags;
    put(segment, sequence, swapped(static_cast<uint32_t>(be32(segment, sequence) + start)));
    if (start + mss < data.size()) segment[flags] &= uint8_t{0xFF ^ fin_and_push};
    if (number != 0) segment[flags] &= uint8_t{0xFF ^ window_reduced};
    return segment;
}

Frame common_headers(bytes segment, const Headers& headers) {
    constexpr uint8_t push = 0x08;
    Frame common(segment.begin(), segment.begin() + static_cast<ptrdiff_t>(headers.inner.payload));
    for (const Layer& ip : {headers.tunnel, headers.inner}) {
        fit_lengths(common, ip, 0);
        if (ip.kind == Layer::ipv4) set_word(common, ip.network + in_ipv4::id, 0);
        if (ip.kind == Layer::ipv4) set_word(common, ip.network + in_ipv4::checksum, 0);
        if (ip.has_ports()) set_word(common, checksum_place(ip), 0);
    }
    put(common, headers.inner.transport + in_tcp::sequence, uint32_t{0});
    common[headers.inner.transport + in_tcp::flags] &= uint8_t{0xFF ^ push};
    return common;
}

Frame join_segments(Frame joined, const Headers& headers, uint16_t configured_tpid) {
    fit_lengths(joined, headers.tunnel, 0);
    fit_lengths(joined, headers.inner, 0);
    finish_frame(joined, extension::l4_checksum | extension::ip_checksum | extension::tunnel_ip_checksum,
                 configured_tpid);
    return joined;
}

void insert_tag(Frame& frame, uint32_t cfa_meta, uint16_t configured_tpid) {
    if (!(cfa_meta & extension::insert_tag)) return;

    const uint32_t choice = cfa_meta >> extension::tpid_shift & 7;
    const uint32_t tpid = choice < std::size(fixed_tpids) ? fixed_tpids[choice] : configured_tpid;
    insert(frame, header::macs, swapped(tpid << 16 | (cfa_meta & 0xFFFF)));
}

void encapsulate(Frame& frame, bytes outer_headers, bool ipv6) {
    frame.insert(frame.begin(), outer_headers.begin(), outer_headers.end());
    const Layer ip = {.kind = ipv6 ? Layer::ipv6 : Layer::ipv4,
                      .network = header::ethernet,
                      .transport = header::ethernet + (ipv6 ? header::ipv6 : header::ipv4),
                      .protocol = protocol::udp};
    fit_lengths(frame, ip, 0);
    make_header_sum(frame, ip);
}

uint32_t strip_tag(Frame& frame, uint16_t configured_tpid) {
    const uint32_t tag = be32(frame, header::macs);
    if (!is_tpid(static_cast<uint16_t>(tag >> 16), configured_tpid)) return 0;

    frame.erase(frame.begin() + header::macs, frame.begin() + header::macs + header::tag);
    return tag;
}

completion::itype kind_of(const Headers& headers) {
    const Layer& inner = headers.inner;
    if (inner.roce) return completion::roce;
    if (inner.has_ports()) return inner.protocol == protocol::tcp ? completion::tcp : completion::udp;
    if (inner.kind == Layer::fcoe) return completion::fcoe;
    return inner.kind == Layer::ptp ? completion::ptp : completion::other;
}

completion_tail verify(bytes frame, const Headers& headers) {
    completion_tail verdict{};
    check_layer(verdict, frame, headers.inner, verdict.ip_sum, verdict.l4_sum);
    check_layer(verdict, frame, headers.tunnel, verdict.tunnel_ip_sum, verdict.tunnel_l4_sum);
    if (has_wrong_inner_crc(frame, headers.inner)) verdict.errors_v2 |= verdict.crc_error;
    return verdict;
}

uint32_t rss_hash(bytes key, uint32_t hash_type, bytes frame, const Layer& ip) {
    constexpr uint32_t by_addresses = 1, by_tcp_ports = 2, by_udp_ports = 4, ipv6_shift = 3;
    const uint32_t wanted = hash_type >> (ip.kind == Layer::ipv6 ? ipv6_shift : 0);
    const bool with_ports = ip.has_ports() && wanted & (ip.protocol == protocol::tcp ? by_tcp_ports : by_udp_ports);
    if (!ip.is_ip() || !(with_ports || wanted & by_addresses)) return 0;

    Frame input;
    append(input, ip.addresses(frame));
    if (with_ports) append(input, frame.subspan(ip.transport, 4));
    return toeplitz(key, input);
}

}
