#include "shell/interp.h"
#include "host/console.h"
#include "host/host.h"
#include "host/time.h"
#include "platform/interrupt.h"
#include "shell/console/console.h"
#include "shell/embedded/library.h"
#include "shell/held.h"
#include "shell/print.h"
#include "shell/util.h"
#include "shell/words.h"
#include <algorithm>
#include <cstdio>
#include <cstdlib>

// Tcl's public headers lack this function. It sets the script that Tcl runs in each new interpreter.
extern "C" const char* TclSetPreInitScript(const char* script);

namespace {

Tcl_Interp* the_interpreter = nullptr;
Tcl_AsyncHandler ctrl_c = nullptr;
Tcl_Trace poll_trace = nullptr;
bool names_shown = false;

Tcl_CmdInfo stock_puts, stock_open;

// Prepares a new interpreter, also one that a script creates: Tcl calls `tclInit`. The variable `tcl_library` is set
// before.
constexpr std::string_view init_script = R"(
proc tclInit {} {
    rename tclInit {}
    uplevel #0 {
        source $tcl_library/init.tcl
        # init.tcl has added other folders, such as `tcllib` in the working folder. This removes them, so that Tcl finds
        # only the packages inside the program.
        set auto_path $tcl_library
        # To find the paths of Tcl modules takes a tenth of the program's start. So Tcl looks for them only at the first
        # `package require`.
        package unknown {::apply {args {
            ::tcl::tm::path add $::tcl_library/tcl8
            package unknown {::tcl::tm::UnknownHandler ::tclPkgUnknown}
            ::tcl::tm::UnknownHandler ::tclPkgUnknown {*}$args
        }}}
    }
}
)";

void mark_ctrl_c() { Tcl_AsyncMark(ctrl_c); }

void read_time(Tcl_Time* time, ClientData) {
    const uint64_t now = host::current().clock.now();
    time->sec = static_cast<long>(now / 1'000'000'000);
    time->usec = static_cast<long>(now / 1000 % 1'000'000);
}

// Tcl calls this function if it gets no memory.
[[noreturn]] void end_without_memory(const char* form, ...) {
    va_list arguments;
    va_start(arguments, form);
    std::vfprintf(stderr, form, arguments);
    va_end(arguments);
    std::fputc('\n', stderr);
    std::exit(EXIT_FAILURE);
}

// Replaces Tcl's own waits, as in `after` and `vwait`, by those of the host's clock.
void wait_time(Tcl_Time* time, ClientData) {
    os_if_mdelay(static_cast<uint32_t>(time->sec * 1000 + time->usec / 1000));
    os_if_udelay(static_cast<uint32_t>(time->usec % 1000));
    *time = {};
}

int handle_ctrl_c(ClientData, Tcl_Interp*, int code) {
    os_if_poll_ctrl_c();
    return code;
}

// Returns the level of messages that WORD names, such as "WARNING", or 0 if there is no such level.
uint32_t level_named(Tcl_Obj* word) {
    constexpr std::string_view names[] = {"FATAL", "WARNING", "INFORM", "VERBOSE"};
    const int index = find_str_in_table(names, shell::view(word));
    return index < 0 ? 0 : print_error + static_cast<uint32_t>(index);
}

int chan_puts(ClientData, Tcl_Interp* interp, int argc, Tcl_Obj* const argv[]) {
    shell::start_output();
    return stock_puts.objProc(stock_puts.objClientData, interp, argc, argv);
}

int Tcl_PutsObjCmd(ClientData, Tcl_Interp* interp, int argc, Tcl_Obj* const argv[]) {
    const bool has_level = argc > 1 && shell::view(argv[1]) == "-printlevel";
    const int skipped = has_level ? 2 : 0;
    if (argc < skipped + 2 || argc > skipped + 4)
        return shell::fail_args(interp, "puts ?-printlevel level? ?-nonewline? ?channelId? string");

    const uint32_t level = has_level ? level_named(argv[2]) : print_error;
    if (level == 0) {
        shell::complain("-printlevel needs to be FATAL, WARNING, INFORM or VERBOSE\n");
        return TCL_ERROR;
    }
    if (level > msg_get_print_level()) return TCL_OK;

    argc -= skipped;
    argv += skipped;
    if (argc == 4 && shell::view(argv[1]) != "-nonewline" && shell::view(argv[3]) != "nonewline")
        return shell::fail(interp, format("bad argument \"%s\": should be \"nonewline\"", Tcl_GetString(argv[3])));
    return chan_puts(nullptr, interp, argc, argv);
}

int open_file(ClientData, Tcl_Interp* interp, int argc, Tcl_Obj* const argv[]) {
    if (argc > 1 && shell::view(argv[1]).starts_with('|')) {
        return shell::fail(interp, "command pipelines not supported on this OS");
    }
    return stock_open.objProc(stock_open.objClientData, interp, argc, argv);
}

// Replaces Tcl's `exec`. Passes the words to the host as one command line, but leaves out those that begin with "-".
int Tcl_ExecObjCmd(ClientData, Tcl_Interp* interp, int argc, Tcl_Obj* const argv[]) {
    constexpr size_t longest_line = 255;

    std::string line;
    for (Tcl_Obj* const object : shell::arguments(argc, argv)) {
        const std::string_view word = shell::view(object);
        if (word.starts_with('>')) return shell::fail(interp, "Try use \"exec <cmd>\" instead");
        if (!word.starts_with('-')) line.append(word).append(" ");
    }
    if (line.size() > longest_line)
        return shell::fail(interp, format("exec: command line is longer than %zu characters", longest_line));

    tcl_io_flush();
    if (host::current().system.run_line(line)) return TCL_OK;
    Tcl_AddErrorInfo(interp, "exec command error");
    return TCL_ERROR;
}

int host_name(ClientData, Tcl_Interp* interp, int, Tcl_Obj* const[]) { return shell::answer(interp, "DOS-machine"); }

int poll_before_command(ClientData, Tcl_Interp*, int, const char*, Tcl_Command, int, Tcl_Obj* const[]) {
    host::poll();
    return TCL_OK;
}

// Looks at the error's code, not at its text, because a script's own message "can't read ..." may be about a file.
bool failed_on_variable(Tcl_Interp* interp) {
    constexpr std::string_view codes[] = {"TCL LOOKUP VARNAME", "TCL LOOKUP ELEMENT", "TCL READ VARNAME",
                                          "TCL WRITE VARNAME",  "TCL UNSET VARNAME",  "TCL UPVAR"};
    const char* const code = Tcl_GetVar(interp, "errorCode", TCL_GLOBAL_ONLY);
    return code && std::ranges::any_of(codes, [&](auto start) { return std::string_view(code).starts_with(start); });
}

}

