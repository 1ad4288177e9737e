// The operations that the families of SerDes cores share. Each has the name of its slot in phyhub_driver_t.
#pragma once
#include "port/serdes/family.h"

namespace serdes {

// core.cpp
bool core_identify(const phy& core, uint32_t phy_ids);
phyhub_core_info_t core_info_get(const phy& core);
void core_lane_map_set(const phy& core, const phyhub_lane_map_t& map);
phyhub_lane_map_t core_lane_map_get(const phy& core);
void core_reset_get(const phy& core, uint32_t mode);
void phy_firmware_core_config_set(const phy& port, const uc_core_config& config);
uc_core_config phy_firmware_core_config_get(const phy& port);
void phy_firmware_lane_config_set(const phy& port, const uc_lane_config& config);
uc_lane_config phy_firmware_lane_config_get(const phy& port);
void phy_init(const phy& port, const phyhub_phy_init_config_t& config);
uint32_t phy_link_status_get(const phy& port);
uint32_t phy_reg_read(const phy& port, uint32_t address);
void phy_reg_write(const phy& port, uint32_t address, uint32_t value);

// Parts of the operations in core.cpp that other files use too.
bool runs_pass1(const phyhub_core_init_config_t& config);
bool runs_pass2(const phyhub_core_init_config_t& config);
bool lane_map_check(const phy& core, const phyhub_lane_map_t& map); // whether the map has four lanes, each from 0 to 3
bool writes_disabled(const lanes& on);
void loader_call(const phy& core, const phyhub_core_init_config_t& config);
void firmware_load(const phy& core, const phyhub_core_init_config_t& config);
void lane_config_write(const phy& port, const uc_lane_config& config); // each lane then is in reset or runs, as before
// Holds all lanes in reset, writes their configuration, and releases them.
void lane_config_apply(const phy& port, const uc_lane_config& config);
void lanes_init(const phy& port, const phyhub_polarity_t& polarity, std::span<const phyhub_phy_tx_t> tx);

// Whether the core already runs microcode that is undamaged and can be kept. If not, the microcontroller is held in
// reset.
bool firmware_keep(const phy& core, const phyhub_core_init_config_t& config);

// interface.cpp
void phy_interface_config_set(const phy& port, uint32_t flags, const phyhub_phy_inf_config_t& config);
phyhub_phy_inf_config_t phy_interface_config_get(const phy& port, uint32_t ref_clock);
interface_rate running_interface(const phy& port, uint32_t ref_clock);

// lane_ops.cpp
void phy_polarity_set(const phy& port, const phyhub_polarity_t& polarity);
phyhub_polarity_t phy_polarity_get(const phy& port);
void phy_tx_set(const phy& port, const phyhub_phy_tx_t& tx);
phyhub_phy_tx_t phy_tx_get(const phy& port);
phyhub_phy_tx_t phy_media_type_tx_get(const phy& port, uint32_t media);
void phy_tx_pi_freq_override_set(const phy& port, bool enable, int32_t value);
int32_t phy_tx_pi_freq_override_get(const phy& port);
void phy_rx_set(const phy& port, const phyhub_phy_rx_t& rx); // leaves the lanes' adaptation stopped
phyhub_phy_rx_t phy_rx_get(const phy& port, bool resume);
void phy_rx_restart(const phy& port);
void phy_rx_adaptation_resume(const phy& port);
int32_t phy_rx_ppm_get(const phy& port);
uint32_t phy_rx_pmd_locked_get(const phy& port);
uint32_t phy_rx_signal_detect_get(const phy& port);
uint32_t phy_eye_margin_est_get(const phy& port, uint32_t side);
void phy_power_set(const phy& port, const phyhub_phy_power_t& power);
phyhub_phy_power_t phy_power_get(const phy& port);
void phy_tx_lane_control_set(const phy& port, uint32_t action);
uint32_t phy_tx_lane_control_get(const phy& port);
void phy_rx_lane_control_set(const phy& port, uint32_t action);
uint32_t phy_rx_lane_control_get(const phy& port);
void phy_loopback_set(const phy& port, uint32_t type, bool enable);
uint32_t phy_loopback_get(const phy& port, uint32_t type);

// The members of phyhub_phy_tx_t, in the order of the PMD's selectors tx_...
constexpr int16_t phyhub_phy_tx_t::*tx_values[] = {
    &phyhub_phy_tx_t::pre,   &phyhub_phy_tx_t::main,      &phyhub_phy_tx_t::post,       &phyhub_phy_tx_t::post2,
    &phyhub_phy_tx_t::post3, &phyhub_phy_tx_t::amplitude, &phyhub_phy_tx_t::driver_mode};
// Writes the transmitter's settings that TX contains, in the order of their selectors, up to LAST_SELECTOR.
void tx_values_write(const phy& port, const phyhub_phy_tx_t& tx, uint32_t last_selector);
phyhub_phy_tx_t tx_values_read(const phy& port);
phyhub_phy_rx_t rx_values_read(const phy& port, uint32_t dfe_taps);
bool is_squelched(const phy& port, bits squelch);
// DIRECTION is PHYHUB_RESET_HOLD, PHYHUB_RESET_RELEASE or PHYHUB_RESET_PULSE.
void reset_apply(const lanes& on, bits released, uint32_t direction);

// pcs_ops.cpp
void phy_fec_enable_set(const phy& port, uint32_t word);
uint32_t phy_fec_enable_get(const phy& port, uint32_t word);
void phy_pcs_codec_set(const phy& port, uint32_t mode);
uint32_t phy_pcs_codec_get(const phy& port);
void phy_pcs_mode_select_set(const phy& port, uint32_t mode);
uint32_t phy_pcs_mode_select_get(const phy& port);
void phy_rx_pcs_option_set(const phy& port, uint32_t word);
uint32_t phy_rx_pcs_option_get(const phy& port, uint32_t word);
void phy_lane_option_set(const phy& port, uint32_t training);
uint32_t phy_lane_option_get(const phy& port);
uint32_t phy_lane_option_status_get(const phy& port);
void phy_clock_ctrl_set(const phy& port, const phyhub_clock_ctrl_t& clocks);
phyhub_clock_ctrl_t phy_clock_ctrl_get(const phy& port);

// abilities.cpp
void phy_autoneg_ability_set(const phy& port, const phyhub_autoneg_ability_t& ability);
phyhub_autoneg_ability_t phy_autoneg_ability_get(const phy& port);
phyhub_autoneg_ability_t phy_autoneg_remote_ability_get(const phy& port);

// autoneg.cpp
void phy_autoneg_oui_set(const phy& port, const phyhub_autoneg_oui_t& oui);
phyhub_autoneg_oui_t phy_autoneg_oui_get(const phy& port);
void phy_autoneg_set(const phy& port, const phyhub_autoneg_control_t& control);
phyhub_autoneg_state_t phy_autoneg_get(const phy& port);
phyhub_autoneg_status_t phy_autoneg_status_get(const phy& port);
uint32_t an_lanes_code(const lanes& on, uint32_t advertised);

// pages.cpp
void phy_autoneg_sw_mode_set(const phy& port, bool enable);
void phy_autoneg_sw_base_page_build(const phy& port, const phyhub_autoneg_ability_t& ability,
                                    phyhub_autoneg_pages_t& pages);
void phy_autoneg_sw_start(const phy& port, phyhub_autoneg_pages_t& pages);
void phy_autoneg_sw_page_exchange(const phy& port, phyhub_autoneg_pages_t& pages);
std::array<uint8_t, 4> phy_autoneg_sw_status_get(const phy& port);

}
