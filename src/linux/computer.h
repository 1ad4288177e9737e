// The computer on which the tool runs on Linux. Its terminal is real. Its time, its memory for DMA and its adapters are
// simulated. TDWX_BOARD names the adapters.
#pragma once
#include "adapter/clock.h"
#include "adapter/slots.h"
#include "linux/process.h"
#include "linux/simulated_memory.h"
#include "linux/terminal.h"
#include <ctime>
#include <utility>

namespace platform {

// The terminal, where Enter also changes the simulated boards: if Enter is the first key after the tool has asked for
// the next board, this Enter replaces all boards.
class Operator : public Terminal {
public:
    Operator(adapter::Clock& clock, adapter::Slots& all) : Terminal(clock), slots(all) {}

    bool write(std::string_view text) override {
        asked = asked || text.find("after the next DUT is swapped-in") != text.npos;
        return Terminal::write(text);
    }
    int key() override {
        const int pressed = Terminal::key();
        if (std::exchange(asked, false) && (pressed == '\r' || pressed == '\n')) slots.change_boards();
        return pressed;
    }

private:
    adapter::Slots& slots;
    bool asked = false;
};

struct Computer {
    Computer() { slots.plug_into(host.functions, host.serial); }

    adapter::Clock clock{static_cast<uint64_t>(std::time(nullptr)) * 1'000'000'000};
    SimulatedMemory memory{512 << 20};
    adapter::Slots slots{clock, memory};
    Operator console{clock, slots};
    Process system;
    Host host{clock, memory, console, system};
};

}
