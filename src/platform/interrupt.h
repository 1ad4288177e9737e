// Remembers that Ctrl-C was pressed, so that the tool can end as soon as this is safe.
#pragma once

namespace platform {

void on_interrupt(void (*mark)()); // sets the function that the first interrupt() calls, perhaps in a signal handler
bool interrupted();                // whether Ctrl-C was pressed
void interrupt(); // must be called when Ctrl-C is pressed, and also if nobody reads the tool's output any more

}
