// The common part of the drivers for SerDes cores whose PCS isn't used. On such a core, a speed is a setting of the PLL
// and an oversampling mode, and a port has a link as soon as its receiver is locked. Each of these drivers has a table
// of operations, and a record, pmd_only, which describes how it differs from the others.
#pragma once
#include "port/serdes/operations/operations.h"

namespace serdes {

struct pmd_only {
    uint32_t dfe_taps, most_dfe_count; // a request may list taps that don't exist, if they aren't enabled
    bool polarity_by_core_lane;        // if false, bit 0 of the polarity is the port's first lane
    bool init_holds_lanes = true;      // phy_init sets the polarity and the taps while the lanes are in reset
    // The caller of core_init can load the microcode itself. It then passes the flag PHYHUB_INIT_UNTIL_LOAD, and
    // core_init returns without calling config.loader. If this member is true, config.loader must be set even then, or
    // core_init fails.
    bool needs_loader_to_stop;

    int unknown_rate;
    bool releases_held_lanes;    // setting a speed also releases lanes that were held in reset
    bool raw_rate_does_with_pll; // with PHYHUB_KEEP_PLL, a raw interface may have another rate than the PLL
    void (*lane_word_set)(uc_lane_config&, const phyhub_phy_inf_config_t&);
    uint32_t (*pll_get)(const phy&);
    void (*pll_set)(const phy&, const pll_rate&); // also informs the microcode; the core must be held in reset
};

// The first step of core_init: releases the core from reset.
void pmd_only_wake(const phy& core, const phyhub_core_init_config_t& config, uint32_t core_status);
// Loads the microcode. Returns false if core_init has to end here, because the caller loads the microcode itself.
bool pmd_only_load(const phy& core, const phyhub_core_init_config_t& config);
constexpr uint32_t microcode_start_us = 10'000;

bool pmd_model_fits(const phy& core);
// Whether the core belongs to the driver's family and its PCS isn't used. If the core returns PHY ids, its PCS is used.
bool pmd_only_identify(const phy& core, uint32_t phy_ids);
void pmd_only_lane_map_set(const phy& core, const phyhub_lane_map_t& map);
phyhub_lane_map_t pmd_only_lane_map_get(const phy& core);
void pmd_only_phy_init(const phy& port, const phyhub_phy_init_config_t& config);

void pmd_only_interface_set(const phy& port, uint32_t flags, const phyhub_phy_inf_config_t& config);
phyhub_phy_inf_config_t pmd_only_interface(const phy& port, uint32_t ref_clock, uint32_t multiplier_tenths,
                                           uint32_t oversampling);

// These functions are only for Qscf and Qscf16 cores.
constexpr uint32_t first_pll_code = 10;
uint32_t first_vco_mhz(const phyhub_core_init_config_t& config);
void pmd_only_start(const phy& core, const phyhub_core_init_config_t& config); // starts the microcode
phyhub_phy_inf_config_t pmd_only_interface_get(const phy& port, uint32_t ref_clock);
void pmd_only_lane_word_set(uc_lane_config& lane, const phyhub_phy_inf_config_t& config);
uint32_t pmd_only_pll_get(const phy& port);

void pmd_only_rx_set(const phy& port, const phyhub_phy_rx_t& rx);
phyhub_phy_rx_t pmd_only_rx_get(const phy& port, bool resume);
void pmd_only_power_set(const phy& port, const phyhub_phy_power_t& power);
phyhub_phy_power_t pmd_only_power_get(const phy& port);
void pmd_only_tx_lane_control_set(const phy& port, uint32_t action);
uint32_t pmd_only_tx_lane_control_get(const phy& port);
void pmd_only_rx_lane_control_set(const phy& port, uint32_t action);
void pmd_only_loopback_set(const phy& port, uint32_t type, bool enable);
uint32_t pmd_only_loopback_get(const phy& port, uint32_t type);
void pmd_only_lane_option_set(const phy& port, uint32_t training);
uint32_t pmd_only_locked_get(const phy& port);
uint32_t pmd_only_signal_detect_get(const phy& port);

// The operations that the drivers for cores without PCS share. The table of each driver starts as a copy of this one.
constexpr phyhub_driver_t pmd_only_slots = {
    .core_identify = pmd_only_identify,
    .core_info_get = nothing,
    .core_lane_map_set = pmd_only_lane_map_set,
    .core_lane_map_get = pmd_only_lane_map_get,
    .core_firmware_info_get = nothing,
    .core_reset_set = ignored,
    .core_reset_get = ignored,
    .phy_init = pmd_only_phy_init,
    .phy_interface_config_set = pmd_only_interface_set,
    .phy_link_status_get = pmd_only_locked_get,
    .phy_reg_read = phy_reg_read,
    .phy_reg_write = phy_reg_write,
    .phy_polarity_set = phy_polarity_set,
    .phy_polarity_get = phy_polarity_get,
    .phy_tx_get = tx_values_read,
    .phy_media_type_tx_get = phy_media_type_tx_get,
    .phy_tx_pi_freq_override_set = phy_tx_pi_freq_override_set,
    .phy_tx_pi_freq_override_get = nothing,
    .phy_rx_set = pmd_only_rx_set,
    .phy_rx_get = pmd_only_rx_get,
    .phy_rx_restart = phy_rx_restart,
    .phy_rx_pmd_locked_get = pmd_only_locked_get,
    .phy_power_set = pmd_only_power_set,
    .phy_power_get = pmd_only_power_get,
    .phy_tx_lane_control_set = pmd_only_tx_lane_control_set,
    .phy_rx_lane_control_set = pmd_only_rx_lane_control_set,
    .phy_tx_lane_control_get = pmd_only_tx_lane_control_get,
    .phy_loopback_set = pmd_only_loopback_set,
    .phy_loopback_get = pmd_only_loopback_get,
    .phy_lane_option_set = pmd_only_lane_option_set,
    .phy_lane_option_get = phy_lane_option_get,
    .phy_lane_option_status_get = phy_lane_option_status_get,
    .phy_autoneg_ability_set = ignored,
    .phy_autoneg_ability_get = nothing,
    .phy_autoneg_set = ignored,
    .phy_autoneg_get = nothing,
    .phy_autoneg_status_get = nothing,
};

}
