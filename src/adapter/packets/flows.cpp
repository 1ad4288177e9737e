#include "adapter/packets/flows.h"
#include "adapter/packets/buffers.h"
#include "adapter/packets/offloads.h"
#include <iterator>

namespace adapter {

namespace {

using namespace formats;

constexpr uint32_t largest_packet = 0x1500004, open_flows = 0x1500008, flush_all = 0x1500010;
constexpr uint64_t silence_ns = 50'000;
constexpr uint8_t pushes = 0x08, acknowledges = 0x10;

uint8_t flags_of(bytes frame, const Headers& headers) { return frame[headers.inner.transport + in_tcp::flags]; }
uint32_t sequence_of(bytes frame, const Headers& headers) {
    return be32(frame, headers.inner.transport + in_tcp::sequence);
}
bytes payload_of(bytes frame, const Headers& headers) {
    return frame.first(headers.inner.end).subspan(headers.inner.payload);
}

Frame connection_of(bytes frame, const Layer& ip) {
    Frame connection;
    append(connection, ip.addresses(frame));
    append(connection, frame.subspan(ip.transport, 4));
    return connection;
}

}

// A write to the flush register delivers all flows that are still being joined. A driver writes to this register when
// VNICs stop joining segments.
Flows::Flows(Chip& board, Host host) : chip(board), deliver(std::move(host)) {
    chip.registers.claim(open_flows, 4, [this](uint32_t) { return static_cast<uint32_t>(open.size()); });
    chip.registers.claim(
        flush_all, 4, [](uint32_t) { return 0u; },
        [this](uint32_t, uint32_t) { end_if([](const Flow&) { return true; }); });
}

bool Flows::can_join(const Delivery& arrived, bytes frame, const Headers& headers) const {
    const Layer& ip = headers.inner;
    const size_t before_transport = ip.transport - ip.network;
    const bool whole = ip.kind == Layer::ipv4 ? ip.part == Layer::whole : before_transport == header::ipv6;
    return arrived.to.joins_flows && whole && ip.end <= frame.size() && !payload_of(frame, headers).empty() &&
           (flags_of(frame, headers) & ~pushes) == acknowledges;
}

bool Flows::continues(const Flow& flow, bytes frame, const Headers& headers) const {
    const Destination& to = flow.delivery.to;
    const size_t size = payload_of(frame, headers).size(), joined = flow.frame.size() + size;
    const uint32_t limit = chip.registers.stored(largest_packet) & 0xFFFF;
    return sequence_of(frame, headers) == flow.next_segment && (!to.keeps_segments || size <= flow.segment_size) &&
           joined - flow.headers.inner.network <= (limit != 0 ? limit : 0xFFFF) &&
           (to.aggregation == nullptr || buffers_for(chip, *to.aggregation, joined, 0) != 0) &&
           common_headers(frame, headers) == flow.common_headers;
}

void Flows::take(const Delivery& arrived, bytes frame, const Headers& headers) {
    const Layer& ip = headers.inner;
    const bool may_join = arrived.to.joins_flows || !open.empty();
    if (!may_join || !ip.is_ip() || ip.protocol != protocol::tcp || !ip.has_ports())
        return deliver(arrived, frame, headers);

    const Frame connection = connection_of(frame, ip);
    const auto flow = std::ranges::find_if(open, [&](const Flow& each) {
        return each.delivery.to.receive == arrived.to.receive && each.connection == connection;
    });
    const bool joins = can_join(arrived, frame, headers);
    const bytes payload = joins ? payload_of(frame, headers) : bytes{};
    const bool is_last = !joins || flags_of(frame, headers) & pushes;
    if (flow != open.end() && joins && continues(*flow, frame, headers)) {
        append(flow->frame, payload);
        flow->frame[ip.transport + in_tcp::flags] = flags_of(frame, headers);
        flow->next_segment += static_cast<uint32_t>(payload.size());
        ++flow->delivery.segments;
        if (is_last || (flow->delivery.to.keeps_segments && payload.size() < flow->segment_size)) return end(flow);
        flow->heard_at = chip.clock.now();
    } else {
        if (flow != open.end()) end(flow);
        if (is_last) return deliver(arrived, frame, headers);

        open.push_back({arrived,
                        connection,
                        common_headers(frame, headers),
                        {frame.begin(), frame.begin() + static_cast<ptrdiff_t>(ip.end)},
                        headers,
                        payload.size(),
                        sequence_of(frame, headers) + static_cast<uint32_t>(payload.size()),
                        chip.clock.now(),
                        {}});
        for (Ring* const ring : {arrived.to.completion, arrived.to.receive, arrived.to.aggregation}) {
            if (ring) open.back().rings.push_back(ring->lifetime());
        }
    }
    chip.later(silence_ns, [this] {
        const uint64_t now = chip.clock.now();
        end_if([now](const Flow& each) { return each.heard_at + silence_ns <= now; });
    });
}

void Flows::end(Place place) {
    Flow flow = std::move(*place);
    open.erase(place);
    if (std::ranges::any_of(flow.rings, [](const auto& ring) { return ring.expired(); })) return;
    if (flow.delivery.segments == 1) return deliver(flow.delivery, flow.frame, flow.headers);

    const auto configured_tpid = static_cast<uint16_t>(chip.registers.stored(tpid_register));
    if (flow.headers.inner.kind == Layer::ipv6) flow.delivery.verdict.flags2 |= completion_tail::ipv6;
    const Frame joined = join_segments(flow.frame, flow.headers, configured_tpid);
    deliver(flow.delivery, joined, parse(joined, configured_tpid));
}

void Flows::end_if(const std::function<bool(const Flow&)>& is_over) {
    for (auto flow = open.begin(); flow != open.end();) {
        const auto next = std::next(flow);
        if (is_over(*flow)) end(flow);
        flow = next;
    }
}

}
