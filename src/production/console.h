// How a production run prints messages, reads what the operator types, and runs Tcl commands.
#pragma once
#include "shell/print.h"
#include "shell/tcl.h"
#include <optional>

namespace production {

// Both print a message like `say`: `warn` in the colour of errors, `tell` in COLOUR.
void warn(const char* format, ...) __attribute__((format(printf, 1, 2)));
void tell(uint32_t colour, const char* format, ...) __attribute__((format(printf, 2, 3)));

// Reads what the operator types or scans, up to Enter, a tab or one of the characters ENDS. Returns nothing if the
// input has ended.
std::optional<std::string> read_entry(size_t longest, std::string_view ends = "");

// Discards the keys that were typed before a question was shown. A barcode scanner may have sent them long before.
void drop_typed_keys();

// Call this function after a single key was read. If a line end follows without a pause, the next read_entry skips it.
void ignore_line_end();

using words = std::vector<std::string>;
words split_words(std::string_view text);

// Both run COMMAND and return whether it succeeded. Each element is passed as one argument, whatever characters it has.
// If the command fails, `attempt` also prints its error message.
bool evaluate(Tcl_Interp* interp, const words& command);
bool attempt(Tcl_Interp* interp, const words& command);

// Returns the result of the last command as a number, or nothing if it isn't one.
std::optional<int> integer_result(Tcl_Interp* interp);

// Returns the error message of the last command that failed, and where in the scripts it failed.
const char* error_trail(Tcl_Interp* interp);

}
