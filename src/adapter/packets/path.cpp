#include "adapter/packets/path.h"
#include <bit>

namespace adapter {

namespace {

hwrm_ring_type ring_type_of(uint32_t key) {
    if (key == doorbell::arm || key == doorbell::consumed) return hwrm_ring_l2_cmpl;
    return key == doorbell::receive ? hwrm_ring_rx : hwrm_ring_tx;
}

}

void PacketPath::doorbell(uint8_t function, uint32_t offset, uint32_t value) {
    const uint32_t number = offset / doorbell::window, index = value & doorbell::index_mask;
    const uint32_t key = value & ~doorbell::index_mask;
    const bool is_push_data = offset % doorbell::window != 0;
    const hwrm_ring_type type = is_push_data ? hwrm_ring_tx : ring_type_of(key);
    Ring* const ring = routes.ring_of_doorbell(function, type, number);
    if (!ring) return;

    Ring::Progress& progress = ring->progress;
    if (is_push_data) {
        take_pushed(*ring, offset % doorbell::window, value);
    } else if (type == hwrm_ring_l2_cmpl) {
        progress.consumer = index % ring->length;
        progress.armed = key == doorbell::arm;
        flush(*ring);
    } else if (key == doorbell::receive) {
        progress.producer = index % ring->length;
    } else if (key == doorbell::transmit) {
        progress.producer = index % ring->length;
        drain(*ring);
    } else if ((key & ~doorbell::push_count_mask) == doorbell::push) {
        progress.consumer = progress.producer = index % ring->length; // the ring's copy of the entries isn't read
        progress.pushed.emplace();
    }
}

void PacketPath::complete(Ring& ring, completion entry, const completion_tail* second) {
    const uint32_t* const wrong = chip.faults.find(fault::opaque);
    if (wrong && *wrong == entry.type()) entry.opaque ^= 1u << 31;

    ring.progress.backlog.push_back(std::bit_cast<Ring::Entry>(entry));
    if (second) ring.progress.backlog.push_back(std::bit_cast<Ring::Entry>(*second));
    flush(ring);
}

// The chip never passes the host: what has no room waits.
void PacketPath::flush(Ring& ring) {
    Ring::Progress& progress = ring.progress;
    const uint32_t* const late = chip.faults.find(fault::late);
    while (progress.backlog.size() > (late ? *late : 0) && ring.after(progress.producer) != progress.consumer) {
        Ring::Entry& entry = progress.backlog.front();
        entry[phase_byte] = static_cast<uint8_t>((entry[phase_byte] & ~1) | progress.phase);
        formats::put(ring.entry(chip.memory, progress.producer), 0, entry);
        progress.backlog.pop_front();
        progress.producer = ring.after(progress.producer);
        if (progress.producer == 0) progress.phase = !progress.phase;
    }
    if (!ring.msix || !progress.armed || progress.producer == progress.consumer) return;

    progress.armed = false;
    chip.raise(ring.function, ring.logical_id);
}

}
