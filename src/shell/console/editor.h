// The line editor of the console.
#pragma once
#include <span>
#include <string>

// Reads one line. The line's end is included, unless the line fills the buffer. Returns the number of bytes, or 0 at
// the end of the input. If the input is a pipe, nothing is echoed.
size_t tcl_io_read(std::span<char> buffer);

// While this is true, Up and Down only end the line. It is set while `nvm cfg` runs, in case its script asks a
// question: the history contains commands, not answers.
extern bool tcl_io_history_off;

// Returns the next older or newer entry of the history, and moves POSITION to it. A POSITION of -1 means the newest
// end.
std::string tcl_io_history_recall(bool newer, int& position);
