#pragma once
#include <cstdint>

namespace uefi {

void enter_program_mode(); // lets the processor run the program, and pass its system calls to the loader
void leave_program_mode(); // restores the registers that the firmware had

void set_thread_data(uint64_t address);
// Some firmware calls a 16-bit BIOS in its timer's interrupt, and then loads FS again, so the program loses the address
// of its thread data. Restores this address. Returns false if it wasn't lost.
bool restore_thread_data();

}
