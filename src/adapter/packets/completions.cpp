#include "adapter/packets/completions.h"
#include <bit>

namespace adapter {

namespace {

const Fault late{"late=N", "the newest N completions of a ring are written only after newer ones"};
const Fault opaque{"opaque=TYPE", "completions of this type (0: sent, 17: received) name a wrong descriptor"};

}

void complete(Chip& chip, Ring& ring, completion entry, const completion_tail* second) {
    const uint32_t* const wrong = chip.faults.find(opaque);
    if (wrong && *wrong == entry.type()) entry.opaque ^= 1u << 31;

    ring.progress.backlog.push_back(std::bit_cast<Ring::Entry>(entry));
    if (second) ring.progress.backlog.push_back(std::bit_cast<Ring::Entry>(*second));
    flush(chip, ring);
}

// Writes waiting completions into the ring, and then raises the interrupt that the driver has asked for. The chip never
// overwrites a completion that the driver hasn't read yet. If the ring is full, the other completions wait.
void flush(Chip& chip, Ring& ring) {
    Ring::Progress& progress = ring.progress;
    const uint32_t* const held = chip.faults.find(late);
    while (progress.backlog.size() > (held ? *held : 0) && ring.after(progress.producer) != progress.consumer) {
        Ring::Entry& entry = progress.backlog.front();
        entry[phase_byte] = static_cast<uint8_t>((entry[phase_byte] & ~1) | progress.phase);
        formats::put(ring.entry(chip, progress.producer), 0, entry);
        progress.backlog.pop_front();
        progress.producer = ring.after(progress.producer);
        if (progress.producer == 0) progress.phase = !progress.phase;
    }
    if (!ring.msix || !progress.armed || progress.producer == progress.consumer) return;

    progress.armed = false;
    chip.raise(ring.function, ring.logical_id);
}

}
