// The lookups by which a classification engine finds the action record for a frame. Before them, the engine has found
// the frame's L2 context, the table entry for its addresses and VLANs. This context leads to a profile, and the profile
// says which lookups are made.
#pragma once
#include "adapter/lookups/engine.h"
#include "adapter/lookups/facts.h"

namespace adapter {

// Returns the pointer to the action record for a frame with these FACTS. FUNCTION is a number from the frame's L2
// context. This number is part of the key that selects the profile.
uint32_t look_up(const Engine& engine, Facts facts, uint32_t function);

}
