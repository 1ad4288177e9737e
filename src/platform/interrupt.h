#pragma once

namespace platform {

// Handles Ctrl-C. The first time, MARK is called inside the signal handler. From then on, no read or write of a file
// waits any more, so that the tool can end.
void catch_interrupt(void (*mark)());
bool interrupted();
void interrupt(); // Does the same as Ctrl-C. The tool calls it if nobody reads its output any more.

// While HELD is true, the signals SIGTERM and SIGHUP, which end the process, have to wait. So does SIGTSTP (Ctrl-Z),
// because a process that was stopped during a write could finish the write later, perhaps on another board.
void hold_endings(bool held);

}
