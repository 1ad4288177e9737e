// The line editor of the console.
#pragma once
#include <span>
#include <string>

// One line, with its end unless it fills the buffer; 0 bytes at the end of input. On a pipe nothing is echoed.
size_t tcl_io_read(std::span<char> buffer);

// While set, the history keys end the line: a command reads answers, not commands.
extern bool tcl_io_history_off;

// The history entry one step older or newer than POSITION (-1: none yet), which moves there.
std::string tcl_io_history_recall(bool newer, int& position);
