#include "adapter/packets/pauses.h"
#include <algorithm>

namespace adapter {

namespace {

// clang-format off
const Fault deaf     {"deaf",      "the MACs ignore pause frames"};
const Fault classless{"classless", "a pause frame for one priority class stops all classes"};
// clang-format on

constexpr uint16_t pause_control = 0x60D, class_pause_control = 0x60E; // registers of the MAC
constexpr uint64_t obeys_pause = 0x40000, obeys_class_pause = uint64_t{0x10} << 32,
                   sends_class_pause = uint64_t{0x20} << 32;
constexpr uint8_t flow_control_address[] = {0x01, 0x80, 0xC2, 0x00, 0x00, 0x01};
constexpr uint32_t classes = 8;
constexpr uint32_t classes_stopped = 35; // first of the MAC's counters of stopped classes

}

// Returns a bit for each priority class that the transmit queue serves, and the bit for the whole link. The registers
// of the transmit processors list the queues of each class.
uint32_t Pauses::classes_of(uint8_t port, std::optional<uint8_t> queue) const {
    constexpr uint32_t first_processor = 0x1C0080, processor_size = 0x10000, queues = 10;
    uint32_t found = 1u << whole_link;
    if (!queue) return found | 1;

    const uint32_t map = first_processor + processor_size * (*queue / queues) + 4 * classes * port;
    for (uint32_t n = 0; n < classes; ++n) found |= (chip.registers.read(map + 4 * n) >> *queue % queues & 1) << n;
    return found;
}

bool Pauses::obey(uint8_t port, const WireFrame& arrived) {
    const auto word = [&](size_t n) { return formats::be16(arrived.bytes, header::macs + 2 * n); };
    if (word(0) != formats::ether::control || !arrived.good_crc) return false;
    if (!std::ranges::equal(formats::within(arrived.bytes, 0, header::mac), flow_control_address)) return false;

    const bool by_class = word(1) == formats::mac_control::priority_pause;
    if (!by_class && word(1) != formats::mac_control::pause) return false;
    if (!(by_class ? macs.of_port(port, class_pause_control) & obeys_class_pause
                   : macs.of_port(port, pause_control) & obeys_pause))
        return false;
    if (chip.faults.find(deaf)) return true;

    if (!by_class) pause(port, whole_link, word(2));
    for (uint32_t n = 0; by_class && n < classes; ++n) {
        if (word(2) >> n & 1) pause(port, chip.faults.find(classless) ? whole_link : n, word(3 + n));
    }
    return true;
}

std::optional<WireFrame> Pauses::request(uint8_t port, uint32_t priority, bool stop) const {
    constexpr uint16_t source = 0x605, opcode = 0x610;
    constexpr size_t vector = header::macs + 4, times = vector + 2, shortest = 60;
    constexpr uint16_t longest = 0xFFFF;
    if (!(macs.of_port(port, class_pause_control) & sends_class_pause)) return {};

    Frame frame(shortest);
    std::ranges::copy(flow_control_address, frame.begin());
    for (size_t i = 0; i < header::mac; ++i)
        frame[header::mac + i] = static_cast<uint8_t>(macs.of_port(port, source) >> 8 * (header::mac - 1 - i));
    set_word(frame, header::macs, formats::ether::control);
    set_word(frame, header::macs + 2, macs.of_port(port, opcode) & 0xFFFF);
    set_word(frame, vector, size_t{1} << priority);
    set_word(frame, times + 2 * priority, stop ? longest : 0);
    return WireFrame{std::move(frame)};
}

// Forbids the port to send frames of one priority class, or any frames, for QUANTA units of time. A unit is the time
// that 512 bits take on the wire. A later pause replaces an earlier one. The MAC needs 60 units to react, so frames can
// still leave during that time.
void Pauses::pause(uint8_t port, uint32_t place, uint32_t quanta) {
    constexpr uint32_t reaction = 60, usual_mbps = 10'000; // assumed without a link, for a loop at the MAC
    const uint32_t speed = chip.ports[port].line_speed(), mbps = speed != 0 ? speed : usual_mbps;
    const auto ns = [mbps](uint64_t count) { return count * 512'000 / mbps; };

    if (place != whole_link && quanta != 0 && chip.clock.now() >= lines[port].ends[place])
        ++macs.of_port(port, static_cast<uint16_t>(classes_stopped + place));
    const uint64_t end = lines[port].ends[place] = chip.clock.now() + ns(quanta);
    const auto change = [this, port, place, end](bool stop) {
        Line& line = lines[port];
        if (line.ends[place] != end) return;
        line.stopped = (line.stopped & ~(1u << place)) | uint32_t{stop} << place;
        if (!stop) resumed(port);
    };
    if (quanta > reaction) chip.later(ns(reaction), [change] { change(true); });
    chip.later(ns(quanta), [change] { change(false); });
}

}
