// Numbers, field offsets and checksums of the network protocols.
#pragma once
#include "formats/bytes.h"

namespace formats {

namespace ether {
inline constexpr uint16_t longest = 1500; // If the type field isn't larger than this, it contains a length.
inline constexpr uint16_t ipv4 = 0x0800, arp = 0x0806, wake_on_lan = 0x0842, qcn = 0x22E9, bridged = 0x6558,
                          rarp = 0x8035, vlan = 0x8100, ipv6 = 0x86DD, control = 0x8808, mpls = 0x8847,
                          mpls_multicast = 0x8848, jumbo_llc = 0x8870, service_vlan = 0x88A8, ptp = 0x88F7,
                          fcoe = 0x8906, roce = 0x8915, vntag = 0x8926;
}

namespace protocol {
inline constexpr uint8_t hop_by_hop = 0, icmp = 1, ipv4 = 4, tcp = 6, udp = 17, bth = 27, ipv6 = 41, routing = 43,
                         fragment = 44, itr = 45, resource = 46, gre = 47, security = 50, authentication = 51,
                         icmpv6 = 58, none = 59, destination = 60;
}

namespace udp_port {
inline constexpr uint16_t vxlan = 4789, roce = 4791, nge = 43130;
}

namespace mac_control {
inline constexpr uint16_t pause = 1, priority_pause = 0x0101;
}

// The sizes of headers without their options.
namespace header {
inline constexpr uint32_t mac = 6, macs = 12, ethernet = 14, tag = 4, vntag = 6, snap = 8, label = 4, crc = 4;
inline constexpr uint32_t arp = 28, ipv4 = 20, ipv6 = 40, tcp = 20, udp = 8, icmp = 8, bth = 12;
inline constexpr uint32_t overlay = 8; // the header of NVGRE, VXLAN or NGE
// The FC CRC covers what follows the Ethernet header of an FCoE frame, without the first fcoe_start bytes and without
// the last fcoe_trailer bytes.
inline constexpr uint32_t fcoe_start = 14, fcoe_trailer = 8;
}

// The offsets of fields in their headers.
// clang-format off
namespace in_arp  { inline constexpr uint32_t sender_mac = 8, sender_ip = 14, target_mac = 18, target_ip = 24; }
namespace in_ipv4 { inline constexpr uint32_t tos = 1, length = 2, id = 4, fragment = 6, ttl = 8, protocol = 9,
                                              checksum = 10, source = 12, destination = 16; }
namespace in_ipv6 { inline constexpr uint32_t length = 4, next_header = 6, hop_limit = 7, source = 8, destination = 24; }
namespace in_tcp  { inline constexpr uint32_t source = 0, destination = 2, sequence = 4, header_words = 12, flags = 13,
                                              checksum = 16; }
namespace in_udp  { inline constexpr uint32_t destination = 2, checksum = 6; }
// clang-format on

// Return a number that the frame contains in network byte order, or 0 if DATA ends before the end of the number.
inline uint8_t byte_at(bytes data, uint64_t offset) { return offset < data.size() ? data[offset] : 0; }
inline uint16_t be16(bytes data, uint64_t offset) { return swapped(get<uint16_t>(data, offset)); }
inline uint32_t be32(bytes data, uint64_t offset) { return swapped(get<uint32_t>(data, offset)); }

// Returns up to SIZE bytes of DATA, beginning at OFFSET. If DATA is shorter, returns what there is.
inline bytes within(bytes data, uint64_t offset, uint64_t size = UINT64_MAX) {
    return offset < data.size() ? data.subspan(offset, std::min<uint64_t>(size, data.size() - offset)) : bytes{};
}

// Return how many bytes of options a header has according to its length field.
uint32_t ipv4_option_length(bytes ip_header);
uint32_t tcp_option_length(bytes tcp_header);

// Returns the ones' complement sum of the protocol number and the two addresses in an IPv4 or IPv6 header. If the
// adapter calculates the checksum of a TCP segment, it expects this sum in the checksum field.
uint16_t pseudo_header_sum(bytes ip_header, uint8_t protocol);

// Returns the checksum that has to be written to the field at offset FIELD. The present value of the field has no
// effect.
uint16_t l2_inet_checksum(bytes data, size_t field, uint32_t pseudo_header = 0);
uint16_t transport_checksum(bytes ip_header, uint8_t protocol, bytes segment); // PROTOCOL is TCP, UDP, ICMP or ICMPv6
// Returns the offset of the checksum in a TCP, UDP or ICMP segment.
size_t checksum_field(uint8_t protocol);

// Returns the invariant CRC of a RoCE packet. PACKET begins with the IP header and ends before the CRC. BTH is the
// offset of the base transport header.
uint32_t invariant_crc(bytes packet, size_t bth, bool behind_udp);

}
