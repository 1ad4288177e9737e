#include "shell/interp.h"
#include "host/console.h"
#include "host/host.h"
#include "host/time.h"
#include "platform/interrupt.h"
#include "shell/console/console.h"
#include "shell/embedded/library.h"
#include "shell/print.h"
#include <algorithm>
#include <csignal>
#include <cstdlib>
#include <sys/wait.h>

namespace {

Tcl_Interp* the_interpreter = nullptr;
Tcl_AsyncHandler ctrl_c = nullptr;
Tcl_Trace poll_trace = nullptr;
bool names_shown = false;

Tcl_CmdInfo stock_puts, stock_open;

void mark_ctrl_c() { Tcl_AsyncMark(ctrl_c); }

void read_time(Tcl_Time* time, ClientData) {
    const uint64_t now = host::current().clock.now();
    time->sec = static_cast<long>(now / 1'000'000'000);
    time->usec = static_cast<long>(now / 1000 % 1'000'000);
}

// `after` and `vwait` hand their waits over: the host's clock moves, and nothing is left to wait for.
void wait_time(Tcl_Time* time, ClientData) {
    os_if_mdelay(static_cast<uint32_t>(time->sec * 1000 + time->usec / 1000));
    os_if_udelay(static_cast<uint32_t>(time->usec % 1000));
    *time = {};
}

int handle_ctrl_c(ClientData, Tcl_Interp*, int code) {
    os_if_poll_ctrl_c();
    return code;
}

int print_level(Tcl_Obj* word) {
    constexpr std::string_view names[] = {"FATAL", "WARNING", "INFORM", "VERBOSE"};
    for (int i = 0; i < 4; ++i) {
        if (shell::view(word) == names[i]) return i + 1;
    }
    return 0;
}

// puts ?-printlevel level? ?-nonewline? ?channelId? string
int Tcl_PutsObjCmd(ClientData, Tcl_Interp* interp, int count, Tcl_Obj* const words[]) {
    const bool has_level = count > 1 && shell::view(words[1]) == "-printlevel";
    const int skipped = has_level ? 2 : 0;
    if (count < skipped + 2 || count > skipped + 4) {
        Tcl_WrongNumArgs(interp, 1, words, "?-printlevel level? ?-nonewline? ?channelId? string");
        return TCL_ERROR;
    }
    if (has_level) {
        const int level = print_level(words[2]);
        if (level == 0) {
            shell::complain("-printlevel needs to be FATAL, WARNING, INFORM or VERBOSE\n");
            return TCL_ERROR;
        }
        if (level > static_cast<int>(msg_get_print_level() & 0xff)) return TCL_OK;
    }

    count -= skipped;
    words += skipped;
    if (count == 4 && shell::view(words[1]) != "-nonewline" && shell::view(words[3]) != "nonewline") {
        Tcl_SetObjResult(interp,
                         Tcl_ObjPrintf("bad argument \"%s\": should be \"nonewline\"", Tcl_GetString(words[3])));
        return TCL_ERROR;
    }
    shell::start_output();
    return stock_puts.objProc(stock_puts.objClientData, interp, count, words);
}

int chan_puts(ClientData, Tcl_Interp* interp, int count, Tcl_Obj* const words[]) {
    shell::start_output();
    return stock_puts.objProc(stock_puts.objClientData, interp, count, words);
}

int open_file(ClientData, Tcl_Interp* interp, int count, Tcl_Obj* const words[]) {
    if (count > 1 && shell::view(words[1]).starts_with('|')) {
        return shell::fail(interp, "command pipelines not supported on this OS");
    }
    return stock_open.objProc(stock_open.objClientData, interp, count, words);
}

// The host has one way to start a program: a command line without options.
int Tcl_ExecObjCmd(ClientData, Tcl_Interp* interp, int count, Tcl_Obj* const words[]) {
    std::string line;
    for (int i = 1; i < count; ++i) {
        const std::string_view word = shell::view(words[i]);
        if (word.starts_with('>')) return shell::fail(interp, "Try use \"exec <cmd>\" instead");
        if (!word.starts_with('-')) line.append(word).append(" ");
    }
    if (line.size() >= 256) return shell::fail(interp, "exec: command line is longer than 255 characters");

    tcl_io_flush();
    const int status = std::system(line.c_str());
    if (status == 0) return TCL_OK;
    if (WIFSIGNALED(status) && WTERMSIG(status) == SIGINT) platform::interrupt(); // it was meant for us as well
    Tcl_AddErrorInfo(interp, "exec command error");
    return TCL_ERROR;
}

int host_name(ClientData, Tcl_Interp* interp, int, Tcl_Obj* const[]) {
    Tcl_SetObjResult(interp, shell::text("DOS-machine"));
    return TCL_OK;
}

int poll_before_command(ClientData, Tcl_Interp*, int, const char*, Tcl_Command, int, Tcl_Obj* const[]) {
    host::poll();
    return TCL_OK;
}

// By the error's code: a script's own "can't read ..." may well be about a file.
bool failed_on_variable(Tcl_Interp* interp) {
    constexpr std::string_view codes[] = {"TCL LOOKUP VARNAME", "TCL LOOKUP ELEMENT", "TCL READ VARNAME",
                                          "TCL WRITE VARNAME",  "TCL UNSET VARNAME",  "TCL UPVAR"};
    const char* const code = Tcl_GetVar(interp, "errorCode", TCL_GLOBAL_ONLY);
    return code && std::ranges::any_of(codes, [&](auto start) { return std::string_view(code).starts_with(start); });
}

}

Tcl_Interp* shell::interpreter() { return the_interpreter; }

Tcl_Interp* shell::create_interpreter(const char* program) {
    Tcl_SetTimeProc(read_time, wait_time, nullptr);
    Tcl_FindExecutable(program);
    Tcl_SetSystemEncoding(nullptr, "utf-8"); // like the tool's own texts, whatever the locale
    mount_library();
    open_console();
    the_interpreter = Tcl_CreateInterp();
    ctrl_c = Tcl_AsyncCreate(handle_ctrl_c, nullptr);
    platform::catch_interrupt(mark_ctrl_c);
    return the_interpreter;
}

int shell::init_interpreter(Tcl_Interp* interp) {
    const std::string folder(library_folder);
    Tcl_SetVar2(interp, "tcl_library", nullptr, folder.c_str(), TCL_GLOBAL_ONLY);
    Tcl_Obj* const encodings = text(folder + "/encoding");
    Tcl_SetEncodingSearchPath(Tcl_NewListObj(1, &encodings));
    Tcl_SetVar2(interp, "tcl_pkgPath", nullptr, "", TCL_GLOBAL_ONLY); // no packages that the host happens to have
    if (Tcl_Init(interp) != TCL_OK) return TCL_ERROR;
    if (run(interp, {"::tcl::tm::path", "add", folder + "/tcl8"}) != TCL_OK) return TCL_ERROR;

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

    Tcl_Obj* const list = Tcl_GetObjResult(interp);
    Tcl_IncrRefCount(list);
    int count = 0;
    Tcl_Obj** names = nullptr;
    Tcl_ListObjGetElements(nullptr, list, &count, &names);
    for (int i = 0; i < count; ++i) {
        if (view(names[i]).starts_with("std")) continue; // we may be inside a call of the console
        Tcl_Channel file = Tcl_GetChannel(interp, Tcl_GetString(names[i]), nullptr);
        if (file) Tcl_UnregisterChannel(interp, file);
    }
    Tcl_DecrRefCount(list);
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
