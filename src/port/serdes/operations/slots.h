// Tables with the operations that the drivers for cores with a PCS share. The driver of each family starts with a copy
// of such a table, and then replaces the operations in which the family differs.
#pragma once
#include "port/serdes/operations/operations.h"

namespace serdes {

constexpr phyhub_driver_t shared_slots = {
    .core_identify = core_identify,
    .core_info_get = core_info_get,
    .core_lane_map_set = core_lane_map_set,
    .core_lane_map_get = core_lane_map_get,
    .core_firmware_info_get = nothing,
    .core_reset_get = core_reset_get,
    .phy_firmware_core_config_set = phy_firmware_core_config_set,
    .phy_firmware_core_config_get = phy_firmware_core_config_get,
    .phy_firmware_lane_config_set = phy_firmware_lane_config_set,
    .phy_firmware_lane_config_get = phy_firmware_lane_config_get,
    .phy_init = phy_init,
    .phy_link_status_get = phy_link_status_get,
    .phy_reg_read = phy_reg_read,
    .phy_reg_write = phy_reg_write,
    .phy_polarity_set = phy_polarity_set,
    .phy_polarity_get = phy_polarity_get,
    .phy_tx_set = phy_tx_set,
    .phy_tx_get = phy_tx_get,
    .phy_media_type_tx_get = phy_media_type_tx_get,
    .phy_tx_pi_freq_override_set = phy_tx_pi_freq_override_set,
    .phy_tx_pi_freq_override_get = phy_tx_pi_freq_override_get,
    .phy_rx_ppm_get = phy_rx_ppm_get,
    .phy_rx_set = phy_rx_set,
    .phy_rx_get = phy_rx_get,
    .phy_rx_restart = phy_rx_restart,
    .phy_rx_adaptation_resume = phy_rx_adaptation_resume,
    .phy_rx_pmd_locked_get = phy_rx_pmd_locked_get,
    .phy_rx_signal_detect_get = phy_rx_signal_detect_get,
    .phy_eye_margin_est_get = phy_eye_margin_est_get,
    .phy_power_set = phy_power_set,
    .phy_power_get = phy_power_get,
    .phy_tx_lane_control_set = phy_tx_lane_control_set,
    .phy_rx_lane_control_set = phy_rx_lane_control_set,
    .phy_tx_lane_control_get = phy_tx_lane_control_get,
    .phy_rx_lane_control_get = phy_rx_lane_control_get,
    .phy_loopback_set = phy_loopback_set,
    .phy_loopback_get = phy_loopback_get,
    .phy_rx_pcs_option_set = phy_rx_pcs_option_set,
    .phy_rx_pcs_option_get = phy_rx_pcs_option_get,
    .phy_pcs_codec_set = phy_pcs_codec_set,
    .phy_pcs_codec_get = phy_pcs_codec_get,
    .phy_lane_option_get = phy_lane_option_get,
    .phy_lane_option_status_get = phy_lane_option_status_get,
    .phy_autoneg_oui_set = phy_autoneg_oui_set,
    .phy_autoneg_oui_get = phy_autoneg_oui_get,
};

constexpr phyhub_driver_t qscf_generation_slots() {
    phyhub_driver_t driver = shared_slots;
    driver.phy_interface_config_set = phy_interface_config_set;
    driver.phy_interface_config_get = phy_interface_config_get;
    driver.phy_fec_enable_set = phy_fec_enable_set;
    driver.phy_fec_enable_get = phy_fec_enable_get;
    driver.phy_pcs_mode_select_set = phy_pcs_mode_select_set;
    driver.phy_pcs_mode_select_get = phy_pcs_mode_select_get;
    driver.phy_lane_option_set = phy_lane_option_set;
    driver.phy_clock_ctrl_set = phy_clock_ctrl_set;
    driver.phy_clock_ctrl_get = phy_clock_ctrl_get;
    driver.phy_autoneg_ability_set = phy_autoneg_ability_set;
    driver.phy_autoneg_ability_get = phy_autoneg_ability_get;
    driver.phy_autoneg_remote_ability_get = phy_autoneg_remote_ability_get;
    driver.phy_autoneg_set = phy_autoneg_set;
    driver.phy_autoneg_get = phy_autoneg_get;
    driver.phy_autoneg_status_get = phy_autoneg_status_get;
    driver.phy_autoneg_sw_mode_set = phy_autoneg_sw_mode_set;
    driver.phy_autoneg_sw_base_page_build = phy_autoneg_sw_base_page_build;
    driver.phy_autoneg_sw_start = phy_autoneg_sw_start;
    driver.phy_autoneg_sw_page_exchange = phy_autoneg_sw_page_exchange;
    driver.phy_autoneg_sw_status_get = phy_autoneg_sw_status_get;
    return driver;
}

}
