// The driver for the PMD of a qsce core, when the core's PCS isn't used.
#include "port/serdes/pmd_only/pmd_only.h"
#include "port/serdes/qsce/qsce.h"

namespace serdes {
namespace {

// The two fields that force the reset of one direction of a lane.
struct forced_reset {
    bits held, forced;
};
constexpr forced_reset rx_reset = {pmd(0xD082, 3), pmd(0xD082, 2)}, tx_reset = {pmd(0xD082, 7), pmd(0xD082, 6)};

void qsce_pmd_core_init(const phy& handle, const phyhub_core_init_config_t& config, uint32_t core_status) {
    const phy core = handle.lane(0);
    const lanes& on = core.on;
    pmd_only_wake(core, config, core_status);
    if (!pmd_only_load(core, config)) return;

    if (config.load_method != PHYHUB_LOAD_NONE) {
        on.set({{core.pmd.uc_hold, 1}, {core.pmd.uc_active, 1}});
        uc_reset_set(core.pmd, on, false);
        on.wait(microcode_start_us);
        on.set(core.pmd.uc_hold, 0);
    }
    on.set(core.pmd.pll_code, qsce_pll_66);
    pmd_only_lane_map_set(core, config.lane_map);
    uc_core_config_set(core.pmd, on, qsce_first_core_config);
    on.set(core.pmd.core_released, 1);
}

void pll_set(const phy& first, const pll_rate& rate) {
    qsce_pmd_pll_div_set(first.on, rate.pll_code);
    uc_core_config_set(first.pmd, first.on, {.vco_mhz = rate.vco_mhz});
}

phyhub_phy_inf_config_t qsce_pmd_phy_interface_config_get(const phy& port, uint32_t ref_clock) {
    const uint32_t tenths = qsce_pmd_pll_div_to_multiplier(qsce_pmd_pll_div_get(port.first_lane().on));
    return pmd_only_interface(port, ref_clock, tenths, qsce_oversampling(port.on));
}

void reset_force(const lanes& on, const forced_reset& reset, uint32_t direction) {
    if (direction == PHYHUB_RESET_HOLD || direction == PHYHUB_RESET_PULSE) on.set({{reset.held, 1}, {reset.forced, 1}});
    if (direction == PHYHUB_RESET_PULSE) on.wait(10);
    if (direction == PHYHUB_RESET_RELEASE || direction == PHYHUB_RESET_PULSE)
        on.set({{reset.held, 0}, {reset.forced, 1}});
}

void qsce_pmd_phy_reset_set(const phy& port, const phyhub_phy_reset_t& reset) {
    reset_force(port.on, rx_reset, reset.rx);
    reset_force(port.on, tx_reset, reset.tx);
}

phyhub_phy_reset_t qsce_pmd_phy_reset_get(const phy& port) {
    return {!port.on.get(rx_reset.held), !port.on.get(tx_reset.held)};
}

phyhub_phy_tx_t qsce_pmd_phy_tx_get(const phy& port) {
    phyhub_phy_tx_t tx = tx_values_read(port);
    tx.driver_mode = PHYHUB_TX_UNSET;
    return tx;
}

void qsce_pmd_phy_tx_set(const phy& port, const phyhub_phy_tx_t& tx) { tx_values_write(port, tx, tx_amplitude); }

uint32_t qsce_pmd_phy_rx_lane_control_get(const phy& port) {
    return port.on.get(port.pmd.rx_forced) ? PHYHUB_RX_SQUELCH_ON : PHYHUB_RX_SQUELCH_OFF;
}

constexpr pmd_only alone = {
    .dfe_taps = 5,
    .most_dfe_count = 5,
    .polarity_by_core_lane = false,
    .init_holds_lanes = false,
    .needs_loader_to_stop = false,
    .unknown_rate = PHYHUB_E_FAIL,
    .releases_held_lanes = true,
    .raw_rate_does_with_pll = true,
    .lane_word_set = [](uc_lane_config& lane, const auto& config) { lane.equaliser = config.data_rate >= 10312; },
    .pll_get = [](const phy& first) { return qsce_pmd_pll_div_get(first.on); },
    .pll_set = pll_set,
};

constexpr phyhub_driver_t make_driver() {
    phyhub_driver_t driver = pmd_only_slots;
    driver.family = &qsce;
    driver.alone = &alone;
    driver.core_info_get = [](const phy& core) {
        core.on.fail(PHYHUB_E_FAIL); // without the PCS there is no SerDes id
        return phyhub_core_info_t{};
    };
    driver.core_init = qsce_pmd_core_init;
    driver.phy_interface_config_get = qsce_pmd_phy_interface_config_get;
    driver.phy_tx_set = qsce_pmd_phy_tx_set;
    driver.phy_tx_get = qsce_pmd_phy_tx_get;
    driver.phy_reset_set = qsce_pmd_phy_reset_set;
    driver.phy_reset_get = qsce_pmd_phy_reset_get;
    driver.phy_rx_lane_control_get = qsce_pmd_phy_rx_lane_control_get;
    return driver;
}

}
}

constinit const phyhub_driver_t qsce_pmd_driver = serdes::make_driver();
