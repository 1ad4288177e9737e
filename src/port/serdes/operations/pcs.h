// The PCS of a core: its fields, and the small sequences that several operations need.
#pragma once
#include "port/serdes/family.h"

namespace serdes {

// clang-format off
namespace reg {

// One for the core.
constexpr bits phy_id2         = pcs(2),              phy_id3          = pcs(3);
constexpr bits single_port     = pcs(0x9000, 3),      port_mode        = pcs(0x9000, 6, 4);
constexpr bits fast_vco        = pcs(0x9000, 1),      ref_clock        = pcs(0x9000, 9, 7);
constexpr bits lane_swap       = pcs(0x9003, 7, 0); // model 20; later ones have one for each direction
constexpr bits tx_lane_swap    = pcs(0x9200, 7, 0),   rx_lane_swap     = pcs(0x9225, 7, 0);
constexpr bits main0_bit11     = pcs(0x9003, 11);
constexpr bits serdes_id       = pcs(0x900E),         model            = pcs(0x900E, 5, 0);
constexpr bits technology      = pcs(0x900E, 8, 6),   revision         = pcs(0x900E, 15, 14);
constexpr bits pmd_core_resets = pcs(0x9010);

// One for each lane.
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

constexpr uint32_t rs_fec_25g = 5; // in the two fields of the RS FEC

bool is_model_21(const lanes& on); // the second layout of the registers, and the only one of Qscf16

void pulse(const lanes& on, bits field);       // all its bits low, then high
void speed_start(const phy& port, uint8_t id); // and waits until it runs
void speed_restart_if_running(const phy& port);

// The two sets of registers that let 10G run from the PLL of 25G.
enum override_set : uint16_t { for_autoneg = 1, for_forced_speed = 2 };
void speed_override_set(const phy& port, override_set set, bool enable);

void port_mode_update(const lanes& on); // by the lane mask
void port_mode_set(const lanes& on, placement port);
void pll_change_announce(const phy& port);
void fast_vco_update(const phy& port);

enum class tx_action { reset, traffic_on, traffic_off, start, stop };
void tx_lane_ctrl_set(const lanes& on, tx_action action);

void mode_select_write(const lanes& on, uint32_t fec_word); // after a negotiation by software, on model 21

bits pcs_bypassed(const lanes& on);
void pcs_training_set(const phy& port, bool enable);
void field_override_set(const lanes& on, uint16_t type, uint16_t value);

// A lane map is a list of lanes, two bits each.
void lane_swap_set(const lanes& on, bits swap, std::span<const uint32_t> map);
std::array<uint32_t, PHYHUB_MAX_LANES> lane_swap_get(const lanes& on, bits swap);
bits rx_lane_swap_of(const lanes& on);

bits clock_mode_of(const phy& port, uint16_t modes); // in that register, by the physical lane

void an_timers_init(const lanes& on);
void fec_state_clear(const lanes& on); // the FEC's control word and the counts of corrected errors, of all lanes

}
