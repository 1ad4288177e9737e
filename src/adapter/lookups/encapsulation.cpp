#include "adapter/lookups/encapsulation.h"
#include "formats/frames/network.h"
#include <algorithm>

namespace adapter {

namespace {

using namespace formats;

constexpr uint32_t encapsulation_regions = 0x1654C, source_regions = 0x16540;

// Reads a record from the engine's SRAM. The SRAM stores every eight bytes as one 64-bit number, with the first byte in
// the highest bits.
std::vector<uint8_t> record_at(const Engine& engine, uint32_t address, uint32_t size) {
    std::vector<uint8_t> record;
    for (uint32_t line = address; line < address + size; line += 8) {
        put(record, swapped(engine.read(Engine::sram + line + 4)));
        put(record, swapped(engine.read(Engine::sram + line)));
    }
    return record;
}

// Returns the record with the number POINTER, or nothing if there is none.
std::vector<uint8_t> encapsulation_at(const Engine& engine, uint32_t pointer) {
    constexpr field line{0, 16}, size{20, 3}, size_class{24, 3};
    const auto place = find_record(engine, encapsulation_regions, size, 16, pointer);
    if (!place) return {};

    const uint32_t width = 4u << get(place->region, size_class);
    if (width < 8) return {}; // a record of 4 bytes has no room for a header
    return record_at(engine, 8 * get(place->region, line) + place->number * width, width);
}

}

OuterHeaders outer_headers(const Engine& engine, uint32_t pointer, uint32_t source) {
    constexpr uint16_t valid = 0x8000, has_mac = 0x200, tags = 0x1400;
    constexpr uint32_t over_ipv4 = 4, over_ipv6 = 5, vxlan = 2, nge = 3;
    const std::vector<uint8_t> record = encapsulation_at(engine, pointer);
    const uint16_t head = be16(record, 0);
    const uint32_t network = head >> 6 & 7, tunnel = head & 7;
    if ((head & (valid | has_mac | tags)) != (valid | has_mac) || (network != over_ipv4 && network != over_ipv6) ||
        (tunnel != vxlan && tunnel != nge))
        return {};

    // The record `from` holds the source MAC address of the new headers, followed by their source IP address. The
    // records for IPv4 and IPv6 differ in size.
    const bool ipv6 = network == over_ipv6;
    const uint32_t source_size = ipv6 ? 24 : 16, source_class = ipv6 ? 2 : 1;
    const uint32_t first_source = 8 * (engine.read(source_regions + 4 * source_class) & 0xFFFF);
    const std::vector<uint8_t> from = record_at(engine, first_source + source * source_size, source_size);

    reader in(bytes(record).subspan(2));
    std::vector<uint8_t> out;
    const auto take = [&](size_t count) { append(out, in.take(count)); };
    take(header::mac);
    append(out, bytes(from).first(header::mac));
    put(out, swapped(ipv6 ? ether::ipv6 : ether::ipv4));
    if (ipv6) {
        take(in_ipv6::source);
        append(out, bytes(from).subspan(header::mac, 16));
        take(16);
    } else {
        take(2);
        put(out, uint16_t{0}); // the length
        take(6);
        put(out, uint16_t{0}); // the checksum
        append(out, bytes(from).subspan(header::mac, 4));
        take(4);
    }
    take(4); // the ports
    put(out, uint32_t{0});
    take(header::overlay);
    return {out, ipv6};
}

}
