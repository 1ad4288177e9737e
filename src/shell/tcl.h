// What every command needs of the interpreter.
#pragma once
#include <cstdint>
#include <initializer_list>
#include <string>
#include <string_view>
#include <tcl.h>

// How an integer object prints: whole, or its low 16 or 8 bits.
enum : int { int_decimal, int_hex, int_decimal16, int_hex16, int_hex8, int_decimal8 };
void Tcl_SetIntObjFormat(Tcl_Obj* integer, int format); // any other format changes nothing

namespace shell {

Tcl_Interp* interpreter(); // the one of this process, for code that runs without one

// An integer that prints in hexadecimal.
Tcl_Obj* hex(uint64_t value);

// Evaluates the words as one command at global level: text in them is never script.
int run(Tcl_Interp* interp, std::initializer_list<std::string_view> words);

// Entries of the shared arrays ::sys and ::current; an unset one reads as "".
std::string get(Tcl_Interp* interp, const char* array, const char* entry);
void set(Tcl_Interp* interp, const char* array, const char* entry, std::string_view value);

// Sets the result to TEXT; answers TCL_ERROR.
int fail(Tcl_Interp* interp, std::string_view text);
int fail_args(Tcl_Interp* interp, const char* expected); // wrong # args: should be "EXPECTED"

Tcl_Obj* text(std::string_view value);
std::string_view view(Tcl_Obj* object);

}
