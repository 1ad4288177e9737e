// The interpreter's standard channels on the host's console: line editor in, pager and log out.
#pragma once
#include <string_view>

namespace shell {

void open_console(); // before the first interpreter

bool may_pause(); // a person reads and can press a key, and ::sys(BATCH) doesn't begin with 1

// Whoever quits the pager drops the rest of one output, which may come in several parts.
void start_output();
bool output_was_quit();

}

void tcl_io_puts(std::string_view text); // straight to the console, past pager and log
void tcl_io_flush();                     // the standard channels

int dg_os_prompt_getkey(std::string_view prompt); // waits for a key and ends the line; the log gets none of it
