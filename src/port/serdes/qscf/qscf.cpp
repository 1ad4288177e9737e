// The Qscf core, of model 20 or 21.
#include "port/serdes/operations/pcs.h"
#include "port/serdes/operations/slots.h"
#include "port/serdes/qscf/qscf_pmd.h"

namespace serdes {
namespace {

using enum equalisers;
using enum medium;

// clang-format off
constexpr speed_rule speed_rules[] = {
  // lanes, Mb/s, needs, unless
    {1, 11000, 0,           raw | copper, id_11g,    none},
    {2, 20000, alternative, 0,            id_20g_x2, none,  electrical},
    {2, 21000, 0,           0,            id_21g_x2, none,  electrical},
    {2, 21200, 0,           0,            id_21g_x2, none,  electrical},
    {2, 42000, 0,           0,            id_42g_x2, both,  electrical},
    {2, 53000, 0,           alternative,  id_50g_x2, usual, as_asked, {175, 165}},
    {4, 10000, 0,           0,            id_10g_x4, none},
};

constexpr uint8_t any = rate_exception::any;
constexpr rate_exception rates[] = {{50, 50, 0, 10, 53000}, {70, 70, any, 10, 106000}, {70, 70, any, any, 100000}};
// clang-format on

constexpr step before_speed_start[] = {{reg::main0_bit11, 1}};

// The PMD counts its driver modes the other way round, and so back.
constexpr int16_t driver_modes[] = {0, 3, 2, 1};

uint32_t core_version(uint32_t serdes_id) {
    const uint32_t model = serdes_id & 0x3F, revision = serdes_id >> 14, step = serdes_id >> 11 & 7;
    if (model == 20 && revision == 0) return 5;
    if (model == 20 && revision == 1 && step <= 1) return step == 0 ? 6 : 21;
    return model == 21 && revision == 3 ? 35 : 0;
}

uint32_t vco_code(uint32_t ref_clock, uint32_t multiplier) {
    return (vco_mhz(ref_clock, multiplier) * 16 + 500) / 1000 - 224; // steps of 62.5 MHz above 14 GHz
}

void prepare_speed(const phy& port, const phyhub_phy_inf_config_t&, speed_choice& choice) {
    choice.lane.option7 = choice.id == id_10g_x4;
    if (choice.id == id_10g_x4 && (port.on.get(reg::model) != 20 || port.on.get(reg::revision) != 2))
        port.on.fail(PHYHUB_E_VALUE);
}

uint32_t qscf_phy_pll_multiplier_get(const phy& port) {
    return pll_code_to_divider(port.on.lane(0).get(port.pmd.pll_code));
}

void change_pll(const phy& port, uint32_t ref_clock, uint32_t multiplier) {
    const lanes on = port.first_lane().on;
    uc_core_config config = phy_firmware_core_config_get(port);
    config.core_cfg_from_pcs = 0;
    config.vco_code = vco_code(ref_clock, multiplier);

    on.set(port.pmd.core_released, 0);
    uc_reset_set(port.pmd, on, false);
    on.set(port.pmd.pll_code, pll_divider_to_code(multiplier).value_or(0));
    pll_change_announce(port);
    phy_firmware_core_config_set(port, config);
    on.set(port.pmd.core_released, 1);
}

// The PCS swaps both directions by the RX map; the PMD undoes that for RX, and adds what differs for TX.
void qscf_core_lane_map_set(const phy& core, const phyhub_lane_map_t& map) {
    if (!lane_map_check(core, map)) return;

    std::array<uint32_t, 4> tx = {}, from_rx = {};
    for (uint32_t i = 0; i < 4; ++i) {
        tx[map.rx[i]] = map.tx[i];
        from_rx[map.rx[i]] = i;
    }
    uint32_t from_tx = 0;
    for (uint32_t i = 0; i < 4; ++i) from_tx |= i << 4 * tx[i];

    const lanes on = core.on.lane(0);
    if (!(core.handle.flags & PHYHUB_PHY_PCS_BYPASSED)) {
        if (is_model_21(on)) lane_swap_set(on, reg::tx_lane_swap, map.rx);
        lane_swap_set(on, rx_lane_swap_of(on), map.rx);
        on.set(pmd(0xD10C, 14, 5), from_rx[1] << 5 | from_rx[0]);
        on.set(pmd(0xD10D), from_rx[3] << 8 | from_rx[2]);
    }
    qscf_pmd_tx_lane_map_set(on, from_tx);
}

phyhub_lane_map_t qscf_core_lane_map_get(const phy& core) {
    const lanes on = core.on.lane(0);
    phyhub_lane_map_t map = {.count = 4, .rx = lane_swap_get(on, rx_lane_swap_of(on))};
    const uint32_t from_tx = qscf_pmd_tx_lane_map_get(on);
    for (uint32_t i = 0; i < 4; ++i) {
        for (uint32_t lane = 0; lane < 4; ++lane) {
            if ((from_tx >> 4 * lane & 3) == map.rx[i]) map.tx[i] = lane;
        }
    }
    return map;
}

void load_microcode(const phy& core, const phyhub_core_init_config_t& config, uint32_t core_status) {
    const lanes& on = core.on;
    const bool may_keep_running = on.get(reg::revision) == 1 || is_model_21(on);
    if (core_status == 0) on.set(reg::pmd_core_resets, 3);
    if (may_keep_running && on.get(core.pmd.uc_active)) return;

    if (config.interface.ref_clock == PHYHUB_REFCLK_125) core_heartbeat_set(core.pmd, on, PHYHUB_REFCLK_125);
    firmware_load(core, config);
}

void start_microcode(const phy& core, const phyhub_core_init_config_t& config) {
    core.on.set({{core.pmd.uc_hold, 1}, {core.pmd.uc_active, 1}});
    uc_reset_set(core.pmd, core.on, false);
    if (config.load_method != PHYHUB_LOAD_NONE && config.flags & PHYHUB_INIT_VERIFY)
        ucode_crc_verify(core.pmd, core.on, core.pmd.micro.image());
    core.on.set(core.pmd.uc_hold, 0);
}

void configure_core(const phy& core, const phyhub_core_init_config_t& config) {
    constexpr uint32_t pll_175 = 10, vco_175 = 214;
    const lanes& on = core.on;
    const auto [clock_enable, clock_value, clock_flag] = config.lane_clock;

    if (core.handle.flags & PHYHUB_PHY_PCS_BYPASSED) core.all_lanes().on.set(pcs(0xC058, 0), 1);
    on.set(core.pmd.pll_code, pll_175);
    qscf_core_lane_map_set(core, config.lane_map);
    if (is_model_21(on)) on.set(reg::main0_bit11, 1);
    an_timers_init(on);
    on.set(reg::master_lane, 0);
    lane_clock_set(core.pmd, on, clock_enable != 0, clock_value, clock_flag);
    phy_firmware_core_config_set(core, {.vco_code = vco_175, .cfg_bit9 = clock_enable != 0});
    fec_state_clear(on);
    on.set(core.pmd.core_released, 1);
}

void qscf_core_init(const phy& handle, const phyhub_core_init_config_t& config, uint32_t core_status) {
    const phy core = handle.lane(0);
    if (runs_pass1(config)) load_microcode(core, config, core_status);
    if (!runs_pass2(config)) return;

    start_microcode(core, config);
    configure_core(core, config);
}

void qscf_phy_tx_set(const phy& port, const phyhub_phy_tx_t& tx) {
    for (uint32_t selector = tx_pre; selector <= tx_amplitude; ++selector) {
        const int16_t value = tx.*tx_values[selector];
        if (value != PHYHUB_TX_UNSET) tx_afe_set(port.pmd, port.on, selector, static_cast<int8_t>(value));
    }
    if (tx.driver_mode == PHYHUB_TX_UNSET || !(port.handle.flags & PHYHUB_PHY_TX_DRIVER_MODE)) return;

    const auto mode = static_cast<uint8_t>(tx.driver_mode);
    if (mode >= std::size(driver_modes)) return port.on.fail(PHYHUB_E_PARAM);
    tx_afe_set(port.pmd, port.on, tx_driver_mode, static_cast<int8_t>(driver_modes[mode]));
}

phyhub_phy_tx_t qscf_phy_tx_get(const phy& port) {
    phyhub_phy_tx_t tx = phy_tx_get(port);
    tx.driver_mode = driver_modes[tx.driver_mode & 3];
    return tx;
}

// While autonegotiation is on, the resets are the PCS's.
void refuse_during_autoneg(const phy& port) {
    if (phy_firmware_lane_config_get(port).an_from_pcs) port.on.fail(PHYHUB_E_UNAVAILABLE);
}

void release_if_held(const lanes& on, bits released) {
    if (on.get(released)) return;
    on.set(released, 1);
    on.wait(10);
}

// The lane has a reset for both directions, and one for each: the kind that isn't used must be out of the way.
void qscf_phy_reset_set(const phy& port, const phyhub_phy_reset_t& reset) {
    const lanes& on = port.on;
    refuse_during_autoneg(port);
    if (reset.rx == reset.tx) {
        release_if_held(on, qscf_pmd_tx_released);
        release_if_held(on, qscf_pmd_rx_released);
        return reset_apply(on, port.pmd.lane_released, reset.tx);
    }
    release_if_held(on, port.pmd.lane_released);
    reset_apply(on, qscf_pmd_tx_released, reset.tx);
    reset_apply(on, qscf_pmd_rx_released, reset.rx);
}

phyhub_phy_reset_t qscf_phy_reset_get(const phy& port) {
    refuse_during_autoneg(port);
    if (!port.on.get(port.pmd.lane_released)) return {};
    return {port.on.get(qscf_pmd_rx_released), port.on.get(qscf_pmd_tx_released)};
}

constexpr family qscf = {
    .name = "Qscf",
    .pmd = qscf_pmd,
    .models = {20, 21},
    .technology = 3,
    .version = core_version,
    .core_option = &uc_core_config::cfg_bit9,
    .media_tx = {12, 102, 0, 0, 0, 12},
    .dfe_taps = 5,
    .speed = {.rules = speed_rules,
              .rates = rates,
              .takes_pll_override = true,
              .raw_keeps_bypass = true,
              .unknown_raw_rate = PHYHUB_E_VALUE,
              .prepare = prepare_speed,
              .pll_multiplier = qscf_phy_pll_multiplier_get,
              .change_pll = change_pll,
              .before_start = before_speed_start},
    .fec = {.wide_25g_refusal = PHYHUB_E_UNAVAILABLE, .ambiguous_revision = 3},
    .an = {.refused_flags = PHYHUB_AN_OPTION | PHYHUB_AN_OPTION2,
           .more_speeds = 0xFFF,
           .starts_speed_before_off = true,
           .id_25g = 17,
           .id_25g_short = 17,
           .id_25g_cable = 17},
};

constexpr phyhub_driver_t make_driver() {
    phyhub_driver_t driver = shared_slots;
    driver.family = &qscf;
    driver.core_lane_map_set = qscf_core_lane_map_set;
    driver.core_lane_map_get = qscf_core_lane_map_get;
    driver.core_init = qscf_core_init;
    driver.phy_pll_multiplier_get = qscf_phy_pll_multiplier_get;
    driver.phy_tx_set = qscf_phy_tx_set;
    driver.phy_tx_get = qscf_phy_tx_get;
    driver.phy_reset_set = qscf_phy_reset_set;
    driver.phy_reset_get = qscf_phy_reset_get;
    return driver;
}

}
}

constinit const phyhub_driver_t qscf_driver = serdes::make_driver();
