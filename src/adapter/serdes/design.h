// The two generations of SerDes cores: the addresses of their registers, and the settings that each speed needs.
#pragma once
#include <bit>
#include <cstdint>
#include <span>

namespace adapter::serdes {

class Registers;
struct Kind;

enum Device : uint8_t { pcs, pmd };

// A field of a 16-bit register. MASK has the field's bits.
struct Field {
    Device of;
    uint16_t reg, mask;

    uint16_t get(uint16_t word) const { return static_cast<uint16_t>((word & mask) >> std::countr_zero(mask)); }
    uint16_t put(uint16_t word, uint32_t value) const { // returns WORD with VALUE in this field
        return static_cast<uint16_t>((word & ~mask) | (value << std::countr_zero(mask) & mask));
    }
};

// The settings that a driver must choose for a speed id, the number that stands for a speed. `vco` is the frequency of
// the VCO, the core's oscillator, as a multiple of the usual reference clock. With another reference clock, the VCO
// must reach the same frequency.
constexpr double usual_reference_mhz = 156.25;
struct Need {
    uint8_t id, lanes;
    uint32_t mbps;
    uint8_t vco, osr_mode;
    uint8_t ids = 1; // how many ids, from `id` on, have these settings; they differ only in the type of cable
};

// A speed that a port can offer to the link partner in autonegotiation.
struct Ability {
    uint8_t id, lanes;
    uint32_t mbps;
    Field advertised;
    uint32_t offered; // bits in the partner's two pages; the first page is the low half
};

struct Design {
    uint16_t model, identity; // `identity`: the register that holds the model
    uint16_t signal, locked;
    Field core_released, heartbeat, pll_fractional, osr_mode, osr_forced, rx_forced, pmd_loopback;
    bool (*is_shared)(uint16_t pmd_register);
    void (*after_write)(Registers&, uint8_t lane, uint16_t pmd_register) = nullptr;

    double (*multiplier)(Registers&, const Kind&); // of the PLL
    std::span<const double> oversampling;          // by mode; 0 if there is no such mode
    double (*vco_mhz)(const Kind&, uint16_t core_word);
    double vco_step_mhz;

    bool has_block_window; // whether the microcontroller's RAM has the older window, which takes blocks
    uint16_t command, core_variables, lane_bytes, stopped_variable;

    Field link_up, link_fault, pcs_loopbacks, an_done, partner_pause;
    uint16_t an_control, partner_pages[2];
    std::span<const Need> needs;
    std::span<const Ability> abilities; // the best first
};

extern const Design qsce_design, qscf_design;

}
