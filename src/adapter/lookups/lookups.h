// The lookups that a classification engine makes after it has found a frame's L2 context. The frame's profile says
// which lookups are made. The best match says which action record is carried out.
#pragma once
#include "adapter/lookups/engine.h"
#include "adapter/lookups/facts.h"

namespace adapter {

// Returns the pointer to the action record for a frame with these FACTS. FUNCTION is a number from the frame's L2
// context. It is part of the key that selects the frame's profile.
uint32_t look_up(const Engine& engine, Facts facts, uint32_t function);

}
