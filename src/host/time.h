#pragma once
#include <cstdint>

// Waits take no real time. They run the timer and the poll hook, and watch for Ctrl-C.
void os_if_mdelay(uint32_t ms);
void os_if_udelay(uint32_t us);
uint64_t os_if_read_cycles();                  // nanoseconds on the host's clock
uint64_t os_if_get_elapsed_ms(uint64_t start); // since a reading of os_if_read_cycles

namespace host {

void set_poll_hook(void (*hook)()); // null while the background poll is off
bool poll();                        // runs the hook, never inside itself; false: there is none

}
