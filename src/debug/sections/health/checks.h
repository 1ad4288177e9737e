// The parts of the health check, `cdbg hwdiag`. Each part prints what is unusual, and counts what is an error.
#pragma once
#include "debug/sections/lines.h"

namespace debug {

struct findings {
    uint32_t errors = 0;

    template <class... Values> void error(format_for<sizeof...(Values)> format, const Values&... values) {
        print(format, values...);
        ++errors;
    }
};

// A bit that reports an error in a register, and the text that is printed if the bit is set.
struct error_bit {
    unsigned bit;
    const char* text;
};
// Reads the register at ADDRESS, and prints the text of each bit that is set. If the register isn't 0, this counts as
// one error, however many bits are set.
void check_latch(findings& found, uint32_t address, std::initializer_list<error_bit> bits);

// Returns the register for one ring, queue or class, from a row of registers that begins at FIRST.
inline reg nth(uint32_t first, uint32_t index) { return host_reg(first + 4 * index); }

// Writes VALUE to the register SELECTOR, and returns what the debug register DATA then shows.
reg selected(uint32_t selector, uint32_t value, uint32_t data);

// A pair of registers through which most blocks show their inner states, one at a time.
struct debug_port {
    static constexpr uint32_t enable = 1u << 31;
    uint32_t control, status;

    reg select(uint32_t state) const { return selected(control, enable | state, status); }
};

}

void hwdiag_pcie_pf_state(debug::findings& found);
void hwdiag_tx_rings(debug::findings& found);
void hwdiag_rx_rings(debug::findings& found);
void hwdiag_cmpl_rings(debug::findings& found);
void hwdiag_tx_mbuf(debug::findings& found);
void hwdiag_mbuf_leaks(debug::findings& found);
