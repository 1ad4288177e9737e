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
    const uint32_t number = offset / doorbell::window, place = offset % doorbell::window;
    const hwrm_ring_type type = place != 0 ? hwrm_ring_tx : ring_type_of(value & ~doorbell::index_mask);
    Ring* const ring = routes.ring_of_doorbell(function, type, number);
    if (!ring) return;

    const uint32_t* const late_us = chip.faults.find(fault::doorbell);
    if (!late_us) return obey(*ring, place, value);

    std::shared_ptr<char>& life = ring->progress.life; // the ring may be gone by then
    if (!life) life = std::make_shared<char>();
    chip.later(*late_us * uint64_t{1000}, [this, ring, there = std::weak_ptr(life), place, value] {
        if (!there.expired()) obey(*ring, place, value);
    });
}

// PLACE: in the doorbell's window. Behind its first dword come the bytes of a packet.
void PacketPath::obey(Ring& ring, uint32_t place, uint32_t value) {
    if (place != 0) return take_pushed(ring, place, value);

    const uint32_t index = (value & doorbell::index_mask) % ring.length, key = value & ~doorbell::index_mask;
    Ring::Progress& progress = ring.progress;
    if (ring_type_of(key) == hwrm_ring_l2_cmpl) {
        progress.consumer = index;
        progress.armed = key == doorbell::arm;
        flush(ring);
    } else if (key == doorbell::receive) {
        progress.producer = index;
    } else if (key == doorbell::transmit) {
        progress.producer = index;
        drain(ring);
    } else if ((key & ~doorbell::push_count_mask) == doorbell::push) {
        progress.consumer = progress.producer = index; // the ring's copy of the entries isn't read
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
