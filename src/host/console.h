#pragma once
#include "platform/keys.h"
#include <string_view>

int os_if_console_getkey(); // waits; at Ctrl-C the handler runs and the process ends
bool os_if_console_kbhit();

// The handler runs once, at a safe point; then the process ends with status 1.
void os_if_attach_ctrl_c_handler(void (*handler)());
void os_if_poll_ctrl_c(); // a safe point: doesn't return once Ctrl-C was pressed

int os_if_unload_drv(); // clears the screen and unloads the maker's own network driver

namespace host {

// While one lives Ctrl-C and the signals that end a process wait, so that no board is left with half an item; the timer
// and the poll go on.
struct hold_ctrl_c {
    hold_ctrl_c();
    ~hold_ctrl_c(); // a safe point
    hold_ctrl_c(const hold_ctrl_c&) = delete;
    hold_ctrl_c& operator=(const hold_ctrl_c&) = delete;
};

}
