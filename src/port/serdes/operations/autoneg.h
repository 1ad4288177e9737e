// Autonegotiation in the PCS of the Qscf generation: what its abilities, its control and its pages have in common.
#pragma once
#include "port/serdes/family.h"

namespace serdes {

// clang-format off
namespace reg {

constexpr bits an_restart     = pcs(0xC1C0, 0),     an_flags       = pcs(0xC1C0, 3, 2);
constexpr bits an_kinds       = pcs(0xC1C0, 10, 8), an_lanes       = pcs(0xC1C0, 12, 11);
constexpr bits an_cl73        = pcs(0xC1C0, 8),     an_next_pages  = pcs(0xC1C0, 10); // two of the kinds
constexpr bits an_error_timer = pcs(0x9251);
constexpr bits base_25g       = pcs(0xC1C8, 11, 0), base_25g_short = pcs(0xC1C9, 11, 0); // model 21

}
// clang-format on

struct pcs_an_control {
    uint32_t mode = 0, lanes_code = 0; // the mode reads as 0 while it is off
    bool enable = false, option = false;
    uint32_t flags = 0; // two bits; where both are set, only the lower reads back
};

// On the port's first lane.
void pcs_an_set(const phy& first, const pcs_an_control& control);
pcs_an_control pcs_an_get(const phy& first);

phyhub_autoneg_ability_t offerable(const phy& port, phyhub_autoneg_ability_t ability); // less what this core can't
void an_lane_config_write(const phy& port, const uc_lane_config& config);

}
