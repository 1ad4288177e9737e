// During long operations, registered functions are called, at most once a second.
#pragma once
#include <cstdint>

using yield_callback = int (*)(void* context); // returns 0 if it has done something

struct dg_yield_rec_t;
int dg_yield_register(yield_callback callback, void* context, const char* name, uint32_t value,
                      dg_yield_rec_t** handle);
int dg_yield_deregister(dg_yield_rec_t* handle);

void dg_yield();
void dg_delay_ms_yield(uint32_t ms);
void dg_delay_us_yield(uint32_t us);
