// Classes that keep a Tcl object, or the interpreter's result, until the end of a scope.
#pragma once
#include <tcl.h>

namespace shell {

// Keeps a Tcl object alive by holding a reference to it.
class held {
public:
    explicit held(Tcl_Obj* new_or_shared) : object(new_or_shared) { Tcl_IncrRefCount(object); }
    ~held() { Tcl_DecrRefCount(object); }
    held(const held&) = delete;
    held& operator=(const held&) = delete;

    operator Tcl_Obj*() const { return object; }

private:
    Tcl_Obj* object;
};

// Saves the interpreter's result and error information, and restores them at the end of the scope. So other commands
// can run in between.
class kept_result {
public:
    explicit kept_result(Tcl_Interp* of, int code = TCL_OK) : interp(of), state(Tcl_SaveInterpState(of, code)) {}
    ~kept_result() { Tcl_RestoreInterpState(interp, state); }
    kept_result(const kept_result&) = delete;
    kept_result& operator=(const kept_result&) = delete;

private:
    Tcl_Interp* interp;
    Tcl_InterpState state;
};

}
