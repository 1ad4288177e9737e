// The two generations of SerDes cores: where their registers lie, and what their speeds need.
#pragma once
#include <bit>
#include <cstdint>
#include <span>

namespace adapter::serdes {

class Registers;
struct Kind;

enum Device : uint8_t { pcs, pmd };

struct Field {
    Device of;
    uint16_t reg, mask;

    uint16_t get(uint16_t word) const { return static_cast<uint16_t>((word & mask) >> std::countr_zero(mask)); }
    uint16_t put(uint16_t word, uint32_t value) const { // the word with this value in the field
        return static_cast<uint16_t>((word & ~mask) | (value << std::countr_zero(mask) & mask));
    }
};

// What a speed id needs. The VCO is given as a multiple of the usual reference clock; any clock may produce it.
constexpr double usual_reference_mhz = 156.25;
struct Need {
    uint8_t id, lanes;
    uint32_t mbps;
    uint8_t vco, osr_mode;
    uint8_t ids = 1; // in a row, for its media
};

struct Ability {
    uint8_t id, lanes;
    uint32_t mbps;
    Field advertised;
    uint32_t offered; // in the partner's two pages, the first in the low half
};

struct Design {
    uint16_t model, identity; // the core's status and its lane count follow that register
    uint16_t signal, locked;
    Field core_released, heartbeat, pll_fractional, osr_mode, osr_forced, rx_forced, pmd_loopback;
    bool (*is_shared)(uint16_t pmd_register);
    void (*after_write)(Registers&, uint8_t lane, uint16_t pmd_register) = nullptr;

    double (*multiplier)(Registers&, const Kind&); // of the PLL
    std::span<const double> oversampling;          // by mode; 0: there is none
    double (*vco_mhz)(const Kind&, uint16_t core_word);
    double vco_step_mhz;

    bool has_block_window; // on the microcontroller's RAM
    uint16_t command, core_variables, lane_bytes, stopped_variable;

    Field link_up, link_fault, pcs_loopbacks, an_done, partner_pause;
    uint16_t an_control, partner_pages[2];
    std::span<const Need> needs;
    std::span<const Ability> abilities; // best first
};

extern const Design qsce_design, qscf_design;

}
