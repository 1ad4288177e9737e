#include "shell/console/log.h"
#include "host/host.h"
#include "shell/print.h"
#include <cerrno>
#include <cstdio>
#include <cstring>
#include <ctime>
#include <strings.h>
#include <utility>

const char tcl_al_log_usage[] = "Opens a log file and starts logging the display to this file\n\n"
                                "Usage: log open|open_debug <logfile>\n"
                                "       log close\n";

namespace {

struct {
    FILE* file = nullptr;
    std::string name;
    time_t opened = 0;
    bool traces = false, no_pause = false;
} log_state;

const char* duration_title = "Duration: \t";

time_t now() { return static_cast<time_t>(host::current().clock.now() / 1'000'000'000); }

int open_log(Tcl_Interp* interp, int count, Tcl_Obj* const words[], bool traces) {
    if (count < 3) {
        Tcl_WrongNumArgs(interp, 2, words, "?filename?");
        return TCL_ERROR;
    }
    if (log_state.file) {
        say("A log file %s has been opened, close first\n", log_state.name.c_str());
        return TCL_ERROR;
    }

    const char* const name = Tcl_GetString(words[2]);
    FILE* const file = std::fopen(name, "ae");
    if (!file) {
        say("can't open %s\n", name);
        return TCL_ERROR;
    }
    log_state = {file, name, now(), traces, false};
    tcl_io_log_write(std::string("\nLog open time: ") + std::ctime(&log_state.opened) + "\n");
    if (!log_state.file) return TCL_ERROR; // it took not even this, and has said why

    for (int i = 3; i < count; ++i) {
        const char* const word = Tcl_GetString(words[i]);
        if (strcasecmp(word, "-nopause") == 0) {
            log_state.no_pause = true;
        } else {
            say("Illegal option %s\n", word);
        }
    }
    return TCL_OK;
}

int close_log(Tcl_Interp* interp, int count) {
    if (count > 2) return shell::fail_args(interp, "too many arguments");
    if (!log_state.file) return TCL_OK;

    const time_t end = now(), seconds = end - log_state.opened, hours = seconds / 3600;
    char duration[64];
    std::snprintf(duration, sizeof duration, "\n%s%s:%02d:%02d\n", duration_title,
                  hours < 100'000 ? std::to_string(hours).c_str() : "inf", static_cast<int>(seconds / 60 % 60),
                  static_cast<int>(seconds % 60));
    tcl_io_log_write(std::string(duration) + "Log close time: " + std::ctime(&end));
    tcl_al_log_cleanup();
    return TCL_OK;
}

}

int tcl_al_log_cmd(ClientData, Tcl_Interp* interp, int count, Tcl_Obj* const words[]) {
    static const char* const options[] = {"open", "close", "open_debug", nullptr};
    enum { open, close, open_debug };
    int option;
    if (count < 2) return shell::fail_args(interp, "option= open|open_debug|close|logerr|nologerr");
    if (Tcl_GetIndexFromObj(interp, words[1], options, "option", TCL_EXACT, &option) != TCL_OK) return TCL_ERROR;
    if (option == close) return close_log(interp, count);
    return open_log(interp, count, words, option == open_debug);
}

void tcl_al_log_cleanup() {
    if (log_state.file) std::fclose(log_state.file);
    log_state = {};
}

void tcl_io_log_write(std::string_view text) {
    if (!log_state.file) return;

    std::string copy;
    for (const char c : text) {
        if (c == '\b') {
            if (!copy.empty()) copy.pop_back();
        } else if (c != '\r') {
            copy += c;
        }
    }
    std::fwrite(copy.data(), 1, copy.size(), log_state.file);
    if (std::fflush(log_state.file) == 0) return;

    const std::string message = "can't write " + log_state.name + ": " + std::strerror(errno) + "; log closed\n";
    tcl_al_log_cleanup();
    host::current().console.write_error(message);
}

void shell::log_test_time() { duration_title = "Total test time = "; }

bool shell::log_forbids_pause() { return log_state.no_pause; }

shell::without_pauses::without_pauses() : before(std::exchange(log_state.no_pause, true)) {}

shell::without_pauses::~without_pauses() { log_state.no_pause = before; }

void shell::log_trace(std::string_view text) {
    if (log_state.traces) tcl_io_log_write(text);
}
