#pragma once
#include <cstdint>

namespace uefi {

void enter_program_mode(); // lets the processor run the program, and pass its system calls to the loader
void leave_program_mode(); // restores the registers that the firmware had
void set_thread_data(uint64_t address);

}