Tcl_Interp* shell::interpreter() { return the_interpreter; }

Tcl_Interp* shell::create_interpreter(const char* program) {
    Tcl_SetPanicProc(end_without_memory);
    Tcl_SetTimeProc(read_time, wait_time, nullptr);
    Tcl_FindExecutable(program);
    Tcl_SetSystemEncoding(nullptr, "utf-8"); // the tool's own texts are UTF-8, whatever the locale is
    mount_library();
    open_console();
    the_interpreter = Tcl_CreateInterp();
    ctrl_c = Tcl_AsyncCreate(handle_ctrl_c, nullptr);
    platform::on_interrupt(mark_ctrl_c);
    host::current().system.catch_ctrl_c();
    return the_interpreter;
}

int shell::init_interpreter(Tcl_Interp* interp) {
    const std::string folder(library_folder);
    Tcl_Obj* const encodings = text(folder + "/encoding");
    Tcl_SetEncodingSearchPath(Tcl_NewListObj(1, &encodings));
    static const std::string script = "set tcl_library " + folder + std::string(init_script);
    TclSetPreInitScript(script.c_str());
    if (Tcl_Init(interp) != TCL_OK) return TCL_ERROR;

    constexpr const char* identity[][2] = {
        {"platform", "UEFI"}, {"os", "UEFI"}, {"osVersion", ""}, {"machine", "intel"}};
    for (const auto [entry, value] : identity) set(interp, "tcl_platform", entry, value);

    Tcl_GetCommandInfo(interp, "puts", &stock_puts);
    Tcl_GetCommandInfo(interp, "open", &stock_open);
    Tcl_CreateObjCommand(interp, "puts", Tcl_PutsObjCmd, nullptr, nullptr);
    Tcl_CreateObjCommand(interp, "::tcl::chan::puts", chan_puts, nullptr, nullptr);
    Tcl_CreateObjCommand(interp, "open", open_file, nullptr, nullptr);
    Tcl_CreateObjCommand(interp, "exec", Tcl_ExecObjCmd, nullptr, nullptr);
    Tcl_CreateObjCommand(interp, "::tcl::info::hostname", host_name, nullptr, nullptr);
    return TCL_OK;
}

void shell::close_files(Tcl_Interp* interp) {
    if (Tcl_GetChannelNames(interp) != TCL_OK) return;

    const held list(Tcl_GetObjResult(interp));
    args names;
    elements(nullptr, list, names);
    for (Tcl_Obj* const name : names) {
        // The console's channels stay open, because this function may have been called from inside one of them.
        if (view(name).starts_with("std")) continue;
        if (Tcl_Channel file = Tcl_GetChannel(interp, Tcl_GetString(name), nullptr))
            Tcl_UnregisterChannel(interp, file);
    }
}

void shell::set_background_poll(void (*poll)()) {
    if (poll_trace) Tcl_DeleteTrace(the_interpreter, poll_trace);
    poll_trace = nullptr;
    host::set_poll_hook(poll);
    if (!poll) return;

    poll_trace =
        Tcl_CreateObjTrace(the_interpreter, 0, TCL_ALLOW_INLINE_COMPILATION, poll_before_command, nullptr, nullptr);
}

void shell::show_variable_names(bool on) { names_shown = on; }

std::string shell::error_text(Tcl_Interp* interp) {
    std::string text = Tcl_GetStringResult(interp);
    if (names_shown || !failed_on_variable(interp)) return text;

    for (const std::string_view operation : {"read", "set", "unset", "access", "trace", "define"}) {
        const std::string start = "can't " + std::string(operation);
        const size_t reason = text.find("\": ");
        if (text.starts_with(start + " \"") && reason != text.npos) text.erase(start.size(), reason + 1 - start.size());
    }
    return text;
}
