// What the functions of one chip share of its port macro, and a MAC's flow control.
#pragma once
#include "chip/lm_device.h"

namespace port {

struct macro {
    uint32_t ownership = 0; // not 0: the tool has taken it over
    bool powered_up = false;
};
macro& macro_of(lm_device& device);

enum class pause_kind { pfc, link };
enum class direction { rx, tx };

}

void lm_set_ownership(lm_device& device, uint32_t ownership); // after 0, the next bring-up powers the macro up again

// Of the function's port. 0 or -1.
int lm_get_pause(lm_device& device, port::pause_kind kind, port::direction way, bool& on);
int lm_set_pause(lm_device& device, port::pause_kind kind, port::direction way, bool on);
