// Prints the debug log of the APE processor's firmware, with a line for each event.
#pragma once
#include "formats/firmware/ape.h"
#include <span>

// RING is the complete log, with two dwords for each entry. ADDRESS is where it begins in the APE's memory. LAST is the
// number of the newest entry. NOW is the present time, in seconds.
void cdbg_show_dbglog(uint32_t now, uint32_t address, uint32_t last, std::span<const uint32_t> ring);
