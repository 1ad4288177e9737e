#include "formats/frames/network.h"
#include "formats/crc.h"
#include <cstring>

namespace formats {

namespace {

uint16_t folded(uint64_t sum) {
    while (sum >> 16 != 0) sum = (sum & 0xFFFF) + (sum >> 16);
    return static_cast<uint16_t>(sum);
}

// The sum doesn't care for the order of bytes or the width of words: eight bytes at a time, as they lie.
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

}

uint16_t pseudo_header_sum(bytes ip_header, uint8_t protocol) {
    const bytes addresses = is_ipv4(ip_header) ? within(ip_header, 12, 8) : within(ip_header, 8, 32);
    return folded(uint64_t{sum_of(addresses)} + protocol);
}

uint16_t l2_inet_checksum(bytes data, size_t field, uint32_t pseudo_header) {
    const uint64_t sum = uint64_t{pseudo_header} + sum_of(within(data, 0, field)) + sum_of(within(data, field + 2));
    return static_cast<uint16_t>(~folded(sum));
}

size_t checksum_field(uint8_t protocol) { return protocol == protocol::tcp ? 16 : protocol == protocol::udp ? 6 : 2; }

uint16_t transport_checksum(bytes ip_header, uint8_t protocol, bytes segment) {
    if (protocol == protocol::icmp) return l2_inet_checksum(segment, checksum_field(protocol));

    const uint32_t pseudo_header = pseudo_header_sum(ip_header, protocol) + static_cast<uint32_t>(segment.size());
    const uint16_t checksum = l2_inet_checksum(segment, checksum_field(protocol), pseudo_header);
    return checksum != 0 ? checksum : 0xFFFF; // to UDP, 0 says that there is none
}

uint32_t invariant_crc(bytes packet, size_t bth, bool behind_udp) {
    constexpr size_t link_header = 8; // stands in for one that Ethernet doesn't have

    std::vector<uint8_t> headers(link_header, 0xFF);
    append(headers, within(packet, 0, bth + header::bth));
    const auto mask = [&](size_t at, uint8_t bits = 0xFF) {
        if (link_header + at < headers.size()) headers[link_header + at] |= bits;
    };

    // What routers change on the way counts as all ones.
    if (is_ipv4(packet)) {
        for (const size_t at : {1u, 8u, 10u, 11u}) mask(at);
    } else {
        mask(0, 0x0F);
        for (const size_t at : {1u, 2u, 3u, 7u}) mask(at);
    }
    if (behind_udp) {
        mask(bth - 2);
        mask(bth - 1);
    }
    mask(bth + 4);
    return crc32(within(packet, bth + header::bth), crc32(headers));
}

}
