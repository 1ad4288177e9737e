// The host that the tool runs on, for every room above.
#pragma once
#include "platform/platform.h"

// Timer callbacks and Ctrl-C wait until the outermost section ends; timer periods that passed inside run once.
void os_if_enter_critical();
void os_if_leave_critical();

namespace host {

void attach(platform::Host& host); // main, or a test
platform::Host& current();

bool in_critical();
void outside_critical(void (*work)()); // at once, or held until the outermost section ends

struct critical_section {
    critical_section() { os_if_enter_critical(); }
    ~critical_section() { os_if_leave_critical(); }
    critical_section(const critical_section&) = delete;
    critical_section& operator=(const critical_section&) = delete;
};

}
