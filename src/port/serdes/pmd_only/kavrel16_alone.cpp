// The driver for the PMD kavrel16, when the PCS of its Qscf16 core isn't used.
#include "port/serdes/pmd_only/pmd_only.h"
#include "port/serdes/qscf16/kavrel16.h"

namespace serdes {
namespace {

void vco_announce(const phy& core, uint32_t mhz) {
    if (writes_disabled(core.on)) return;

    uc_core_config config = uc_core_config_get(core.pmd, core.on);
    config.core_cfg_from_pcs = 0;
    config.vco_mhz = mhz;
    uc_core_config_set(core.pmd, core.on, config);
}

void qscf16_pmd_core_init(const phy& handle, const phyhub_core_init_config_t& config, uint32_t core_status) {
    const phy core = handle.lane(0);
    const lanes& on = core.on;
    pmd_only_wake(core, config, core_status);
    if (!pmd_only_load(core, config)) return;

    if (config.load_method != PHYHUB_LOAD_NONE) {
        if (config.flags & PHYHUB_INIT_VERIFY) kavrel16_qsc_ucode_load_verify(on, kavrel16_microcode().bytes);
        pmd_only_start(core, config);
    }
    lane_clock_set(core.pmd, on, config.lane_clock.enable != 0, config.lane_clock.value, config.lane_clock.flag);
    on.set(core.pmd.pll_code, first_pll_code);
    vco_announce(core, first_vco_mhz(config));
    on.set(core.pmd.core_released, 1);
}

// Changes only the field core_cfg_from_pcs of the core's configuration. The VCO code isn't taken from the caller,
// because it has to match the PLL.
void qscf16_pmd_phy_firmware_core_config_set(const phy& core, const uc_core_config& config) {
    if (!writes_disabled(core.on)) kavrel16_qsc_set_core_config_from_pcs(core.on.lane(0), config.core_cfg_from_pcs);
}

uc_core_config qscf16_pmd_phy_firmware_core_config_get(const phy& core) {
    const uc_core_config config = phy_firmware_core_config_get(core);
    return {config.core_cfg_from_pcs, config.vco_code};
}

void lane_word_set(uc_lane_config& lane, const phyhub_phy_inf_config_t& config) {
    pmd_only_lane_word_set(lane, config);
    lane.option6 = (config.modes & ~PHYHUB_MODE_BACKPLANE) != 0;
}

void pll_set(const phy& first, const pll_rate& rate) {
    first.on.set(first.pmd.pll_code, rate.pll_code);
    vco_announce(first, rate.vco_mhz);
}

phyhub_phy_rx_t qscf16_pmd_phy_rx_get(const phy& port, bool resume) {
    uc_lane_stop_set(port.pmd, port.on, true);
    const phyhub_phy_rx_t rx = pmd_only_rx_get(port, resume);
    if (resume) uc_lane_stop_set(port.pmd, port.on, false);
    return rx;
}

// A lane has only one reset for both directions. So RESET.tx is applied, and RESET.rx is ignored.
void qscf16_pmd_phy_reset_set(const phy& port, const phyhub_phy_reset_t& reset) {
    reset_apply(port.on, port.pmd.lane_released, reset.tx);
}

phyhub_phy_reset_t qscf16_pmd_phy_reset_get(const phy& port) {
    const uint32_t released = port.on.get(port.pmd.lane_released);
    return {released, released};
}

bool qscf16_pmd_core_identify(const phy& core, uint32_t) { return pmd_model_fits(core); }

void qscf16_pmd_phy_tx_set(const phy& port, const phyhub_phy_tx_t& tx) { tx_values_write(port, tx, tx_post3); }

void qscf16_pmd_phy_lane_option_set(const phy& port, uint32_t training) {
    training_enable_set(port.pmd, port.on, training != 0);
}

constexpr pmd_only alone = {
    .dfe_taps = 5,
    .most_dfe_count = 9,
    .polarity_by_core_lane = true,
    .needs_loader_to_stop = true,
    .unknown_rate = PHYHUB_E_FAIL,
    .releases_held_lanes = false,
    .raw_rate_does_with_pll = false,
    .lane_word_set = lane_word_set,
    .pll_get = pmd_only_pll_get,
    .pll_set = pll_set,
};

constexpr phyhub_driver_t make_driver() {
    phyhub_driver_t driver = pmd_only_slots;
    driver.family = &qscf16;
    driver.alone = &alone;
    driver.core_identify = qscf16_pmd_core_identify;
    driver.core_lane_map_set = ignored;
    driver.core_lane_map_get = nothing;
    driver.core_init = qscf16_pmd_core_init;
    driver.phy_firmware_core_config_set = qscf16_pmd_phy_firmware_core_config_set;
    driver.phy_firmware_core_config_get = qscf16_pmd_phy_firmware_core_config_get;
    driver.phy_firmware_lane_config_set = lane_config_apply;
    driver.phy_firmware_lane_config_get = phy_firmware_lane_config_get;
    driver.phy_interface_config_get = pmd_only_interface_get;
    driver.phy_tx_set = qscf16_pmd_phy_tx_set;
    driver.phy_rx_get = qscf16_pmd_phy_rx_get;
    driver.phy_rx_signal_detect_get = pmd_only_signal_detect_get;
    driver.phy_reset_set = qscf16_pmd_phy_reset_set;
    driver.phy_reset_get = qscf16_pmd_phy_reset_get;
    driver.phy_rx_lane_control_set = ignored;
    driver.phy_rx_lane_control_get = nothing;
    driver.phy_lane_option_set = qscf16_pmd_phy_lane_option_set;
    return driver;
}

}
}

constinit const phyhub_driver_t qscf16_pmd_driver = serdes::make_driver();
