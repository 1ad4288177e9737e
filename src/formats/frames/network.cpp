#include "formats/frames/network.h"
#include "formats/crc.h"
#include <cstring>

namespace formats {

namespace {

uint16_t folded(uint64_t sum) {
    while (sum >> 16 != 0) sum = (sum & 0xFFFF) + (sum >> 16);
    return static_cast<uint16_t>(sum);
}

// Returns the ones' complement sum of DATA. This sum doesn't depend on the byte order or on the size of the words, so
// the loop reads eight bytes at once, without converting them.
uint16_t sum_of(bytes data) {
    uint64_t sum = 0;
    size_t at = 0;
    for (uint64_t word; at + sizeof word <= data.size(); at += sizeof word) {
        std::memcpy(&word, data.data() + at, sizeof word);
        sum += (word & 0xFFFFFFFF) + (word >> 32);
    }
    for (; at < data.size(); ++at) sum += uint64_t{data[at]} << at % 2 * 8;
    return swapped(folded(sum));
}

bool is_ipv4(bytes ip_header) { return byte_at(ip_header, 0) >> 4 == 4; }

uint32_t beyond(uint32_t fixed_part, uint32_t header_words) {
    return std::max(4 * header_words, fixed_part) - fixed_part;
}

}

uint32_t ipv4_option_length(bytes ip_header) { return beyond(header::ipv4, byte_at(ip_header, 0) & 0xFu); }

uint32_t tcp_option_length(bytes tcp_header) {
    return beyond(header::tcp, byte_at(tcp_header, in_tcp::header_words) >> 4);
}

uint16_t pseudo_header_sum(bytes ip_header, uint8_t protocol) {
    const bytes addresses =
        is_ipv4(ip_header) ? within(ip_header, in_ipv4::source, 2 * 4) : within(ip_header, in_ipv6::source, 2 * 16);
    return folded(uint64_t{sum_of(addresses)} + protocol);
}

uint16_t l2_inet_checksum(bytes data, size_t field, uint32_t pseudo_header) {
    const uint64_t sum = uint64_t{pseudo_header} + sum_of(within(data, 0, field)) + sum_of(within(data, field + 2));
    return static_cast<uint16_t>(~folded(sum));
}

size_t checksum_field(uint8_t protocol) {
    constexpr size_t in_icmp = 2;
    return protocol == protocol::tcp ? in_tcp::checksum : protocol == protocol::udp ? in_udp::checksum : in_icmp;
}

uint16_t transport_checksum(bytes ip_header, uint8_t protocol, bytes segment) {
    if (protocol == protocol::icmp) return l2_inet_checksum(segment, checksum_field(protocol));

    const uint32_t pseudo_header = pseudo_header_sum(ip_header, protocol) + static_cast<uint32_t>(segment.size());
    const uint16_t checksum = l2_inet_checksum(segment, checksum_field(protocol), pseudo_header);
    return checksum != 0 ? checksum : 0xFFFF; // in UDP, 0 means that there is no checksum
}

uint32_t invariant_crc(bytes packet, size_t bth, bool behind_udp) {
    // The CRC includes an InfiniBand header that doesn't exist on Ethernet. Eight bytes of ones replace it.
    constexpr size_t link_header = 8;
    constexpr size_t reserved_in_bth = 4;

    std::vector<uint8_t> headers(link_header, 0xFF);
    append(headers, within(packet, 0, bth + header::bth));
    const auto mask = [&](size_t at, uint8_t bits = 0xFF) {
        if (link_header + at < headers.size()) headers[link_header + at] |= bits;
    };

    // Routers change these fields, so the CRC is calculated as if they contained only ones.
    if (is_ipv4(packet)) {
        for (const size_t at : {in_ipv4::tos, in_ipv4::ttl, in_ipv4::checksum, in_ipv4::checksum + 1}) mask(at);
    } else {
        mask(0, 0x0F); // the traffic class and the flow label, in the first four bytes
        for (const size_t at : {1u, 2u, 3u, in_ipv6::hop_limit}) mask(at);
    }
    if (behind_udp) {
        mask(bth - header::udp + in_udp::checksum);
        mask(bth - header::udp + in_udp::checksum + 1);
    }
    mask(bth + reserved_in_bth);
    return crc32(within(packet, bth + header::bth), crc32(headers));
}

}
