// Connects the interpreter's standard input and output to the console. Input comes from the line editor. Output is
// copied to the log, and can pause after each page.
#pragma once
#include <string_view>

namespace shell {

void open_console(); // call it before the first interpreter is created

// Whether the output may pause: a person reads it and can press a key, hasn't typed the next command yet, and
// ::sys(BATCH) doesn't begin with 1.
bool may_pause();

// If the user quits an output at a pause, the rest of it is dropped. start_output says that a new output begins.
void start_output();
bool output_was_quit();

// While an object of this type exists, output doesn't pause, as after `log open FILE -nopause`.
struct without_pauses {
    without_pauses();
    ~without_pauses();
    without_pauses(const without_pauses&) = delete;
    without_pauses& operator=(const without_pauses&) = delete;
};

}

void tcl_io_puts(std::string_view text); // prints directly on the console, without pauses and without the log
void tcl_io_flush();                     // writes what the standard output has buffered

// Waits for a key, then starts a new line. The prompt and the key aren't copied to the log.
int dg_os_prompt_getkey(std::string_view prompt);
