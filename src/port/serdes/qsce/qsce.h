// The operations of a qsce core that differ from the shared ones. Each has the name of its slot in phyhub_driver_t.
#pragma once
#include "port/serdes/operations/operations.h"
#include "port/serdes/operations/pcs.h"
#include "port/serdes/qsce/qsce_ids.h"
#include "port/serdes/qsce/qsce_pmd.h"

// At 100G and above, three cores form one port together: a gang. With one of the first four flags,
// phyhub_phy_interface_config_set does only that one step.
constexpr uint32_t QSCE_SET_GANG = 1 << 6, QSCE_SET_SPEED_ONLY = 1 << 7, QSCE_SET_MEDIA_ONLY = 1 << 8,
                   QSCE_SET_UNGANGED = 1 << 15;
constexpr uint32_t QSCE_SET_GANG_SWAPPED = 1 << 14; // cores B and C exchange their roles
constexpr uint32_t QSCE_SET_NO_RESTART = 1 << 9, QSCE_SET_TRAINING = 3 << 10;
constexpr uint32_t QSCE_SET_SCRAMBLED = 1 << 16, QSCE_SET_UNSCRAMBLED = 1 << 17;

// Modes of an interface: whether the core belongs to a gang, and which of the gang's three cores it is.
constexpr uint32_t QSCE_MODE_GANGED = 0x20, QSCE_MODE_CORE_A = 0x40, QSCE_MODE_CORE_B = 0x80, QSCE_MODE_CORE_C = 0x100;

// Flags of the autonegotiation control.
constexpr uint32_t QSCE_AN_FOLLOWER = 0x2; // another core of the gang negotiates for this one
constexpr uint32_t QSCE_AN_KEEP_MEDIA = 0x8, QSCE_AN_LANE_MODE = 0x200;

namespace serdes {

namespace qsce_reg {
constexpr bits gang_width = pcs(0x9005, 10, 9), gang_role = pcs(0x9005, 8, 7);
constexpr bits pll_is_66 = pcs(0x9000, 12);
constexpr bits lane_mode = pcs(0xC181, 9), cl73_code = pcs(0xC187, 10, 2);
}

// qsce_speeds.cpp
void qsce_phy_interface_config_set(const phy& port, uint32_t flags, const phyhub_phy_inf_config_t& config);

// qsce_interface.cpp
phyhub_phy_inf_config_t qsce_phy_interface_config_get(const phy& port, uint32_t ref_clock);
uint32_t qsce_oversampling(const lanes& on); // returns the whole part of the ratio

// qsce_abilities.cpp: what a port offers in autonegotiation. Clause 37 and clause 73 each have their own speeds, pause
// bits and FEC. The operations of the driver set the same pause bits and FEC for both clauses.
struct qsce_an_ability_t {
    phyhub_autoneg_ability_t cl37 = {}, cl73 = {};
};
void qsce_pcs_an_ability_set(const lanes& on, const qsce_an_ability_t& pages);
qsce_an_ability_t qsce_pcs_an_ability_get(const lanes& on);
qsce_an_ability_t qsce_pcs_an_remote_ability_get(const lanes& on);
void qsce_phy_autoneg_ability_set(const phy& port, const phyhub_autoneg_ability_t& ability);
phyhub_autoneg_ability_t qsce_phy_autoneg_ability_get(const phy& port);
phyhub_autoneg_ability_t qsce_phy_autoneg_remote_ability_get(const phy& port);

// qsce_autoneg.cpp
struct qsce_an_control_t {
    uint32_t mode = 0; // one of PHYHUB_AN_...; reads as 0 while autonegotiation is off
    uint32_t lanes_code = 0;
    bool enable = false, option = false, option2 = false;
    uint32_t flags = 0; // the values that follow; only one of them is read back
    static constexpr uint32_t lane_mode = 0x1, cl37_sgmii = 0x4, control_bit5 = 0x8, control_bit2 = 0x10,
                              control_bit3 = 0x20;
};
void qsce_pcs_an_set(const phy& first, const qsce_an_control_t& control);
qsce_an_control_t qsce_pcs_an_get(const lanes& on);
void qsce_phy_autoneg_set(const phy& port, const phyhub_autoneg_control_t& control);
phyhub_autoneg_state_t qsce_phy_autoneg_get(const phy& port);
void qsce_phy_status_clear(const phy& port, uint32_t type);
void qsce_pcs_an_timers_init(const lanes& on);

// qsce_overrides.cpp: sets fields that the PCS would otherwise set itself for each speed. A field has the type code
// that phy_pcs_userspeed_set uses for it.
// clang-format off
enum qsce_field : uint32_t {
    qsce_speed_id = 1, qsce_all_fields = 2, qsce_tx_scrambler = 5, qsce_rx_scrambler = 11, qsce_credit_period = 22,
    qsce_training = 27, qsce_last_of_slot = 28,
    qsce_rx_field, qsce_tx_fec, qsce_all_credits, // phy_pcs_userspeed_set has no codes for these
};
// clang-format on
void qsce_phy_pcs_userspeed_set(const phy& port, const phyhub_pcs_userspeed_t& request);
void qsce_pcs_field_override_set(const lanes& on, uint32_t type, uint32_t value);
void qsce_pcs_field_override_clear(const lanes& on, qsce_field type);
void qsce_pcs_speed_override_set(const lanes& on, uint32_t set, uint32_t type, uint32_t value);

}
