// The RMU, a MAC through which the APE's firmware and the board's management controller exchange frames. Ingress is the
// direction from the firmware to the MAC, and egress the opposite one. No management controller is connected, so frames
// come back only if the MAC is looped back.
#include "adapter/chip.h"
#include "adapter/packets/path.h"
#include <deque>
#include <utility>

namespace adapter {

namespace {

constexpr uint32_t older_place = 0x3426600, dazorez_place = 0xB0401000, size = 0xB0;
constexpr uint32_t fifo_size = 2047; // bytes that each direction can hold

// Offsets of the registers.
enum : uint32_t {
    egress_status = 0x00,
    source_high = 0x04, // source address of the first waiting frame
    source_low = 0x08,
    egress_data = 0x50,
    egress_control = 0x54,
    egress_good = 0x58,
    ingress_status = 0x70,
    ingress_control = 0x74,
    ingress_data = 0x78,
    ingress_last = 0x7C,
    ingress_count = 0x80,
    mac_control = 0xA0,
    arbitration = 0xA4, // how boards that share one wire take turns
};

class Sideband {
public:
    explicit Sideband(Chip& board) : chip(board), base(board.model.has_dazorez() ? dazorez_place : older_place) {
        bus.claim(
            base, size, [this](uint32_t address) { return read(address - base); },
            [this](uint32_t address, uint32_t value) { write(address - base, value); });
        stored(ingress_control) = all_events; // the firmware masks all events
    }

private:
    using Frame = std::vector<uint8_t>;
    static constexpr uint32_t all_events = 0x1F;
    static constexpr uint32_t flush = 1 << 25; // drops the first waiting frame, and all that arrive while it is set

    uint32_t& stored(uint32_t place) { return bus.stored(base + place); }

    // Returns four bytes of the first waiting frame, beginning with byte AT. The first of them is the highest byte of
    // the result. After the end of the frame, the bytes are zeros.
    uint32_t word(size_t at) const {
        uint32_t value = 0;
        for (size_t i = at; i < at + 4; ++i) value = value << 8 | (i < egress.front().size() ? egress.front()[i] : 0);
        return value;
    }

    uint32_t read(uint32_t place) {
        constexpr uint32_t new_frame = 1, in_progress = 1 << 7, empty = 1 << 2;
        constexpr size_t source = 6;
        switch (place) {
        case egress_status:
            if (egress.empty()) return 0;
            return static_cast<uint32_t>(egress.front().size()) << 16 | (taken ? in_progress : new_frame);
        case source_high: return egress.empty() ? 0 : word(source);
        case source_low: return egress.empty() ? 0 : word(source + 4) & 0xFFFF0000;
        case egress_data: return next_word();
        case ingress_status:
            return static_cast<uint32_t>(fifo_size - ingress.size()) << 16 |
                   (ingress.empty() ? empty & ~stored(ingress_control) : 0); // a masked event doesn't show
        default: return stored(place);
        }
    }

    // Returns the next four bytes of the first waiting frame. The frame stays in the queue until it is dropped.
    uint32_t next_word() {
        if (egress.empty()) return 0;

        const uint32_t value = word(taken);
        taken += 4;
        return value;
    }

    void drop() {
        if (!egress.empty()) egress.pop_front();
        taken = 0;
    }

    void write(uint32_t place, uint32_t value) {
        switch (place) {
        case ingress_data: return append(value, 4);
        case ingress_last: {
            const uint32_t odd_bytes = stored(ingress_control) >> 11 & 3;
            append(value, odd_bytes ? odd_bytes : 4);
            return send();
        }
        case egress_control:
            stored(place) = value;
            if (value & flush) drop();
            return;
        default: stored(place) = value;
        }
    }

    void append(uint32_t value, uint32_t bytes) {
        for (uint32_t i = 0; i < bytes && ingress.size() < fifo_size; ++i)
            ingress.push_back(static_cast<uint8_t>(value >> (24 - 8 * i)));
    }

    void send() {
        constexpr uint32_t looped = 1 << 4, ingress_enabled = 1 << 5, egress_enabled = 1 << 6;
        constexpr uint32_t in_reset = 3, no_turns = 1 << 3 | 1 << 5;
        constexpr uint64_t ns_per_byte = 80; // at 100 Mbit/s
        Frame frame = std::exchange(ingress, {});
        const uint32_t mac = bus.latched(base + mac_control);
        if (!(mac & ingress_enabled) || mac & in_reset) return;
        if (!(stored(arbitration) & no_turns)) return; // no other board lets this one send

        ++stored(ingress_count);
        const uint32_t* const every = chip.faults.find(fault::lose);
        if (every && stored(ingress_count) % std::max(*every, 1u) == 0) return;
        if (!(mac & looped) || !(mac & egress_enabled)) return;
        if (const uint32_t* const place = chip.faults.find(fault::spoil); place && *place < frame.size())
            frame[*place] ^= 0xFF;

        const uint64_t duration = frame.size() * ns_per_byte; // computed before the frame is moved
        chip.later(duration, [this, arriving = std::move(frame)]() mutable {
            size_t filled = arriving.size();
            for (const Frame& waiting : egress) filled += waiting.size();
            if (filled > fifo_size) return;

            ++stored(egress_good);
            if (!(stored(egress_control) & flush)) egress.push_back(std::move(arriving));
        });
    }

    Chip& chip;
    Bus& bus = chip.registers;
    const uint32_t base;
    Frame ingress;
    std::deque<Frame> egress;
    size_t taken = 0; // how many bytes of the first waiting frame have been read
};

}

void add_sideband(Chip& chip) { chip.own<Sideband>(); }

}
