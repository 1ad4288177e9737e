// Describes how the families of SerDes cores (qsce, Qscf and Qscf16) differ, apart from their PMDs (pmd.h). The
// operations that all families share (operations.h) read the differences from the record `family`. If an operation
// differs too much for that, the family has its own version of it in its driver's table.
#pragma once
#include "port/serdes/driver.h"
#include "port/serdes/operations/speeds.h"

namespace serdes {

inline constexpr uint8_t qscf_oui_flags[] = {15, 14, 13, 12};

// The register fields of the PCS that have another address in a qsce core than in other cores. The default values are
// the addresses in Qscf and Qscf16 cores. Fields with the same address in all cores are in pcs.h.
// clang-format off
struct pcs_layout {
    bits link_up        = pcs(0xC161, 1),      link_fault  = pcs(0xC160, 2);
    bits master_lane    = pcs(0x9000, 15, 14), pll_changed = pcs(0x9003, 8);
    bits rx_option      = pcs(0xC130, 0);
    bits an_done        = pcs(0xC1E9, 15),     oui_flags   = pcs(0xC1C6);
    std::span<const uint8_t> oui_flag_bits = qscf_oui_flags;
    std::optional<bits> pmd_power_down = pcs(0xC010, 3, 2);
    std::optional<bits> loader_gate = {}; // set while the caller's own loader writes the microcode

    bits loopback_lanes = pcs(0x9009, 3, 0);
    uint16_t loopback_overrides = 0x23; // PMD status bits that are overridden, because a loopback has no signal
    bool loopback_restarts_speed = true; // if false, only the receiver is restarted
};
// clang-format on

// The tables and functions by which a Qscf or Qscf16 core finds and sets a speed.
struct speed_selection {
    // The rows of these three tables are searched before the rows that all families share (speeds.cpp).
    std::span<const speed_rule> rules;
    std::span<const speed_clocking> clockings;
    std::span<const rate_exception> rates;
    bool takes_pll_override = false;
    bool raw_keeps_bypass = false;
    int unknown_raw_rate;
    // Prepares a new speed, if this family needs more steps than the others. It is called before the setting of the PLL
    // is checked.
    void (*prepare)(const phy&, const phyhub_phy_inf_config_t&, speed_choice&);
    uint32_t (*pll_multiplier)(const phy&);
    void (*change_pll)(const phy&, uint32_t ref_clock, uint32_t multiplier);
    std::span<const step> before_start = {};
};

struct fec_quirks {
    int wide_25g_refusal;        // the error code for 25G RS FEC on a port of several lanes
    uint32_t ambiguous_revision; // a core of this revision reports 25G RS FEC like other RS FEC
};

struct autoneg_quirks {
    uint32_t refused_flags;
    uint32_t more_speeds;             // the speeds that the core can offer in next pages
    bool rs_fec_at_any_speed = false; // if false, the base page requests RS FEC only with 100G
    bool partner_always_fec_able = false;
    bool starts_speed_before_off = false;
    // The speed ids that result if both sides offer 25G and software exchanges the pages of the autonegotiation.
    speed_id full_25g, short_25g, oui_25g_cable;
};

struct family {
    const char* name;
    const pmd_family& pmd;
    pcs_layout layout = {};
    std::array<uint8_t, 2> models; // the model numbers in the core's SerDes id
    uint8_t technology;
    uint32_t (*version)(uint32_t serdes_id);

    // One more flag of the core's configuration word that the driver may set, or null if there is none.
    uint32_t uc_core_config::*core_option = nullptr;
    phyhub_phy_tx_t media_tx;
    uint32_t dfe_taps;
    bool phy_init_clears_lanes = true; // phy_init resets the configuration of the lanes
    std::span<const step> after_phy_init = {};

    // These three members are only for Qscf and Qscf16. Cores of the family qsce have their own operations for speeds,
    // FEC and autonegotiation.
    speed_selection speed = {};
    fec_quirks fec = {};
    autoneg_quirks an = {};
};

extern const family qsce, qscf, qscf16;

}
