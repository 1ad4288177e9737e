// The functions by which commands use the Tcl interpreter.
#pragma once
#include <cstdint>
#include <initializer_list>
#include <string>
#include <string_view>
#include <tcl.h>

// How an integer is printed: the whole number, or only its low 16 or 8 bits.
enum : int { int_decimal, int_hex, int_decimal16, int_hex16, int_hex8, int_decimal8 };
void Tcl_SetIntObjFormat(Tcl_Obj* integer, int format); // other formats have no effect

namespace shell {

Tcl_Interp* interpreter(); // the tool's own interpreter, for code that has no pointer to it

// Makes an integer that is printed in hexadecimal.
Tcl_Obj* hex(uint64_t value);

// Runs WORDS as one command at the global level. Each word stays one argument, whatever characters it contains, so text
// from outside can't become script.
int run(Tcl_Interp* interp, std::initializer_list<std::string_view> words);

// Read and set an entry of the Tcl arrays that commands and scripts share, such as ::sys and ::current. An entry that
// isn't set reads as "".
std::string get(Tcl_Interp* interp, const char* array, const char* entry);
void set(Tcl_Interp* interp, const char* array, const char* entry, std::string_view value);

// Makes TEXT the result of the command, and returns TCL_ERROR.
int fail(Tcl_Interp* interp, std::string_view text);
int fail_args(Tcl_Interp* interp, const char* expected); // the message is: wrong # args: should be "EXPECTED"

Tcl_Obj* text(std::string_view value);
std::string_view view(Tcl_Obj* object);

// Returns the text of a file as UTF-8, and without its byte-order mark. If the mark is that of UTF-16, as in files from
// the editor of the UEFI shell, converts the text.
std::string decoded(std::string_view file);

}
