#include "platform/interrupt.h"
#include <cerrno>
#include <csignal>
#include <fcntl.h>

namespace platform {

namespace {

volatile std::sig_atomic_t pressed = 0;
void (*mark_interrupt)() = nullptr;

// Makes all files that the process itself has opened non-blocking. Otherwise Tcl would repeat a read or write that
// Ctrl-C has interrupted, and a pipe without a writer would hold the tool for ever. The files that the process opened
// are known by their close-on-exec flag. All others are shared with the caller, and stay as they are.
void stop_waiting_for_files() {
    constexpr int usual_limit = 1024;

    const int error = errno;
    for (int file = 0; file < usual_limit; ++file) {
        if (fcntl(file, F_GETFD) == FD_CLOEXEC) fcntl(file, F_SETFL, fcntl(file, F_GETFL) | O_NONBLOCK);
    }
    errno = error;
}

}

void catch_interrupt(void (*mark)()) {
    mark_interrupt = mark;

    struct sigaction action = {};
    action.sa_handler = [](int) {
        interrupt();
        stop_waiting_for_files();
    };
    sigaction(SIGINT, &action, nullptr); // without SA_RESTART, so that a read which waits for a key ends
}

bool interrupted() { return pressed != 0; }

void interrupt() {
    if (pressed) return;
    pressed = 1;
    if (mark_interrupt) mark_interrupt();
}

void hold_endings(bool held) {
    static sigset_t usual;
    sigset_t endings;
    sigemptyset(&endings);
    sigaddset(&endings, SIGTERM);
    sigaddset(&endings, SIGHUP);
    sigaddset(&endings, SIGTSTP);
    if (held) {
        sigprocmask(SIG_BLOCK, &endings, &usual);
    } else {
        sigprocmask(SIG_SETMASK, &usual, nullptr);
    }
}

}
