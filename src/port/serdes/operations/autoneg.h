// Autonegotiation in the PCS of a Qscf or Qscf16 core: what abilities.cpp, autoneg.cpp and pages.cpp share.
#pragma once
#include "port/serdes/family.h"

namespace serdes {

// clang-format off
namespace reg {

constexpr bits an_restart     = pcs(0xC1C0, 0),     an_flags       = pcs(0xC1C0, 3, 2);
constexpr bits an_kinds       = pcs(0xC1C0, 10, 8), an_lanes       = pcs(0xC1C0, 12, 11);
// These two fields are single bits of an_kinds.
constexpr bits an_cl73        = pcs(0xC1C0, 8),     an_next_pages  = pcs(0xC1C0, 10);
constexpr bits an_error_timer = pcs(0x9251);
// Only cores of model 21 have these two fields.
constexpr bits base_25g       = pcs(0xC1C8, 11, 0), base_25g_short = pcs(0xC1C9, 11, 0);

}
// clang-format on

struct pcs_an_control {
    uint32_t mode = 0, lanes_code = 0; // mode reads as 0 while autonegotiation is off
    bool enable = false, option = false;
    uint32_t flags = 0; // two bits; if both are set, only the lower one is read back
};

// FIRST must be the first lane of the port.
void pcs_an_set(const phy& first, const pcs_an_control& control);
pcs_an_control pcs_an_get(const phy& first);

// Returns ABILITY without the speeds and options that this core can't offer.
phyhub_autoneg_ability_t offerable(const phy& port, phyhub_autoneg_ability_t ability);
void an_lane_config_write(const phy& port, const uc_lane_config& config);

}
