// getc: one key for a script; nothing at the end of the input.
#include "host/console.h"
#include "nvram/commands.h"
#include "shell/words.h"

int tcl_getc(ClientData, Tcl_Interp* interp, int argc, Tcl_Obj* const[]) {
    if (argc != 1) return shell::fail_args(interp, "getc :too many args");

    const int key = os_if_console_getkey();
    const auto character = static_cast<Tcl_UniChar>(key);
    return shell::answer(interp, Tcl_NewUnicodeObj(&character, key == key_end_of_input ? 0 : 1));
}
