// Ctrl-C, as the tool sees it.
#pragma once

namespace platform {

void on_interrupt(void (*mark)()); // sets the function that the first interrupt() calls, perhaps in a signal handler
bool interrupted();                // whether Ctrl-C was pressed
void interrupt(); // The system calls it when Ctrl-C is pressed, and the tool if nobody reads its output any more.

}
