// Hardware watchpoints on the Dazorez cores, through their ARMv7 debug registers.
#pragma once
#include "shell/words.h"

bool fw_watchpoint_supported(); // a Dazorez chip, which lets the host at what is protected

// `mem watch`, with the words behind it. May throw debug::failure.
int tcl_al_mem_watch(shell::args words, uint32_t core);
