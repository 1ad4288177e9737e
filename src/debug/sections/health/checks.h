// The parts of the health check. Each prints what is odd, and counts what is wrong.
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

// A register that tells an error with each of some bits.
struct error_bit {
    unsigned bit;
    const char* text;
};
uint32_t print_error_bits(reg latch, std::initializer_list<error_bit> bits);                // how many of them are set
void check_latch(findings& found, uint32_t address, std::initializer_list<error_bit> bits); // one error unless it is 0

// The register of a ring, a queue or a class, in a row of them.
inline reg nth(uint32_t first, uint32_t index) { return host_reg(first + 4 * index); }

// What the debug register DATA shows once SELECTOR has been given VALUE.
reg selected(uint32_t selector, uint32_t value, uint32_t data);

// Most blocks have a pair of registers through which they show one of their inner states.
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
