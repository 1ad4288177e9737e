#include "adapter/packets/transmit.h"
#include "adapter/packets/completions.h"
#include "adapter/packets/offloads.h"
#include "formats/crc.h"
#include <bit>
#include <utility>

namespace adapter {

namespace {

constexpr size_t longest_packet = 0xFFFF + header::crc;

uint8_t first_port(const Departure& way) { return static_cast<uint8_t>(std::countr_zero(way.ports)); }

bool exceeds_hint(const ring_bd& first, size_t size) {
    constexpr uint32_t largest_hint = 3;
    const uint32_t hint = first.flags_type >> ring_bd::hint_shift & 3;
    return hint != largest_hint && size >= 512u << hint;
}

// Returns the error bits for a packet, or 0 if the packet is good. Call this only for a packet that could be read
// without an error.
uint8_t errors_of(const Frame& frame, const ring_bd& first, const tx_bd_extension& asked, const Layer& inner) {
    if (frame.empty()) return completion::zero_length;
    if (frame.size() < header::ethernet) return completion::bad_format;
    if (!(asked.lflags & asked.segment)) return exceeds_hint(first, frame.size()) ? completion::short_hint : 0;

    const size_t headers = 2u * asked.hdr_sz, mss = asked.mss & asked.mss_mask;
    if (inner.protocol != protocol::tcp || !inner.has_ports() || inner.payload != headers || mss == 0)
        return completion::bad_format;
    return exceeds_hint(first, headers + mss) ? completion::short_hint : 0;
}

}

// Collects the ring's next packet. Returns false if the driver hasn't written the packet's last descriptor yet.
bool Transmitter::gather(Ring& ring, Order& order) {
    uint32_t index = ring.progress.consumer;
    const auto next = [&] { return std::exchange(index, ring.after(index)); };
    packet.bytes.clear();
    for (bool first = true; index != ring.progress.producer; first = false) {
        const auto entry = read_entry<ring_bd>(chip, ring, next());
        const uint32_t type = entry.flags_type & entry_type_mask;
        if (first) order.first = entry;
        if (first && type == TX_BD_LONG) {
            if (index == ring.progress.producer) break;
            order.extension = read_entry<tx_bd_extension>(chip, ring, next());
        } else if (type != TX_BD_SHORT) {
            order.errors |= completion::bad_format;
        }

        const formats::bytes piece = chip.host_memory(entry.address, entry.len);
        if (piece.size() != entry.len) order.errors |= completion::dma;
        if (packet.bytes.size() + piece.size() > longest_packet) order.errors |= completion::too_long;
        if (order.errors == 0) formats::append(packet.bytes, piece);
        if (!(entry.flags_type & ring_bd::packet_end)) continue;

        ring.progress.consumer = index;
        return true;
    }
    return false;
}

void Transmitter::drain(Ring& ring) {
    for (Order order; gather(ring, order); order = {}) execute(ring, order);
}

// Receives the next 32 bits of a packet that the driver writes directly into the doorbell's window. Such a packet
// consists of half a descriptor, the descriptor's extension, and as many bytes as the descriptor says.
void Transmitter::take_pushed(Ring& ring, uint32_t offset, uint32_t word) {
    constexpr size_t half_entry = 8, before_frame = half_entry + sizeof(tx_bd_extension);
    std::optional<Frame>& pushed = ring.progress.pushed;
    if (!pushed || offset != 4 + pushed->size() % (doorbell::window - 4)) return;

    formats::put(*pushed, word);
    Order order = {.first = formats::get<ring_bd>(*pushed), .pushed = true};
    if (pushed->size() < before_frame + order.first.len) return;

    order.extension = formats::get<tx_bd_extension>(*pushed, half_entry);
    packet.bytes.assign(pushed->begin() + before_frame, pushed->begin() + before_frame + order.first.len);
    pushed.reset();
    execute(ring, order);
}

void Transmitter::execute(const Ring& ring, Order order) {
    const tx_bd_extension& asked = order.extension;
    Departure way = routes.departure(ring, packet.bytes, asked.cfa_action);
    if (!way.completion) return;

    const Headers headers =
        asked.lflags & asked.segment ? parse_for_offloads(packet.bytes, configured_tpid()) : Headers{};
    if (order.errors == 0) order.errors = errors_of(packet.bytes, order.first, asked, headers.inner);
    completion done = {.flags_type = TX_L2, .opaque = order.first.opaque, .info_v = order.errors};
    if (order.errors != 0) done.flags_type |= completion::error_summary;
    if (order.pushed) done.flags_type |= completion::pushed;
    complete(chip, *way.completion, done);

    Statistics::Direction& counters = statistics.of(ring.function).sent;
    if (order.errors != 0) {
        ++counters.errors;
        if (way.ports != 0) statistics.count(Statistics::tx_errors, first_port(way));
        return;
    }
    counters.count(packet.bytes);
    if (way.queue) statistics.of_queue(*way.queue).sent.count(packet.bytes);

    const Frame original = way.copies.empty() ? Frame{} : packet.bytes; // kept, because sending changes the frame
    if (!way.translated.empty()) packet.bytes = std::move(way.translated);
    send_as_asked(way, headers, asked);
    way.turns_back_at.reset();
    for (Target& copy : way.copies) {
        packet.bytes = copy.translated.empty() ? original : std::move(copy.translated);
        way.ports = copy.place;
        send_as_asked(way, headers, asked);
    }
}

void Transmitter::send_as_asked(const Departure& way, const Headers& headers, const tx_bd_extension& asked) {
    Frame& frame = packet.bytes;
    if (asked.lflags & asked.segment) {
        for (size_t number = 0;; ++number) {
            WireFrame segment{cut_segment(frame, headers, 2u * asked.hdr_sz, asked.mss & asked.mss_mask, number)};
            if (segment.bytes.empty()) return;
            send(way, segment, asked, {});
        }
    }
    if (!(asked.lflags & asked.own_crc)) return send(way, packet, asked, {});

    const auto crc = formats::get<uint32_t>(frame, frame.size() - header::crc);
    frame.resize(frame.size() - header::crc);
    frame.resize(std::max<size_t>(frame.size(), header::macs));
    send(way, packet, asked, crc);
}

void Transmitter::send(const Departure& way, WireFrame& finished, const tx_bd_extension& asked,
                       std::optional<uint32_t> own_crc) {
    Frame& frame = finished.bytes;
    finish_frame(frame, asked.lflags, configured_tpid());
    insert_tag(frame, asked.cfa_meta, configured_tpid());
    if (!way.outer.bytes.empty()) encapsulate(frame, way.outer.bytes, way.outer.ipv6);
    if (const uint32_t* const place = chip.faults.find(fault::spoil); place && *place < frame.size())
        frame[*place] += 0x55; // added, so that a frame that is sent twice isn't repaired by the second change
    finished.good_crc = !own_crc || *own_crc == formats::crc32(frame);
    finished.queue = way.queue;

    if (std::has_single_bit(way.ports) && !way.turns_back_at) return wire.send(first_port(way), finished);

    WireFrame copy; // the receiver changes its frame
    for (uint8_t port = 0; port < chip.ports.size(); ++port) {
        if (way.ports >> port & 1) wire.send(port, copy = finished);
    }
    if (!way.turns_back_at) return;

    statistics.count_turned_back(*way.turns_back_at, frame);
    receiver.take(*way.turns_back_at, finished);
}

}
