// Reads the entries of the rings that a driver shares with the chip. Writes completions, by which the chip reports to
// the driver that a frame was sent or received.
#pragma once
#include "adapter/chip.h"
#include "adapter/parts/resources.h"
#include "formats/rings.h"

namespace adapter {

template <class Entry> Entry read_entry(const Chip& chip, const Ring& ring, uint32_t index) {
    return formats::get<Entry>(ring.entry(chip, index % ring.length));
}

void complete(Chip& chip, Ring& ring, completion entry, const completion_tail* second = nullptr);
void flush(Chip& chip, Ring& ring); // writes the waiting completions for which the ring has room

}
