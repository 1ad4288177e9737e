#include "shell/console/log.h"
#include "host/host.h"
#include "shell/print.h"
#include "shell/util.h"
#include "shell/words.h"
#include <cerrno>
#include <cstdio>
#include <cstring>
#include <ctime>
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

template <bool with_traces> int open_log(Tcl_Interp*, shell::args words) {
    if (log_state.file) return shell::refuse("A log file " + log_state.name + " has been opened, close first\n");

    const std::string name(shell::view(words[0]));
    FILE* const file = std::fopen(name.c_str(), "ae");
    if (!file) return shell::refuse("can't open " + name + "\n");

    log_state = {file, name, time_of_day(), with_traces, false};
    tcl_io_log_write(format("\nLog open time: %s\n", std::ctime(&log_state.opened)));
    if (!log_state.file) return TCL_ERROR; // if even this line couldn't be written, the message was already printed

    for (Tcl_Obj* const word : words.subspan(1)) {
        if (formats::same_letters(shell::view(word), "-nopause")) {
            log_state.no_pause = true;
        } else {
            say("Illegal option %s\n", Tcl_GetString(word));
        }
    }
    return TCL_OK;
}

std::string duration(time_t seconds) {
    const time_t hours = seconds / 3600;
    return (hours < 100'000 ? std::to_string(hours) : "inf") + format(":%02ld:%02ld", seconds / 60 % 60, seconds % 60);
}

int close_log(Tcl_Interp*, shell::args) {
    const time_t end = time_of_day();
    tcl_io_log_write(format("\n%s%s\nLog close time: %s", duration_title, duration(end - log_state.opened).c_str(),
                            std::ctime(&end)));
    tcl_al_log_cleanup();
    return TCL_OK;
}

constexpr shell::option options[] = {
    {"open", open_log<false>, 1, shell::many, "log open ?filename?"},
    {"close", close_log, 0, 0, "too many arguments"},
    {"open_debug", open_log<true>, 1, shell::many, "log open_debug ?filename?"},
    {},
};

}

int tcl_al_log_cmd(ClientData, Tcl_Interp* interp, int argc, Tcl_Obj* const argv[]) {
    return shell::dispatch(interp, shell::arguments(argc, argv), options,
                           "option= open|open_debug|close|logerr|nologerr");
}

void tcl_al_log_cleanup() {
    const auto log = std::exchange(log_state, {});
    if (!log.file) return;
    const bool failed = std::ferror(log.file) != 0;
    if (std::fclose(log.file) == 0 && !failed) return;
    host::current().console.write_error("can't write " + log.name + ": " + std::strerror(errno) + "; log closed\n");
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
    if (std::fflush(log_state.file) != 0) tcl_al_log_cleanup();
}

void shell::log_test_time() { duration_title = "Total test time = "; }

bool shell::log_forbids_pause() { return log_state.no_pause; }

void shell::log_trace(std::string_view text) {
    if (log_state.traces) tcl_io_log_write(text);
}
