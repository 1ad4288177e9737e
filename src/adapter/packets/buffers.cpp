#include "adapter/packets/buffers.h"
#include <utility>

namespace adapter {

namespace {

const Fault disorder{"disorder", "of two receive buffers, the chip fills the second one first"};

constexpr uint32_t most_aggregation_buffers = 31;

// Whether the next frame must use the second posted buffer instead of the first. This happens only if the fault named
// `disorder` is switched on. The frame after it then uses the first buffer.
bool skips_a_buffer(const Chip& chip, const Ring& ring) {
    const Ring::Progress& progress = ring.progress;
    return chip.faults.find(disorder) && !progress.second_used && ring.after(progress.consumer) != progress.producer;
}

}

std::optional<ring_bd> next_buffer(const Chip& chip, const Ring& ring) {
    if (ring.progress.consumer == ring.progress.producer) return {};
    return read_entry<ring_bd>(chip, ring, ring.progress.consumer + skips_a_buffer(chip, ring));
}

void use_buffer(const Chip& chip, Ring& ring) {
    Ring::Progress& progress = ring.progress;
    if (skips_a_buffer(chip, ring)) {
        progress.second_used = true;
    } else {
        progress.consumer = (progress.consumer + 1 + std::exchange(progress.second_used, false)) % ring.length;
    }
}

size_t room_in(const ring_bd& buffer, size_t offset) { return buffer.len - std::min<size_t>(buffer.len, offset); }

uint16_t fill(const Chip& chip, const ring_bd& buffer, size_t offset, formats::bytes& rest, size_t most) {
    const size_t size = std::min({room_in(buffer, offset), rest.size(), most});
    if (const auto place = chip.host_memory(buffer.address + offset, size); !place.empty())
        std::copy_n(rest.data(), size, place.data());
    rest = rest.subspan(size);
    return static_cast<uint16_t>(size);
}

uint32_t buffers_for(const Chip& chip, const Ring& ring, size_t bytes, size_t offset) {
    uint32_t count = 0;
    for (uint32_t index = ring.progress.consumer; bytes > 0; index = ring.after(index)) {
        if (index == ring.progress.producer || ++count > most_aggregation_buffers) return 0;
        bytes -= std::min(bytes, room_in(read_entry<ring_bd>(chip, ring, index), std::exchange(offset, 0)));
    }
    return count;
}

}
