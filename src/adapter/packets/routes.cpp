#include "adapter/packets/routes.h"
#include "adapter/packets/offloads.h"
#include <algorithm>

namespace adapter {

namespace {

const Fault filter{"filter", "through the firmware, a function gets only frames to its own address, and no broadcasts"};

}

Ring* Routes::ring(hwrm_ring_type type, uint16_t id) { return find(granted.rings[type], id); }

const RingGroup* Routes::nth_group(uint8_t function, size_t n) const {
    for (const auto& [id, group] : granted.groups) {
        if (group.function == function && n-- == 0) return &group;
    }
    return nullptr;
}

Ring* Routes::ring_of_doorbell(uint8_t function, hwrm_ring_type type, uint32_t number) {
    for (auto& [id, ring] : granted.rings[type]) {
        if (ring.function == function && ring.logical_id == number) return &ring;
    }
    return programmed.ring_of_doorbell(function, type, number);
}

// Returns where a frame of the ring TRANSMIT is sent. If the firmware has set up the ring, physical function N sends
// through port N.
Departure Routes::departure(const Ring& transmit, formats::bytes frame, uint16_t named_action) {
    if (transmit.programmed_id != hwrm_none) return programmed.departure(transmit, frame, named_action);
    return {ring(hwrm_ring_l2_cmpl, transmit.completion_ring), 1u << transmit.function};
}

std::vector<Destination> Routes::granted_destination(const Filter& filter, formats::bytes frame, const Layer& ip) {
    const Vnic* const vnic = find(granted.vnics, filter.vnic);
    if (!vnic) return {};

    Destination to = {.vnic = filter.vnic,
                      .mru = vnic->mru,
                      .joins_flows = vnic->joins_flows,
                      .keeps_segments = vnic->keeps_segments};
    const RingGroup* group = find(granted.groups, vnic->default_group);
    if (const RssContext* const rss = find(granted.rss_contexts, vnic->rss_context)) {
        to.hash = rss_hash(rss->key, rss->hash_type, frame, ip);
        group = nth_group(vnic->function, rss->table[to.hash % rss->table.size()]);
    }
    if (!group) group = nth_group(vnic->function, 0);
    if (!group) return {};

    to.completion = ring(hwrm_ring_l2_cmpl, group->completion_ring);
    to.receive = ring(hwrm_ring_rx, group->receive_ring);
    to.aggregation = ring(hwrm_ring_rx, group->aggregation_ring);
    return to.completion && to.receive ? std::vector{to} : std::vector<Destination>{};
}

// Returns the filter that the firmware has set up for the port's frames, or null if there is none.
const Filter* Routes::filter_of(uint8_t port) const {
    const auto found =
        std::ranges::find(granted.filters, port, [](const auto& entry) { return entry.second.function; });
    return found != granted.filters.end() ? &found->second : nullptr;
}

bool Routes::is_programmed(uint8_t port) { return !filter_of(port) && programmed.receives(port); }

// Returns the rings in which a received frame is delivered. The filter that the firmware has set up sends all frames of
// the port to its VNIC. It ignores the destination address, because test frames may have any address. The address is
// compared only if the fault named `filter` is switched on.
std::vector<Destination> Routes::destinations(uint8_t port, const Subject& arrived, const Headers& headers) {
    const Filter* const found = filter_of(port);
    if (!found) return programmed.destinations(port, arrived, headers.inner);
    if (faults.find(filter) && !std::ranges::equal(found->address, arrived.frame.first(header::mac))) return {};
    return granted_destination(*found, arrived.frame, headers.inner);
}

}
