// The debug log of the APE's firmware, a line for each event.
#pragma once
#include "formats/firmware/ape.h"
#include <span>

// RING is the whole of it, two dwords an entry; LAST the number of the newest one; NOW is in seconds.
void cdbg_show_dbglog(uint32_t now, uint32_t address, uint32_t last, std::span<const uint32_t> ring);
