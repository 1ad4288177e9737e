#pragma once
#include <cstdint>
#include <functional>

// Waits take no real time. In steps of 100 us they run the timer, the poll hook and watch for Ctrl-C.
void os_if_mdelay(uint32_t ms);
void os_if_udelay(uint32_t us);
uint64_t os_if_read_cycles();                  // nanoseconds on the host's clock
uint64_t os_if_get_elapsed_ms(uint64_t start); // since a reading of os_if_read_cycles

// Long operations give way to registered callbacks, at most once a second.
using yield_callback = int (*)(void* context); // 0: it acted
struct dg_yield_rec_t;
int dg_yield_register(yield_callback callback, void* context, const char* name, uint32_t value,
                      dg_yield_rec_t** handle);
int dg_yield_deregister(dg_yield_rec_t* handle);
void dg_yield();
void dg_delay_ms_yield(uint32_t ms);
void dg_delay_us_yield(uint32_t us);

namespace host {

void set_poll_hook(std::function<void()> hook); // empty while the background poll is off
bool poll();                                    // runs the hook, never inside itself; false: there is none

}
