#include "shell/help.h"
#include "shell/held.h"
#include "shell/print.h"
#include "shell/words.h"
#include <algorithm>
#include <vector>

const char tcl_al_help_usage[] =
    "Get help information on a command (also for TCL commands)\n\n"
    "Usage: help <comand name> \n"
    "Note: When no arguments, help will print the list of commands and their description.\n"
    "Help will include also TCL commands of scripts which have been sourced.\n";

namespace {

struct entry {
    std::string command, text;
};

std::vector<entry> entries;

// Returns the first line of each usage text.
std::string list_commands() {
    std::string text;
    for (const entry& entry : entries) {
        const size_t end = entry.text.find('\n');
        text += entry.command + "\t" + entry.text.substr(0, end);
        if (end != std::string::npos) text += "\n";
    }
    return text;
}

int unknown_command(Tcl_Interp* interp, Tcl_Obj* word) {
    std::vector<const char*> names;
    for (const entry& entry : entries) names.push_back(entry.command.c_str());
    names.push_back(nullptr);

    // Tcl_GetIndexFromObj stores its result in the object that it looks up. So it gets a copy of WORD.
    const shell::held copy(Tcl_DuplicateObj(word));
    int index;
    Tcl_GetIndexFromObj(interp, copy, names.data(), "command", TCL_EXACT, &index);
    Tcl_AppendResult(interp, "Unknown command", nullptr);
    return TCL_ERROR;
}

bool tcl_al_help_lookup(const std::string& command) {
    for (const entry& entry : entries) {
        msg_printf(no_colour, print_inform, "## Looking for %s (current command %s))\n", command.c_str(),
                   entry.command.c_str());
        if (entry.command != command) continue;
        msg_printf(no_colour, print_inform, "## Help on command %s allready exists\n", command.c_str());
        return true;
    }
    return false;
}

const entry* find(std::string_view command) {
    const auto found = std::ranges::find(entries, command, &entry::command);
    return found == entries.end() ? nullptr : &*found;
}

}

int tcl_al_help_cmd(ClientData, Tcl_Interp* interp, int argc, Tcl_Obj* const argv[]) {
    if (argc < 2) return shell::answer(interp, list_commands());
    const entry* const found = find(shell::view(argv[1]));
    if (!found) return unknown_command(interp, argv[1]);

    return shell::answer(interp, found->text + "\n");
}

int tcl_al_add_help_cmd(ClientData, Tcl_Interp* interp, int argc, Tcl_Obj* const argv[]) {
    if (argc < 3) return shell::fail_args(interp, "add_help <command_name> <help string>");
    const std::string command(shell::view(argv[1])), text(shell::view(argv[2]));
    if (tcl_al_help_lookup(command)) return TCL_OK;

    entries.push_back({command, text});
    msg_printf(no_colour, print_inform, "## tcl_al_add_help_cmd on %s help_len %zu\n", command.c_str(),
               text.size() + 1);
    return TCL_OK;
}

void tcl_al_add_usage_info(std::string_view command, std::string_view text) {
    if (!find(command)) entries.push_back({std::string(command), std::string(text)});
}
