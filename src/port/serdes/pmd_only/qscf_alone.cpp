// The driver for the PMD of a Qscf core, when the core's PCS isn't used.
#include "port/serdes/pmd_only/pmd_only.h"
#include "port/serdes/qscf/qscf_pmd.h"

namespace serdes {
namespace {

// The caller must hold the core's datapath in reset.
void core_word_write(const phy& core, const uc_core_config& config) {
    // Once writes_disabled holds for these lanes, the word is skipped and no error is raised here.
    // It goes through lane 0 alone because it belongs to the whole core.
    if (!writes_disabled(core.on)) uc_core_config_set(core.pmd, core.on.lane(0), config);
}

// Passes on just three fields, in the order in which uc_core_config declares them. The rest of the
// word takes its defaults, so a vco_mhz from the caller is dropped.
void qscf_pmd_phy_firmware_core_config_set(const phy& core, const uc_core_config& config) {
    core_word_write(core, {config.core_cfg_from_pcs, config.vco_code, config.cfg_bit9});
}

void qscf_pmd_core_init(const phy& handle, const phyhub_core_init_config_t& config, uint32_t core_status) {
    const phy core = handle.lane(0);
    const lanes& on = core.on;
    pmd_only_wake(core, config, core_status);
    core_heartbeat_set(core.pmd, on, config.interface.second_clock);
    // If pmd_only_load returns false, the function ends here and the core is not released below.
    if (!pmd_only_load(core, config)) return;

    if (config.load_method != PHYHUB_LOAD_NONE) pmd_only_start(core, config);
    lane_clock_set(core.pmd, on, config.lane_clock.enable != 0, config.lane_clock.value, config.lane_clock.flag);
    on.set(core.pmd.pll_code, first_pll_code);
    pmd_only_lane_map_set(core, config.lane_map);
    // This must stay before the release in the next step, since core_word_write needs the datapath
    // in reset.
    core_word_write(core, {.cfg_bit9 = config.firmware_config[2], .vco_mhz = first_vco_mhz(config)});
    on.set(core.pmd.core_released, 1);
}

// The PMD-only code reaches this through the pll_set slot of the table below. It ends with a write
// of the core word, so here too the caller must hold the datapath in reset.
void pll_set(const phy& first, const pll_rate& rate) {
    constexpr uint32_t pll_180 = 11, slow_180 = 12;
    first.on.set(first.pmd.pll_code, rate.pll_code);
    // Code 11 with PHYHUB_REFCLK_125 is the one pair that also sets the divider, to 12. For other
    // pairs the divider keeps its value.
    if (rate.pll_code == pll_180 && rate.refclk == PHYHUB_REFCLK_125) qscf_pmd_osr_div_set(first.on, slow_180);
    core_word_write(first, {.vco_mhz = rate.vco_mhz});
}

phyhub_phy_inf_config_t qscf_pmd_phy_interface_config_get(const phy& port, uint32_t ref_clock) {
    phyhub_phy_inf_config_t config = pmd_only_interface_get(port, ref_clock);
    config.modes |= media_mode(phy_firmware_lane_config_get(port));
    return config;
}

// Writes the transmitter's settings. DRIVER_MODE, the mode of its output stage, must be the PMD's own number here. With
// a PCS, phy_tx_set translates this number.
void qscf_pmd_phy_tx_set(const phy& port, const phyhub_phy_tx_t& tx) {
    tx_values_write(port, tx, port.handle.flags & PHYHUB_PHY_TX_DRIVER_MODE ? tx_driver_mode : tx_amplitude);
}

// Lanes that are already released skip both the write and the wait of 10 us.
void release_if_held(const lanes& on, bits released) {
    if (on.get(released)) return;
    on.set(released, 1);
    on.wait(10);
}

// A lane has one reset for both directions, and one for each direction. Before one kind is used, the other kind must be
// released.
void qscf_pmd_phy_reset_set(const phy& port, const phyhub_phy_reset_t& reset) {
    const lanes& on = port.on;
    // Equal requests need just the common reset. A direction that an earlier call left in its own
    // reset would stay stopped after the common release, so both are released first.
    if (reset.rx == reset.tx) {
        release_if_held(on, qscf_pmd_tx_released);
        release_if_held(on, qscf_pmd_rx_released);
        return reset_apply(on, port.pmd.lane_released, reset.tx);
    }
    release_if_held(on, port.pmd.lane_released);
    reset_apply(on, qscf_pmd_tx_released, reset.tx);
    reset_apply(on, qscf_pmd_rx_released, reset.rx);
}

// While the common reset is held, the directions' own bits say nothing about the lane's state, so
// they are not read. Otherwise each direction reports its own bit, rx first.
phyhub_phy_reset_t qscf_pmd_phy_reset_get(const phy& port) {
    if (!port.on.get(port.pmd.lane_released)) return {};
    return {port.on.get(qscf_pmd_rx_released), port.on.get(qscf_pmd_tx_released)};
}

uint32_t qscf_pmd_phy_rx_lane_control_get(const phy& port) {
    return is_squelched(port, port.pmd.rx_forced) ? PHYHUB_RX_SQUELCH_ON : PHYHUB_RX_SQUELCH_OFF;
}

constexpr pmd_only alone = {
    .dfe_taps = 6,
    .most_dfe_count = 9,
    .polarity_by_core_lane = true,
    .needs_loader_to_stop = true,
    .unknown_rate = PHYHUB_E_VALUE,
    .releases_held_lanes = false,
    .raw_rate_does_with_pll = true,
    .lane_word_set = pmd_only_lane_word_set,
    .pll_get = pmd_only_pll_get,
    .pll_set = pll_set,
};

// Starts from the slots shared by PMD-only drivers and replaces those that differ. A slot that is
// not named here keeps the shared operation.
constexpr phyhub_driver_t make_driver() {
    phyhub_driver_t driver = pmd_only_slots;
    driver.family = &qscf;
    driver.alone = &alone;
    driver.core_init = qscf_pmd_core_init;
    driver.phy_firmware_core_config_set = qscf_pmd_phy_firmware_core_config_set;
    driver.phy_firmware_core_config_get = phy_firmware_core_config_get;
    driver.phy_firmware_lane_config_set = lane_config_apply;
    driver.phy_firmware_lane_config_get = phy_firmware_lane_config_get;
    driver.phy_interface_config_get = qscf_pmd_phy_interface_config_get;
    driver.phy_tx_set = qscf_pmd_phy_tx_set;
    driver.phy_rx_adaptation_resume = phy_rx_adaptation_resume;
    driver.phy_rx_signal_detect_get = pmd_only_signal_detect_get;
    driver.phy_eye_margin_est_get = phy_eye_margin_est_get;
    driver.phy_reset_set = qscf_pmd_phy_reset_set;
    driver.phy_reset_get = qscf_pmd_phy_reset_get;
    driver.phy_rx_lane_control_get = qscf_pmd_phy_rx_lane_control_get;
    return driver;
}

}
}

// constinit makes the compiler build the table, so it is ready before any constructor of a global
// object runs.
constinit const phyhub_driver_t qscf_pmd_driver = serdes::make_driver();
