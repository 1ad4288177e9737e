#pragma once
#include "platform/arena.h"
#include <memory>

namespace platform {

// Returns the memory that all adapters of the computer can reach. If there is none, prints a message and ends the
// program.
std::unique_ptr<Memory> allocate_dma();

}
