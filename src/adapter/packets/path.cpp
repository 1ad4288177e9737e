#include "adapter/packets/path.h"
#include "adapter/packets/completions.h"

namespace adapter {

namespace {

const Fault slow_doorbell{"doorbell=US", "the chip reacts to a ring's doorbell only after US microseconds"};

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

    const uint32_t* const late_us = chip.faults.find(slow_doorbell);
    if (!late_us) return obey(*ring, place, value);

    chip.later(*late_us * uint64_t{1000}, [this, ring, there = ring->lifetime(), place, value] {
        if (!there.expired()) obey(*ring, place, value);
    });
}

// Carries out a write to the doorbell of RING. PLACE is the offset of the write in the doorbell's window. At offset 0,
// the driver writes an index of the ring. Into the rest of the window, it can write the bytes of a packet directly.
void PacketPath::obey(Ring& ring, uint32_t place, uint32_t value) {
    if (place != 0) return transmitter.take_pushed(ring, place, value);

    const uint32_t index = (value & doorbell::index_mask) % ring.length, key = value & ~doorbell::index_mask;
    Ring::Progress& progress = ring.progress;
    if (ring_type_of(key) == hwrm_ring_l2_cmpl) {
        progress.consumer = index;
        progress.armed = key == doorbell::arm;
        flush(chip, ring);
    } else if (key == doorbell::receive) {
        progress.producer = index;
    } else if (key == doorbell::transmit) {
        progress.producer = index;
        transmitter.drain(ring);
    } else if ((key & ~doorbell::push_count_mask) == doorbell::push) {
        progress.consumer = progress.producer = index; // these entries come through the doorbell
        progress.pushed.emplace();
    }
}

}
