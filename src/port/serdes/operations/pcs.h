// The PCS of a SerDes core: its register fields, and short register sequences that several operations need.
#pragma once
#include "port/serdes/family.h"

namespace serdes {

// clang-format off
namespace reg {

// These registers exist once for the whole core.
constexpr bits phy_id2         = pcs(2),              phy_id3          = pcs(3);
constexpr bits single_port     = pcs(0x9000, 3),      port_mode        = pcs(0x9000, 6, 4);
constexpr bits fast_vco        = pcs(0x9000, 1),      ref_clock        = pcs(0x9000, 9, 7);
constexpr bits lane_swap       = pcs(0x9003, 7, 0); // model 21 has a field for each direction instead
constexpr bits tx_lane_swap    = pcs(0x9200, 7, 0),   rx_lane_swap     = pcs(0x9225, 7, 0);
constexpr bits main0_bit11     = pcs(0x9003, 11);
constexpr bits serdes_id       = pcs(0x900E),         model            = pcs(0x900E, 5, 0);
constexpr bits technology      = pcs(0x900E, 8, 6),   revision         = pcs(0x900E, 15, 14);
constexpr bits pmd_core_resets = pcs(0x9010);

// These registers exist once for each lane.
constexpr bits pmd_lane_resets = pcs(0xC010, 1, 0),   pmd_looped       = pcs(0xC010, 8);
constexpr bits pmd_locked      = pcs(0xC012, 0),      pmd_overrides    = pcs(0xC014);
constexpr bits speed_id        = pcs(0xC050, 7, 0),   speed_runs       = pcs(0xC050, 8);
constexpr bits speed_done      = pcs(0xC051, 1),      final_speed_id   = pcs(0xC070, 15, 8);
constexpr bits mode_select     = pcs(0xC055, 4, 3);
constexpr bits tx_enabled      = pcs(0xC113, 0),      tx_released      = pcs(0xC113, 1);
constexpr bits tx_rs_fec       = pcs(0xC115, 11, 9),  rx_rs_fec        = pcs(0xC130, 4, 2);
constexpr bits rx_option2      = pcs(0xC133, 14),     rx_released      = pcs(0xC137, 0);
constexpr bits tx_base_r_fec   = pcs(0xC113, 10),     tx_codec         = pcs(0xC111, 12, 10);
constexpr bits without_pcs     = pcs(0xC058, 0),      rx_codec         = pcs(0xC134);

}
// clang-format on

constexpr uint32_t rs_fec_25g = 5; // the value of tx_rs_fec and rx_rs_fec for 25G

// Whether the core is of model 21, whose registers differ from those of model 20. All Qscf16 cores are of model 21.
bool is_model_21(const lanes& on);

void pulse(const lanes& on, bits field);       // clears all bits of the field, then sets them
void speed_start(const phy& port, uint8_t id); // starts a speed, and waits until it runs
void speed_restart_if_running(const phy& port);

// If one port of a core runs at 25G, the PLL runs at the rate for 25G. A port at 10G then needs other settings than
// usual. They are in two sets of registers, one for autonegotiation and one for a forced speed.
enum override_set : uint16_t { for_autoneg = 1, for_forced_speed = 2 };
void speed_override_set(const phy& port, override_set set, bool enable);

void port_mode_update(const lanes& on); // finds the port by the lane mask
void port_mode_set(const lanes& on, placement port);
void pll_change_announce(const phy& port);
void fast_vco_update(const phy& port);

enum class tx_action { reset, traffic_on, traffic_off, start, stop };
void tx_lane_ctrl_set(const lanes& on, tx_action action);

void mode_select_write(const lanes& on, uint32_t fec_word); // for autonegotiation by software, on model 21

bits pcs_bypassed(const lanes& on);
void pcs_training_set(const phy& port, bool enable);
void field_override_set(const lanes& on, uint16_t type, uint16_t value);

// The field SWAP stores a lane map with two bits for each lane.
void lane_swap_set(const lanes& on, bits swap, std::span<const uint32_t> map);
std::array<uint32_t, PHYHUB_MAX_LANES> lane_swap_get(const lanes& on, bits swap);
bits rx_lane_swap_of(const lanes& on);

// MODES is a register with a clock mode for each physical lane. Returns the field that holds the clock mode of the
// port's lane.
bits clock_mode_of(const phy& port, uint16_t modes);

void an_timers_init(const lanes& on);
// Clears the control word of the FEC and the counters of corrected errors, on all lanes.
void fec_state_clear(const lanes& on);

}
