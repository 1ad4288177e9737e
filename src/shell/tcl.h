// What every command needs of the interpreter.
#pragma once
#include <initializer_list>
#include <string>
#include <string_view>
#include <tcl.h>

// How an integer object prints: 0 decimal, 1 "0x%lx"; 2 and 3 the same of its low 16 bits, 5 and 4 of its low 8.
void Tcl_SetIntObjFormat(Tcl_Obj* integer, int format);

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

// A command of the tool, as the table of commands lists it. Without a usage text `help` doesn't show it.
struct command {
    const char* name;
    Tcl_ObjCmdProc* handler;
    const char* usage = nullptr;
};

}
