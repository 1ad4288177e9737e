// The buffers in host memory that a driver has posted on a ring for received frames. A frame begins in a buffer of the
// receive ring; what doesn't fit there is stored in buffers of the aggregation ring.
#pragma once
#include "adapter/packets/completions.h"
#include <optional>

namespace adapter {

// Returns the ring's next buffer, or nothing if the driver has posted none. The buffer stays posted until use_buffer()
// is called.
std::optional<ring_bd> next_buffer(const Chip& chip, const Ring& ring);
void use_buffer(const Chip& chip, Ring& ring);

// Returns how many bytes BUFFER can hold after OFFSET.
size_t room_in(const ring_bd& buffer, size_t offset);
// Copies the first bytes of REST into BUFFER, beginning at OFFSET in the buffer. Copies as many bytes as fit, but not
// more than MOST. Removes the copied bytes from REST, and returns their number.
uint16_t fill(const Chip& chip, const ring_bd& buffer, size_t offset, formats::bytes& rest, size_t most = SIZE_MAX);

// Returns how many buffers of the aggregation ring are needed for BYTES bytes, if the first buffer is filled from
// OFFSET on. Returns 0 if the ring hasn't enough buffers.
uint32_t buffers_for(const Chip& chip, const Ring& ring, size_t bytes, size_t offset);

}
