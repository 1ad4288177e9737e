#include "adapter/packets/offloads.h"
#include "adapter/packets/path.h"
#include <utility>

namespace adapter {

namespace {

constexpr uint32_t placement_mode = 0x14C1000, payload_offset = 0x14C2000; // a register for each VNIC
constexpr uint32_t splits_headers = 0x1E;
constexpr uint32_t most_aggregation_buffers = 31;
constexpr size_t beside_mru = header::ethernet + header::tag;

size_t room_in(const ring_bd& buffer, size_t offset) { return buffer.len - std::min<size_t>(buffer.len, offset); }

size_t padding_of(const ring_bd& buffer) { return buffer.flags_type & ring_bd::sop_pad ? ring_bd::pad_bytes : 0; }

// Under the fault the oldest buffer waits for the next frame.
bool skips_a_buffer(const Chip& chip, const Ring& ring) {
    const Ring::Progress& progress = ring.progress;
    return chip.faults.find(fault::disorder) && !progress.second_used &&
           ring.after(progress.consumer) != progress.producer;
}

void use_buffer(const Chip& chip, Ring& ring) {
    Ring::Progress& progress = ring.progress;
    if (skips_a_buffer(chip, ring)) {
        progress.second_used = true;
    } else {
        progress.consumer = (progress.consumer + 1 + std::exchange(progress.second_used, false)) % ring.length;
    }
}

// Moves up to MOST bytes of REST into a buffer, and answers how many.
uint16_t fill(const Chip& chip, const ring_bd& buffer, size_t offset, formats::bytes& rest, size_t most = SIZE_MAX) {
    const size_t size = std::min({room_in(buffer, offset), rest.size(), most});
    if (const auto place = chip.memory.at(buffer.address + offset, size); !place.empty())
        std::copy_n(rest.data(), size, place.data());
    rest = rest.subspan(size);
    return static_cast<uint16_t>(size);
}

}

// It stays posted until it is used.
std::optional<ring_bd> PacketPath::next_buffer(const Ring& ring) const {
    if (ring.progress.consumer == ring.progress.producer) return {};
    return read<ring_bd>(ring, ring.progress.consumer + skips_a_buffer(chip, ring));
}

// How many aggregation buffers BYTES need; 0: more than there are.
uint32_t PacketPath::buffers_for(const Ring& ring, size_t bytes, size_t offset) const {
    uint32_t count = 0;
    for (uint32_t index = ring.progress.consumer; bytes > 0; index = ring.after(index)) {
        if (index == ring.progress.producer || ++count > most_aggregation_buffers) return 0;
        bytes -= std::min(bytes, room_in(read<ring_bd>(ring, index), std::exchange(offset, 0)));
    }
    return count;
}

// False: there aren't buffers for all of it.
bool PacketPath::place(const Destination& to, const Frame& arrived, const Headers& headers,
                       const completion_tail& verdict) {
    const std::optional<ring_bd> buffer = next_buffer(*to.receive);
    if (!buffer) return false;

    const size_t room = room_in(*buffer, padding_of(*buffer)), payload = headers.inner.payload;
    const bool split = chip.registers.stored(placement_mode + 4u * to.vnic) & splits_headers && headers.inner.is_ip() &&
                       payload < arrived.size() && payload <= room;
    const size_t first = split ? payload : std::min(room, arrived.size());
    size_t offset = split ? chip.registers.stored(payload_offset + 4u * to.vnic) : 0;
    const uint32_t more = to.aggregation ? buffers_for(*to.aggregation, arrived.size() - first, offset) : 0;
    if (first == 0 || (first < arrived.size() && more == 0)) return false;

    formats::bytes rest = arrived;
    const int placed = split ? completion::hds : more != 0 ? completion::jumbo : completion::whole;
    const int flags = RX_L2 | placed << completion::placement_shift | kind_of(headers) << completion::itype_shift |
                      (verdict.errors_v2 != 0 ? completion::error_summary : 0);
    use_buffer(chip, *to.receive);
    complete(*to.completion,
             {.flags_type = static_cast<uint16_t>(flags),
              .len = fill(chip, *buffer, padding_of(*buffer), rest, first),
              .opaque = buffer->opaque,
              .info_v = static_cast<uint8_t>(more << 1),
              .hash = to.hash},
             &verdict);

    while (!rest.empty()) {
        uint32_t& index = to.aggregation->progress.consumer;
        const auto next = read<ring_bd>(*to.aggregation, std::exchange(index, to.aggregation->after(index)));
        complete(*to.completion, {RX_AGG, fill(chip, next, std::exchange(offset, 0), rest), next.opaque});
    }
    return true;
}

void PacketPath::receive(uint8_t port, Frame& arrived, bool good_crc) {
    const uint32_t tag = strip_tag(arrived, configured_tpid());
    const Headers headers = parse(arrived, configured_tpid());
    const std::optional<Destination> to = routes.destination(port, arrived, headers, tag);
    if (!to) return;

    completion_tail verdict = verify(arrived, headers);
    if (!good_crc) verdict.errors_v2 |= verdict.crc_error;
    if (tag != 0) verdict.flags2 |= verdict.tag_format << verdict.format_shift;
    verdict.metadata = tag;

    Statistics::Direction& counters = statistics.of(to->receive->function).received;
    if (arrived.size() > to->mru + beside_mru || !place(*to, arrived, headers, verdict)) {
        ++counters.discarded;
        statistics.count(Statistics::rx_discards, port);
    } else if (verdict.errors_v2 != 0) {
        ++counters.errors;
        statistics.count(Statistics::rx_errors, port);
    } else {
        counters.count(arrived);
    }
}

}
