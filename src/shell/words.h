// The words of a command: which option they name, how many there may be, and the numbers among them.
#pragma once
#include "shell/tcl.h"
#include <cstdint>
#include <span>

namespace shell {

using args = std::span<Tcl_Obj* const>;

// The words behind the command's name.
inline args arguments(int argc, Tcl_Obj* const argv[]) { return {argv + 1, argv + argc}; }

inline constexpr uint8_t many = UINT8_MAX; // as an option's `most`: no limit

// A row of a command's table, which ends with {}.
struct option {
    const char* name;
    int (*run)(Tcl_Interp* interp, args words); // gets the words behind the name
    uint8_t least = 0, most = many;
    const char* expected = ""; // with another count of words: wrong # args: should be "EXPECTED"
};

// Runs the option that the first word names; EXPECTED is what to say when there is no word.
int dispatch(Tcl_Interp* interp, args words, const option* table, const char* expected);

// For a command whose rows carry more. They begin with their name, end with {} and outlive the word, which
// remembers its row. Null, with Tcl's "bad WHAT ...: must be ...", when WORD names none.
template <class Row>
const Row* find_row(Tcl_Interp* interp, Tcl_Obj* word, const Row* table, const char* what = "option") {
    int index;
    const int code = Tcl_GetIndexFromObjStruct(interp, word, table, sizeof(Row), what, TCL_EXACT, &index);
    return code == TCL_OK ? table + index : nullptr;
}

// False, with a message and VALUE as it was; with a null interpreter silent, for commands with a text of their own.
// Without a range a negative number stands for its two's complement.
bool number(Tcl_Interp* interp, Tcl_Obj* word, uint32_t& value);
bool number(Tcl_Interp* interp, Tcl_Obj* word, uint32_t& value, uint32_t least, uint32_t most);

// The words of a list, good while it stays one. False, with Tcl's message.
bool elements(Tcl_Interp* interp, Tcl_Obj* list, args& words);

// Evaluates the procedure with these words: text in them is never script.
int call(Tcl_Interp* interp, const char* procedure, args words);

// Sets the result; answers TCL_OK.
int answer(Tcl_Interp* interp, Tcl_Obj* result);
int answer(Tcl_Interp* interp, std::string_view result);
int answer_number(Tcl_Interp* interp, int64_t number);

}
