// Ctrl-C interrupts the program as a signal does on Linux, whatever the program is doing:
// 1. The firmware reports the key, and the program's memory is forbidden.
// 2. The program's next instruction causes a page fault.
// 3. The program continues in its handler. If it has none, it ends.
//
// If the firmware doesn't report keys, the loader reads the keyboard itself, but only during system calls. Then Ctrl-C
// can't end a program that computes without any system call, such as Tcl's `while 1 {}`.
#pragma once
#include "uefi/loader/faults.h"

namespace uefi {

void watch_ctrl_c();
void look_for_ctrl_c(); // Reads the keyboard if the firmware doesn't report keys. Every system call calls this.
void stop_watching_ctrl_c();
int64_t set_ctrl_c_handler(uint64_t handler);

bool ctrl_c_pressed(); // whether step 1 has happened, and step 3 hasn't. Then a system call must not wait any longer.
void* ctrl_c_event();  // an event of the firmware that happens at step 1
bool see_key(int character);    // Returns whether this key is Ctrl-C. If it is, this is step 1.
bool pass_ctrl_c(Fault& fault); // Step 3: returns false if Ctrl-C isn't the reason for this page fault.

}
