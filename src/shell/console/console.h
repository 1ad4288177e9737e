// The interpreter's standard channels on the host's console: line editor in, pager and log out.
#pragma once
#include <string_view>

namespace shell {

void open_console(); // before the first interpreter

bool may_pause(); // a person reads and can press a key, and ::sys(BATCH) doesn't begin with 1

// Whoever quits the pager drops the rest of one output, which may come in several parts.
void start_output();
bool output_was_quit();

// While one lives, output runs on as under `log -nopause`.
struct without_pauses {
    without_pauses();
    ~without_pauses();
    without_pauses(const without_pauses&) = delete;
    without_pauses& operator=(const without_pauses&) = delete;
};

}

void tcl_io_puts(std::string_view text); // straight to the console, past pager and log
void tcl_io_flush();                     // what the standard output still holds

int dg_os_prompt_getkey(std::string_view prompt); // waits for a key and ends the line; the log gets none of it
