#include "platform/interrupt.h"
#include <csignal>

namespace platform {

namespace {

volatile std::sig_atomic_t pressed = 0;
void (*mark_interrupt)() = nullptr;

}

void on_interrupt(void (*mark)()) { mark_interrupt = mark; }

bool interrupted() { return pressed != 0; }

void interrupt() {
    if (pressed) return;
    pressed = 1;
    if (mark_interrupt) mark_interrupt();
}

}
