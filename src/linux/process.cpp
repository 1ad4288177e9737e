#include "linux/process.h"
#include "platform/interrupt.h"
#include <cerrno>
#include <csignal>
#include <cstdlib>
#include <cstring>
#include <fcntl.h>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

namespace platform {

namespace {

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

void Process::catch_ctrl_c() {
    struct sigaction action = {};
    action.sa_handler = [](int) {
        interrupt();
        stop_waiting_for_files();
    };
    sigaction(SIGINT, &action, nullptr); // without SA_RESTART, so that a read which waits for a key ends
}

void Process::hold_endings(bool held) {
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

bool Process::run_line(const std::string& line) {
    const int status = std::system(line.c_str());
    if (WIFSIGNALED(status) && WTERMSIG(status) == SIGINT) interrupt(); // Ctrl-C was meant for the tool too
    return status == 0;
}

std::string Process::run_program(std::span<const std::string> words, const std::string& log) {
    std::vector<char*> arguments;
    for (const std::string& word : words) arguments.push_back(const_cast<char*>(word.c_str()));
    arguments.push_back(nullptr);

    posix_spawn_file_actions_t files;
    posix_spawn_file_actions_init(&files);
    posix_spawn_file_actions_addopen(&files, STDIN_FILENO, "/dev/null", O_RDONLY, 0);
    posix_spawn_file_actions_addopen(&files, STDOUT_FILENO, log.c_str(), O_WRONLY | O_CREAT | O_TRUNC, 0666);
    posix_spawn_file_actions_adddup2(&files, STDOUT_FILENO, STDERR_FILENO);
    pid_t child;
    const int error = posix_spawn(&child, arguments[0], &files, nullptr, arguments.data(), environ);
    posix_spawn_file_actions_destroy(&files);
    if (error != 0) return "can't run " + words[0] + ": " + std::strerror(error);

    int status;
    if (waitpid(child, &status, 0) == child && status == 0) return "";
    return words[0] + " failed: see " + log;
}

}
