// How the run speaks: to the operator, and to the interpreter.
#pragma once
#include "shell/print.h"
#include "shell/tcl.h"
#include <optional>

namespace production {

// As say, in the colour of errors, and in one of your choice.
void warn(const char* format, ...) __attribute__((format(printf, 1, 2)));
void tell(uint32_t colour, const char* format, ...) __attribute__((format(printf, 2, 3)));

// What the operator types or scans, up to Enter, a tab or one of ENDS. Nothing: the input has ended.
std::optional<std::string> read_entry(size_t longest, std::string_view ends = "");
void drop_typed_keys(); // before a question that nobody can have answered yet; a scanner types ahead

using words = std::vector<std::string>;
words split_words(std::string_view text);

// As words, whatever is in them. `attempt` prints what the command fails with.
bool evaluate(Tcl_Interp* interp, const words& command);
bool attempt(Tcl_Interp* interp, const words& command);
std::optional<int> integer_result(Tcl_Interp* interp);
const char* error_trail(Tcl_Interp* interp); // of the command that failed last: its message, and where it was

}
