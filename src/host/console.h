#pragma once
#include "platform/keys.h"
#include <string_view>

int os_if_console_getkey(); // waits; at Ctrl-C the handler runs and the process ends
bool os_if_console_kbhit();

// The handler runs once, at a safe point; then the process ends with status 1.
void os_if_attach_ctrl_c_handler(void (*handler)());
void os_if_poll_ctrl_c(); // a safe point: doesn't return once Ctrl-C was pressed

int os_if_unload_drv(); // clears the screen and unloads the maker's own network driver
