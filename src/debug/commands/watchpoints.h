// Watchpoints, which notice each access to chosen addresses of the firmware's memory. The hardware of the Dazorez cores
// has them, and they are set through the cores' ARMv7 debug registers.
#pragma once
#include "shell/words.h"

namespace debug {
// The numbers of the cores that run the two firmware images.
inline constexpr uint32_t srt_core = 0, crt_core = 2;
}

// Whether watchpoints can be used now: the chip must have Dazorez cores, and its protected registers must be unlocked.
bool fw_watchpoint_supported();

// Runs `mem watch` for the core with the number CORE. WORDS are the arguments after `watch`. May throw debug::failure.
int tcl_al_mem_watch(shell::args words, uint32_t core);
