#include "adapter/lookups/translation.h"
#include "adapter/packets/headers.h"

namespace adapter {

namespace {

using formats::be16, formats::bytes;

constexpr uint32_t port_tables = 0x16534, source_tables = 0x16538, destination_tables = 0x1653C;

// Where the address and the port of one end of a connection are stored: the tables in the engine, and the fields in a
// frame.
struct Places {
    uint32_t address_tables, port_table_shift;
    size_t in_ipv4, in_ipv6, in_transport;
};
constexpr Places source_places{source_tables, 0, formats::in_ipv4::source, formats::in_ipv6::source, 0};
constexpr Places destination_places{destination_tables, 16, formats::in_ipv4::destination,
                                    formats::in_ipv6::destination, 2};

// Returns the address of a table. Each register holds the starts of two tables, in units of eight bytes.
uint32_t table_in(const Engine& engine, uint32_t place, uint32_t shift) {
    return Engine::sram + 8 * (engine.read(place) >> shift & 0xFFFF);
}

std::vector<uint32_t> new_address(const Engine& engine, const Places& places, Layer::Kind version, uint32_t entry) {
    constexpr uint32_t ipv6_shift = 16;
    if (version == Layer::ipv4) return {engine.read(table_in(engine, places.address_tables, 0) + 4 * entry)};

    const auto words = engine.read_row<4>(table_in(engine, places.address_tables, ipv6_shift) + 16 * entry);
    return {words[1], words[0], words[3], words[2]}; // two numbers of 64 bits
}

uint32_t new_port(const Engine& engine, const Places& places, uint32_t entry) {
    const uint32_t two = engine.read(table_in(engine, port_tables, places.port_table_shift) + entry / 2 * 4);
    return two >> 16 * (entry % 2) & 0xFFFF;
}

// Whether the frame belongs to RoCE. Such a frame ends with a CRC that covers its addresses, so it can't be translated.
bool is_roce(bytes frame, const Layer& ip) {
    const bool over_udp = ip.protocol == protocol::udp && ip.has_ports() &&
                          be16(frame, ip.transport + formats::in_udp::destination) == formats::udp_port::roce;
    return ip.roce || ip.protocol == protocol::bth || over_udp;
}

// Returns the place of the TCP, UDP or ICMPv6 checksum, which covers the IP addresses too. Returns 0 if there is no
// such checksum.
size_t transport_sum_place(bytes frame, const Layer& ip) {
    if (ip.kind == Layer::ipv6 && ip.protocol == protocol::icmpv6 && ip.transport + header::icmp <= frame.size())
        return ip.transport + 2;
    if (!ip.has_ports() || (ip.protocol == protocol::udp && be16(frame, checksum_place(ip)) == 0)) return 0;
    return checksum_place(ip);
}

// Replaces the 16-bit word at AT. Returns the difference that this makes in the frame's ones' complement sum, from
// which checksums are computed.
uint32_t replace(Frame& frame, size_t at, uint32_t word) {
    const uint32_t growth = 0xFFFF + word - be16(frame, at);
    set_word(frame, at, word);
    return growth;
}

// Corrects the checksum at AT after the sum of the bytes that it covers has changed by GROWTH. A wrong checksum stays
// wrong. If the new checksum is 0, ZERO is written instead.
uint32_t adjust_sum(Frame& frame, size_t at, uint32_t growth, uint32_t zero) {
    const uint32_t sum = (be16(frame, at) + 0xFFFF - growth % 0xFFFF) % 0xFFFF;
    return replace(frame, at, sum != 0 ? sum : zero);
}

}

Frame translated(const Engine& engine, const Subject& subject, const Translation& wanted) {
    const auto& [source, destination] = wanted;
    if ((source.address | source.port | destination.address | destination.port) == 0) return {};

    // Only the first fragment of a datagram holds the ports, so no fragment is translated.
    const auto [tunnel, ip] = parse(subject.frame, subject.configured_tpid);
    const bool is_fragment = ip.part != Layer::whole || tunnel.part != Layer::whole;
    if (!ip.is_ip() || is_fragment || is_roce(subject.frame, ip)) return {};

    Frame frame(subject.frame.begin(), subject.frame.end());
    uint32_t by_addresses = 0, by_ports = 0;
    const auto change = [&](const Places& places, const Translation::End& entries) {
        size_t at = ip.network + (ip.kind == Layer::ipv4 ? places.in_ipv4 : places.in_ipv6);
        if (entries.address != 0) {
            for (const uint32_t number : new_address(engine, places, ip.kind, entries.address)) {
                by_addresses += replace(frame, at, number >> 16) + replace(frame, at + 2, number & 0xFFFF);
                at += sizeof number;
            }
        }
        if (entries.port != 0 && ip.has_ports())
            by_ports += replace(frame, ip.transport + places.in_transport, new_port(engine, places, entries.port));
    };
    change(source_places, source);
    change(destination_places, destination);

    constexpr uint32_t zero_of_transport = 0xFFFF; // because a UDP checksum of 0 means that there is none
    // The UDP checksum of a tunnel covers the inner checksums too, so `growth` includes their changes.
    uint32_t growth = by_addresses + by_ports;
    if (ip.kind == Layer::ipv4) growth += adjust_sum(frame, ip.network + formats::in_ipv4::checksum, by_addresses, 0);
    if (const size_t place = transport_sum_place(frame, ip))
        growth += adjust_sum(frame, place, by_addresses + by_ports, zero_of_transport);
    if (const size_t place = transport_sum_place(frame, tunnel)) adjust_sum(frame, place, growth, zero_of_transport);
    return frame;
}

}
