#pragma once
#include <cstdint>

// Wait by the host's clock. It is simulated on Linux, so a wait takes no real time there. During a wait, the timer's
// function and the background poll run, and Ctrl-C is handled.
void os_if_mdelay(uint32_t ms);
void os_if_udelay(uint32_t us);
uint64_t os_if_read_cycles();                  // nanoseconds
uint64_t os_if_get_elapsed_ms(uint64_t start); // START is a value of os_if_read_cycles

namespace host {

void set_poll_hook(void (*hook)()); // null if the background poll is off
// Calls the function of the background poll, unless there is none or it is running already. Returns whether it was
// called.
bool poll();

}
