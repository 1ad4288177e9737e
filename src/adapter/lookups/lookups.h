// The stages behind the L2 context: a frame's profile says which lookups are made, and the best match which action
// record it gets.
#pragma once
#include "adapter/lookups/engine.h"
#include "adapter/lookups/facts.h"

namespace adapter {

// FUNCTION is what the context hands to the profile stage. Answers with a pointer to a record.
uint32_t look_up(const Engine& engine, Facts facts, uint32_t function);

}
