#include "adapter/parts/port_macro.h"
#include "adapter/packets/headers.h"
#include <algorithm>

namespace adapter {

namespace {

// The registers that hold a MAC's counters for one direction: for frames sent, or for frames received.
struct Counters {
    uint16_t first_size, frames, good, by_cast[3], bad_crc, control, pause, pfc, tagged, double_tagged, by_class, bytes;
};
// clang-format off
//                             sizes frames good  by cast       CRC control pause pfc  tags    class bytes
constexpr Counters received = {0,    11,    34,   {12, 13, 14}, 15, 16,     17,   18,  31, 32, 43,   61};
constexpr Counters sent     = {64,   76,    75,   {77, 78, 79}, 83, 84,     80,   81,  94, 95, 98,   111};
// clang-format on

constexpr size_t size_limits[] = {64, 127, 255, 511, 1023, 1518, 1522, 2047, 4095, 9216, 16383};
// The index of 1522 in `size_limits`. The counter for frames of 1519 to 1522 bytes counts only undamaged frames with a
// VLAN tag.
constexpr uint16_t long_tagged = 6;

bool is_tag(uint16_t type) { return type == formats::ether::vlan || type == formats::ether::service_vlan; }

void count(PortMacro& macro, uint8_t port, const Counters& counters, formats::bytes frame, bool good_crc) {
    const auto add = [&](uint16_t counter, uint64_t amount = 1) { macro.of_port(port, counter) += amount; };
    const auto word = [&](size_t n) { return formats::be16(frame, header::macs + 2 * n); };
    const uint16_t type = word(0), opcode = word(1), inner_type = word(2);

    const size_t length = frame.size() + header::crc;
    auto size = static_cast<uint16_t>(std::ranges::lower_bound(size_limits, length) - size_limits);
    if (size == long_tagged && !(good_crc && is_tag(type))) ++size;
    if (length >= size_limits[0] && size < std::size(size_limits)) add(counters.first_size + size);
    add(counters.frames);
    add(counters.bytes, length);
    if (!good_crc) return add(counters.bad_crc);

    add(counters.good);
    if (type == formats::ether::control) {
        add(counters.control);
        if (opcode == formats::mac_control::pause) add(counters.pause);
        if (opcode != formats::mac_control::priority_pause) return;
        add(counters.pfc);
        for (uint16_t n = 0; n < 8; ++n) add(counters.by_class + n, word(2) >> n & 1);
        return;
    }
    add(counters.by_cast[cast_of(frame)]);
    if (is_tag(type)) add(counters.tagged);
    if (is_tag(type) && is_tag(inner_type)) add(counters.double_tagged);
}

}

void PortMacro::count_sent(uint8_t port, std::span<const uint8_t> frame, bool good_crc) {
    count(*this, port, sent, frame, good_crc);
}

void PortMacro::count_received(uint8_t port, std::span<const uint8_t> frame, bool good_crc) {
    count(*this, port, received, frame, good_crc);
}

}
