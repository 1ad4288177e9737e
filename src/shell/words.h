// Helps a command with its arguments: finds the option that they name, checks their number, and reads numbers.
#pragma once
#include "shell/tcl.h"
#include <cstdint>
#include <span>

namespace shell {

using args = std::span<Tcl_Obj* const>;

// The arguments after the command's name.
inline args arguments(int argc, Tcl_Obj* const argv[]) { return {argv + 1, argv + argc}; }

inline constexpr uint8_t many = UINT8_MAX; // as an option's `most`: any number of arguments

// An option of a command. A table of options ends with {}.
struct option {
    const char* name;
    int (*run)(Tcl_Interp* interp, args words); // gets the arguments after the option's name
    uint8_t least = 0, most = many;
    // for the message if the number of arguments is wrong: wrong # args: should be "EXPECTED"
    const char* expected = "";
};

// Runs the option that the first argument names. EXPECTED is used for the message if there is no argument.
int dispatch(Tcl_Interp* interp, args words, const option* table, const char* expected);

// Finds the row of a table that WORD names, for commands whose rows contain more than an option's. Each row begins with
// its name, and the table ends with {}. Returns null if there is no such row, and sets Tcl's error message "bad WHAT
// ...: must be ...". The table must exist as long as WORD, because WORD remembers its row.
template <class Row>
const Row* find_row(Tcl_Interp* interp, Tcl_Obj* word, const Row* table, const char* what = "option") {
    int index;
    const int code = Tcl_GetIndexFromObjStruct(interp, word, table, sizeof(Row), what, TCL_EXACT, &index);
    return code == TCL_OK ? table + index : nullptr;
}

// Reads a number from WORD. If it isn't a number, or isn't within the range, returns false, sets an error message, and
// leaves VALUE as it was. If INTERP is null, no message is set. Without a range, a negative number is stored as its
// two's complement.
bool number(Tcl_Interp* interp, Tcl_Obj* word, uint32_t& value);
bool number(Tcl_Interp* interp, Tcl_Obj* word, uint32_t& value, uint32_t least, uint32_t most);

// Splits a Tcl list. WORDS is valid as long as the object stays a list. Returns false, with Tcl's message, if LIST
// isn't a list.
bool elements(Tcl_Interp* interp, Tcl_Obj* list, args& words);

// Calls a Tcl procedure. Each argument stays one argument, whatever characters it contains.
int call(Tcl_Interp* interp, const char* procedure, args words);

// Sets the result of a command, and returns TCL_OK.
int answer(Tcl_Interp* interp, Tcl_Obj* result);
int answer(Tcl_Interp* interp, std::string_view result);
int answer_number(Tcl_Interp* interp, int64_t number);

}
