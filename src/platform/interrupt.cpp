#include "platform/interrupt.h"
#include <csignal>

namespace platform {

namespace {

volatile std::sig_atomic_t pressed = 0;
void (*mark_interrupt)() = nullptr;

}

void catch_interrupt(void (*mark)()) {
    mark_interrupt = mark;

    struct sigaction action = {};
    action.sa_handler = [](int) { interrupt(); };
    sigaction(SIGINT, &action, nullptr); // without SA_RESTART: a read that waits for a key must end
}

bool interrupted() { return pressed != 0; }

void interrupt() {
    if (pressed) return;
    pressed = 1;
    if (mark_interrupt) mark_interrupt();
}

}
