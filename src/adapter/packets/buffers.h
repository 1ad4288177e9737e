// The buffers that a host has posted on a receive or an aggregation ring, and how they are filled.
#pragma once
#include "adapter/packets/completions.h"
#include <optional>

namespace adapter {

namespace fault {
inline const Fault disorder{"disorder", "of two receive buffers the second is filled first"};
}

std::optional<ring_bd> next_buffer(const Chip& chip, const Ring& ring); // it stays posted until it is used
void use_buffer(const Chip& chip, Ring& ring);

// How many BYTES there is room for behind OFFSET; moves up to MOST bytes of REST there, and answers how many.
size_t room_in(const ring_bd& buffer, size_t offset);
uint16_t fill(const Chip& chip, const ring_bd& buffer, size_t offset, formats::bytes& rest, size_t most = SIZE_MAX);

// How many buffers of an aggregation ring BYTES need, the first behind OFFSET; 0: more than there are.
uint32_t buffers_for(const Chip& chip, const Ring& ring, size_t bytes, size_t offset);

}
