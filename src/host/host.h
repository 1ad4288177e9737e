// Gives all higher modules access to the host that the tool runs on.
#pragma once
#include "platform/platform.h"

// Begin and end a critical section. The timer's function and Ctrl-C wait until the outermost section ends. However many
// periods of the timer have passed meanwhile, its function then runs once.
void os_if_enter_critical();
void os_if_leave_critical();

namespace host {

void attach(platform::Host& host); // called by tool::run, or by a test
platform::Host& current();

bool in_critical();
void outside_critical(void (*work)()); // calls WORK at once, or at the end of the outermost critical section

struct critical_section {
    critical_section() { os_if_enter_critical(); }
    ~critical_section() { os_if_leave_critical(); }
    critical_section(const critical_section&) = delete;
    critical_section& operator=(const critical_section&) = delete;
};

}
