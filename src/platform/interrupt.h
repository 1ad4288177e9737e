#pragma once

namespace platform {

// Ctrl-C, while no key is being read. From now on it is noted, and MARK is called the first time,
// inside the signal handler. After it no read or write of a file waits any more.
void catch_interrupt(void (*mark)());
bool interrupted();
void interrupt(); // as if Ctrl-C had come: the other end of a pipe is gone

// Lets the signals that end the process wait: a request to end, and a terminal that is gone. One that is ignored stays
// so.
void hold_endings(bool held);

}
