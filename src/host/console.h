#pragma once
#include "platform/keys.h"
#include <string_view>

int os_if_console_getkey(); // waits for a key; after Ctrl-C the handler runs and the process ends
bool os_if_console_kbhit();

// Sets the function that runs after Ctrl-C. It runs once, as soon as the tool polls for Ctrl-C. Then the process ends
// with status 1.
void os_if_attach_ctrl_c_handler(void (*handler)());
void os_if_poll_ctrl_c(); // Handles a Ctrl-C that was pressed before. In that case the function doesn't return.

int os_if_unload_drv(); // clears the screen and unloads the host's own driver for these adapters

namespace host {

// While an object of this type exists, Ctrl-C, Ctrl-Z, SIGTERM and SIGHUP have to wait, so that no board is left with
// half an item in its NVRAM. SIGQUIT still ends the process at once. The timer and the background poll go on.
struct hold_ctrl_c {
    hold_ctrl_c();
    ~hold_ctrl_c(); // handles a Ctrl-C that was pressed meanwhile
    hold_ctrl_c(const hold_ctrl_c&) = delete;
    hold_ctrl_c& operator=(const hold_ctrl_c&) = delete;
};

}
