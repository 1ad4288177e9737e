#include "adapter/packets/receive.h"
#include "adapter/packets/buffers.h"
#include "adapter/packets/offloads.h"
#include <functional>
#include <utility>

namespace adapter {

namespace {

constexpr uint32_t placement_mode = 0x14C1000, payload_offset = 0x14C2000; // one register for each VNIC
constexpr uint32_t splits_headers = 0x1E;
constexpr size_t beside_mru = header::ethernet + header::tag;

size_t padding_of(const ring_bd& buffer) { return buffer.flags_type & ring_bd::sop_pad ? ring_bd::pad_bytes : 0; }

}

Receiver::Receiver(Chip& board, Routes& ways, Statistics& counters, ReceiveQueues::Pause pause)
    : chip(board), routes(ways), statistics(counters),
      queues(board, counters, std::bind_front(&Receiver::deliver, this), std::move(pause)),
      flows(board, std::bind_front(&Receiver::hand_over, this)) {}

// Writes a frame into the driver's buffers, and reports it by completions. Returns false if there aren't enough
// buffers. A frame that was joined from several segments takes one more receive buffer, which stays empty.
bool Receiver::place(const Delivery& done, formats::bytes frame, const Headers& headers) {
    const auto& [port, to, verdict, segments] = done;
    const bool joined = segments > 1;
    const std::optional<ring_bd> buffer = next_buffer(chip, *to.receive);
    if (!buffer || (joined && to.receive->after(to.receive->progress.consumer) == to.receive->progress.producer))
        return false;

    const size_t room = room_in(*buffer, padding_of(*buffer)), payload = headers.inner.payload;
    const bool split = chip.registers.stored(placement_mode + 4u * to.vnic) & splits_headers && headers.inner.is_ip() &&
                       payload < frame.size() && payload <= room;
    const size_t first = split ? payload : std::min(room, frame.size());
    size_t offset = split ? chip.registers.stored(payload_offset + 4u * to.vnic) : 0;
    const uint32_t more = to.aggregation ? buffers_for(chip, *to.aggregation, frame.size() - first, offset) : 0;
    if (first == 0 || (first < frame.size() && more == 0)) return false;

    formats::bytes rest = frame;
    const int spread = split ? completion::hds : more != 0 || joined ? completion::jumbo : completion::whole;
    const int placed = joined && to.keeps_segments ? spread + (completion::gro_jumbo - completion::jumbo) : spread;
    const int flags = placed << completion::placement_shift | kind_of(headers) << completion::itype_shift |
                      (verdict.errors_v2 != 0 ? completion::error_summary : 0);
    const auto aggregation_buffers = static_cast<uint8_t>(more << 1);
    use_buffer(chip, *to.receive);
    complete(chip, *to.completion,
             {.flags_type = static_cast<uint16_t>(flags | (joined ? RX_TPA_START : RX_L2)),
              .len = fill(chip, *buffer, padding_of(*buffer), rest, first),
              .opaque = buffer->opaque,
              .info_v = joined ? uint8_t{0} : aggregation_buffers,
              .hash = to.hash},
             &verdict);
    if (joined) {
        const completion_tail no_errors{};
        const uint32_t empty = next_buffer(chip, *to.receive)->opaque;
        use_buffer(chip, *to.receive);
        complete(chip, *to.completion, {.flags_type = RX_TPA_END, .opaque = empty, .info_v = aggregation_buffers},
                 &no_errors);
    }

    while (!rest.empty()) {
        uint32_t& index = to.aggregation->progress.consumer;
        const auto next =
            read_entry<ring_bd>(chip, *to.aggregation, std::exchange(index, to.aggregation->after(index)));
        complete(chip, *to.completion, {RX_AGG, fill(chip, next, std::exchange(offset, 0), rest), next.opaque});
    }
    return true;
}

void Receiver::hand_over(const Delivery& done, formats::bytes frame, const Headers& headers) {
    Statistics::Context& counters = statistics.of(done.to.receive->function);
    if (!place(done, frame, headers)) {
        counters.received.discarded += done.segments;
        for (size_t i = 0; i < done.segments; ++i) statistics.count(Statistics::rx_discards, done.port);
    } else if (done.verdict.errors_v2 != 0) {
        ++counters.received.errors;
        statistics.count(Statistics::rx_errors, done.port);
    } else {
        counters.received.count(frame);
        if (done.segments > 1) counters.count_joined(done.segments, frame.size());
    }
}

void Receiver::take(uint8_t port, WireFrame& arrived) {
    const auto configured_tpid = static_cast<uint16_t>(chip.registers.stored(tpid_register));
    const uint32_t tag = strip_tag(arrived.bytes, configured_tpid);
    if (!routes.is_programmed(port) || queues.pass(port, tag, arrived)) deliver(port, tag, arrived);
}

void Receiver::deliver(uint8_t port, uint32_t tag, WireFrame& arrived) {
    const auto configured_tpid = static_cast<uint16_t>(chip.registers.stored(tpid_register));
    const Frame& frame = arrived.bytes;
    const Headers headers = parse(frame, configured_tpid);
    std::vector<Destination> destinations = routes.destinations(port, {frame, tag, configured_tpid}, headers);
    if (destinations.empty()) return;

    completion_tail verdict = verify(frame, headers);
    if (!arrived.good_crc) verdict.errors_v2 |= verdict.crc_error;
    if (tag != 0) verdict.flags2 |= verdict.tag_format << verdict.format_shift;
    verdict.metadata = tag;

    for (Destination& destination : destinations) {
        const Delivery delivery = {port, std::move(destination), verdict};
        const Destination& to = delivery.to;
        const formats::bytes own = to.translated.empty() ? frame : to.translated;
        if (frame.size() > to.mru + beside_mru) {
            ++statistics.of(to.receive->function).received.discarded;
            statistics.count(Statistics::rx_discards, port);
        } else if (verdict.errors_v2 != 0) {
            hand_over(delivery, own, headers);
        } else {
            flows.take(delivery, own, headers);
        }
    }
}

}
