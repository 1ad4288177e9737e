// What tells one family of SerDes cores from another, on the side of the PCS and the driver. The operations of
// operations.h go by this record; what is too different for data is a slot of the family's own in its driver table.
#pragma once
#include "port/serdes/driver.h"
#include "port/serdes/operations/speeds.h"

namespace serdes {

inline constexpr uint8_t qscf_oui_flags[] = {15, 14, 13, 12};

// The PCS fields that lie elsewhere in qsce. The values here are those of the Qscf generation; the rest is in pcs.h.
// clang-format off
struct pcs_layout {
    bits link_up        = pcs(0xC161, 1),      link_fault  = pcs(0xC160, 2);
    bits master_lane    = pcs(0x9000, 15, 14), pll_changed = pcs(0x9003, 8);
    bits rx_option      = pcs(0xC130, 0);
    bits an_done        = pcs(0xC1E9, 15),     oui_flags   = pcs(0xC1C6);
    std::span<const uint8_t> oui_flag_bits = qscf_oui_flags;
    std::optional<bits> pmd_power_down = pcs(0xC010, 3, 2);
    std::optional<bits> loader_gate = {}; // lets an external loader through to the PMD

    bits loopback_lanes = pcs(0x9009, 3, 0);
    uint16_t loopback_overrides = 0x23; // of the PMD's status: it has no signal to lock on
    bool loopback_restarts_speed = true; // else the receiver
};
// clang-format on

// How the Qscf generation finds and sets a speed.
struct speed_selection {
    // These three come before the rows that all families have.
    std::span<const speed_rule> rules;
    std::span<const speed_clocking> clockings;
    std::span<const rate_exception> rates;
    bool takes_pll_override = false;
    bool raw_keeps_bypass = false;
    int unknown_raw_rate;
    // The family's own share of a new speed, before the PLL is looked at.
    void (*prepare)(const phy&, const phyhub_phy_inf_config_t&, speed_choice&);
    uint32_t (*pll_multiplier)(const phy&);
    void (*change_pll)(const phy&, uint32_t ref_clock, uint32_t multiplier);
    std::span<const step> before_start = {};
};

struct fec_quirks {
    int wide_25g_refusal;        // the FEC of 25G on a port of several lanes
    uint32_t ambiguous_revision; // whose status shows that FEC like the ordinary RS
};

struct autoneg_quirks {
    uint32_t refused_flags;
    uint32_t more_speeds;             // those that it can offer in next pages
    bool rs_fec_at_any_speed = false; // else the base page asks for it only with 100G
    bool partner_always_fec_able = false;
    bool starts_speed_before_off = false;
    speed_id full_25g, short_25g, oui_25g_cable; // what a software exchange resolves these offers to
};

struct family {
    const char* name;
    const pmd_family& pmd;
    pcs_layout layout = {};
    std::array<uint8_t, 2> models; // by the SerDes id
    uint8_t technology;
    uint32_t (*version)(uint32_t serdes_id);

    uint32_t uc_core_config::*core_option = nullptr; // the one flag of the core's word that the driver may set
    phyhub_phy_tx_t media_tx;
    uint32_t dfe_taps;
    bool phy_init_clears_lanes = true; // their configuration words
    std::span<const step> after_phy_init = {};

    // qsce has operations of its own for these.
    speed_selection speed = {};
    fec_quirks fec = {};
    autoneg_quirks an = {};
};

extern const family qsce, qscf, qscf16;

}
