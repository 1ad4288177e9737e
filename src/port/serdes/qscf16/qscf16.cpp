// The driver for Qscf16 cores. They have the PCS of a Qscf core of model 21, and the PMD kavrel16.
#include "port/serdes/operations/pcs.h"
#include "port/serdes/operations/slots.h"
#include "port/serdes/qscf16/kavrel16.h"
#include <algorithm>

namespace serdes {
namespace {

using enum equalisers;
using enum medium;

// clang-format off
constexpr speed_rule speed_rules[] = {
  // lanes, Mb/s, needs,             unless            id         equalisers, media, PLL
    {1, 10000,  0,                   copper,           id_10g,    none},
    {1, 10600,  copper,              0,                id_11g},
    {1, 10600,  0,                   0,                id_11g,    none},
    {1, 11000,  0,                   copper,           id_11g,    none},
    {1, 12000,  0,                   copper | type_kr, id_10g,    none,   as_asked,   {160, 200}},
    {1, 25000,  alternative,         0,                id_27g,    usual,  electrical, {165, 165}},
    {1, 25000,  optical,             0,                id_25g,    none},
    {2, 20000,  alternative,         0,                id_21g_x2, none,   electrical, {132, 132}},
    {2, 21000,  0,                   0,                id_21g_x2, none,   backplane},
    {2, 21200,  0,                   0,                id_21g_x2, none,   backplane},
    {2, 40000,  alternative,         0,                id_42g_x2, both,   electrical, {132, 132}},
    {2, 42000,  0,                   0,                id_42g_x2, both,   backplane},
    {2, 50000,  alternative,         0,                id_53g_x2, usual,  as_asked,   {165, 165}},
    {4, 100000, type_caui | optical, alternative,      id_100g,   second, backplane},
};

constexpr speed_clocking clockings[] = {{id_53g_x4, 1, {175, 165}}};

constexpr uint8_t any = rate_exception::any;
constexpr rate_exception rates[] = {
  // ids                      clock, PLL code
    {id_27g_cable, id_27g,    any,   7, 25000},
    {id_21g_x2,    id_21g_x2, 0,     4, 20000},
    {id_42g_x2,    id_42g_x2, 0,     4, 40000},
    {id_53g_x2,    id_53g_x2, 0,     7, 50000},
};
// clang-format on

constexpr step after_phy_init[] = {{reg::rx_option2, 1}};

constexpr uint32_t first_multiplier = 175;   // the PLL's multiplier until a port gets its speed
constexpr uint32_t next_page_speeds = 0xF3F; // Qscf has two more of them

uint32_t kavrel16_refclk(uint32_t ref_clock) {
    return ref_clock == PHYHUB_REFCLK_125 ? KAVREL16_REFCLK_125 : KAVREL16_REFCLK_156P25;
}

void qscf16_pcs_pmd_tx_hold_set(const lanes& on, bool hold) {
    on.set({{pmd(0xD0C8, 6), hold}, {pmd(0xD0C8, 7), hold}, {pmd(0xD0D3, 10), hold}, {pmd(0xD0D3, 9), hold}});
}

// Does what only Qscf16 needs for a new speed: a port at 10G can use the PLL setting of other ports at 25G.
void prepare_speed(const phy& port, const phyhub_phy_inf_config_t& config, speed_choice& choice) {
    const bool is_10g = choice.id == id_10g && config.data_rate == 10000 && config.type != PHYHUB_IF_RAW;
    const bool shares_pll = is_10g && config.pll_multiplier == PHYHUB_PLL_OF_25G;
    choice.lane.option6 = (config.modes & PHYHUB_MODE_LANE_OPTION) != 0;
    if (is_10g) speed_override_set(port, for_forced_speed, shares_pll);
    qscf16_pcs_pmd_tx_hold_set(port.on, shares_pll);
    if (!shares_pll) return;

    choice.multiplier = PHYHUB_PLL_OF_25G;
    choice.osr_mode = 0;
}

uint32_t pll_divider(const phy& port) { return kavrel16_qsc_INTERNAL_read_pll_div(port.on.lane(0)); }

uint32_t qscf16_phy_pll_multiplier_get(const phy& port) {
    constexpr uint32_t known[] = {80,  96,  100, 120, 128, 132, 140, 144, 160, 165,
                                  168, 170, 175, 180, 184, 198, 200, 224, 264};
    const uint32_t divider = pll_divider(port);
    return std::ranges::count(known, divider) ? divider : PHYHUB_PLL_OF_25G;
}

void change_pll(const phy& port, uint32_t ref_clock, uint32_t multiplier) {
    const lanes on = port.first_lane().on;
    on.set(port.pmd.core_released, 0);
    kavrel16_qsc_configure_pll(on, kavrel16_refclk(ref_clock), multiplier);
    on.set(port.pmd.core_released, 1);
    pll_change_announce(port);
}

// Returns the inverse of a lane map, or an empty vector if the map doesn't name each lane once.
std::vector<uint8_t> inverse(std::span<const uint32_t> map) {
    constexpr uint8_t missing = 4;
    std::vector<uint8_t> from(4, missing);
    for (uint8_t i = 0; i < 4; ++i) from[map[i]] = i;
    return std::ranges::count(from, missing) ? std::vector<uint8_t>() : from;
}

void qscf16_core_lane_map_set(const phy& core, const phyhub_lane_map_t& map) {
    if (!lane_map_check(core, map)) return;
    const lanes on = core.on.lane(0);
    const std::vector<uint8_t> from_tx = inverse(map.tx), from_rx = inverse(map.rx);
    if (from_tx.empty() || from_rx.empty()) return on.fail(PHYHUB_E_VALUE);

    const bool running = on.get(core.pmd.uc_active);
    lane_swap_set(on, reg::tx_lane_swap, map.tx);
    lane_swap_set(on, reg::rx_lane_swap, map.rx);
    if (running) {
        on.set(core.pmd.core_released, 0);
        uc_reset_set(core.pmd, on, true);
    }
    kavrel16_qsc_map_lanes(on, from_tx, from_rx);
    if (running) {
        uc_reset_set(core.pmd, on, false);
        on.set(core.pmd.core_released, 1);
    }
}

phyhub_lane_map_t qscf16_core_lane_map_get(const phy& core) {
    return {4, lane_swap_get(core.on, reg::rx_lane_swap), lane_swap_get(core.on, reg::tx_lane_swap)};
}

void qscf16_firmware_start(const phy& core) {
    uc_reset_set(core.pmd, core.on, false);
    kavrel16_qsc_wait_uc_active(core.on);
    uc_ready_wait(core.pmd, core.on, uc_start_ms); // the previous microcode may have set the active flag
    core.on.set(core.pmd.uc_hold, 1);
    kavrel16_qsc_init_kavrel16_qsc_info(core.on);
}

// Loads and starts the microcode, and then starts the computation of its CRC. In the meantime, the caller can run the
// first pass of other cores.
void qscf16_core_init_pass1(const phy& core, const phyhub_core_init_config_t& config, uint32_t core_status) {
    const lanes& on = core.on;
    if (core_status == 0) on.set(reg::pmd_core_resets, 3);
    for (const lanes& lane : core.all_lanes().on.each()) pulse(lane, reg::pmd_lane_resets);
    if (config.interface.ref_clock == PHYHUB_REFCLK_125) core_heartbeat_set(core.pmd, on, PHYHUB_REFCLK_125);
    const bool was_running = on.get(core.pmd.uc_active);
    qscf16_core_lane_map_set(core, config.lane_map);
    if (!was_running || !firmware_keep(core, config)) {
        firmware_load(core, config);
        qscf16_firmware_start(core);
    }
    if (config.flags & PHYHUB_INIT_VERIFY) ucode_crc_start(core.pmd, on, core.pmd.micro.image());
}

// Waits until the CRC of the microcode is computed, and checks it. With PHYHUB_LOAD_NONE, something other than the
// driver has loaded the microcode, so its CRC isn't known and isn't checked.
void finish_checksum(const phy& core, const phyhub_core_init_config_t& config) {
    constexpr uint32_t patience_ms = 100;
    if (config.load_method == PHYHUB_LOAD_NONE) return uc_ready_wait(core.pmd, core.on, patience_ms);
    ucode_crc_finish(core.pmd, core.on, core.pmd.micro.image(), patience_ms);
}

void start_pll(const phy& core, const phyhub_core_init_config_t& config) {
    if (config.interface.pll_multiplier == PHYHUB_PLL_OF_25G) {
        uc_core_config firmware = phy_firmware_core_config_get(core);
        firmware.cfg_bit10 = 1;
        phy_firmware_core_config_set(core, firmware);
    }
    if (config.flags & PHYHUB_INIT_PLL_OPTION) kavrel16_pmd_ctrl_d110_set(core.on);
    kavrel16_qsc_configure_pll(core.on, kavrel16_refclk(config.interface.ref_clock), first_multiplier);
}

void qscf16_core_init_pass2(const phy& core, const phyhub_core_init_config_t& config) {
    const lanes& on = core.on;
    if (config.flags & PHYHUB_INIT_VERIFY) finish_checksum(core, config);
    on.set(core.pmd.uc_hold, 0);
    lane_clock_set(core.pmd, on, config.lane_clock.enable != 0, config.lane_clock.value, config.lane_clock.flag);
    if (config.flags & PHYHUB_INIT_HIGH_SPEED) {
        qscf16_pcs_pmd_tx_hold_set(core.all_lanes().on, true);
        osr_mode_set(core.pmd, core.all_lanes().on, 0);
    }
    on.set(core.pmd.core_released, 0);
    start_pll(core, config);
    on.set(reg::main0_bit11, 1);
    an_timers_init(on);
    on.set(core.core.layout.master_lane, 0);
    fec_state_clear(on);
    on.set(core.pmd.core_released, 1);
}

void qscf16_core_init(const phy& core, const phyhub_core_init_config_t& config, uint32_t core_status) {
    if (runs_pass1(config)) qscf16_core_init_pass1(core.lane(0), config, core_status);
    if (runs_pass2(config)) qscf16_core_init_pass2(core.lane(0), config);
}

// The transmitter's taps are checked and applied together. If TX doesn't contain a tap, the present value of the tap is
// used.
void qscf16_phy_tx_set(const phy& port, const phyhub_phy_tx_t& tx) {
    const auto is_given = [&](auto value) { return tx.*value != PHYHUB_TX_UNSET; };
    if (std::none_of(tx_values, tx_values + tx_amplitude, is_given)) return;

    for (const lanes& lane : port.on.each()) {
        const auto tap = [&](uint32_t selector) {
            const auto value = tx_values[selector];
            return is_given(value) ? static_cast<int8_t>(tx.*value) : tx_afe_get(port.pmd, lane, selector);
        };
        kavrel16_qsc_apply_txfir_cfg(lane, {tap(tx_pre), tap(tx_main), tap(tx_post1), tap(tx_post2), tap(tx_post3)});
    }
}

void qscf16_phy_tx_option_set(const phy& port, uint8_t value) {
    port.on.set(port.pmd.lane_released, 0);
    kavrel16_pmd_tx_option_set(port.on, value);
    port.on.set(port.pmd.lane_released, 1);
}

// A Qscf16 core resets both directions of a port together. If the caller asks for different resets of the two
// directions, a hold takes precedence over a pulse, and a pulse over a release.
void qscf16_phy_reset_set(const phy& port, const phyhub_phy_reset_t& reset) {
    for (const uint32_t direction : {PHYHUB_RESET_HOLD, PHYHUB_RESET_PULSE, PHYHUB_RESET_RELEASE}) {
        if (reset.rx == direction || reset.tx == direction) return reset_apply(port.on, reg::speed_runs, direction);
    }
}

phyhub_phy_reset_t qscf16_phy_reset_get(const phy& port) {
    const uint32_t runs = port.on.get(reg::speed_runs);
    return {runs, runs};
}

void qscf16_phy_osr_mode_set(const phy& port, bool enable, uint32_t mode) {
    kavrel16_pmd_osr_override_set(port.on, enable, mode);
}

uint32_t qscf16_phy_osr_mode_get(const phy& port) { return kavrel16_pmd_osr_override_get(port.on); }

void qscf16_phy_rx_pcs_option2_set(const phy& port, uint32_t value) { port.on.set(reg::rx_option2, value); }

uint32_t qscf16_phy_rx_pcs_option2_get(const phy& port) { return port.on.get(reg::rx_option2); }

constexpr phyhub_driver_t make_driver() {
    phyhub_driver_t driver = qscf_generation_slots();
    driver.family = &qscf16;
    driver.core_lane_map_set = qscf16_core_lane_map_set;
    driver.core_lane_map_get = qscf16_core_lane_map_get;
    driver.core_init = qscf16_core_init;
    driver.phy_pll_multiplier_get = qscf16_phy_pll_multiplier_get;
    driver.phy_tx_set = qscf16_phy_tx_set;
    driver.phy_tx_get = tx_values_read;
    driver.phy_tx_option_set = qscf16_phy_tx_option_set;
    driver.phy_reset_set = qscf16_phy_reset_set;
    driver.phy_reset_get = qscf16_phy_reset_get;
    driver.phy_osr_mode_set = qscf16_phy_osr_mode_set;
    driver.phy_osr_mode_get = qscf16_phy_osr_mode_get;
    driver.phy_rx_pcs_option2_set = qscf16_phy_rx_pcs_option2_set;
    driver.phy_rx_pcs_option2_get = qscf16_phy_rx_pcs_option2_get;
    return driver;
}

}

constexpr family qscf16 = {
    .name = "Qscf16",
    .pmd = kavrel16_pmd,
    .models = {21, 21},
    .technology = 4,
    .version = [](uint32_t) { return 19U; },
    .core_option = &uc_core_config::cfg_bit10,
    .media_tx = {10, 65, 20, 0, 0},
    .dfe_taps = 6,
    .after_phy_init = after_phy_init,
    .speed = {.rules = speed_rules,
              .clockings = clockings,
              .rates = rates,
              .unknown_raw_rate = PHYHUB_E_FAIL,
              .prepare = prepare_speed,
              .pll_multiplier = pll_divider,
              .change_pll = change_pll},
    .fec = {.wide_25g_refusal = -1, .ambiguous_revision = 0},
    .an = {.refused_flags = PHYHUB_AN_OPTION2,
           .more_speeds = next_page_speeds,
           .rs_fec_at_any_speed = true,
           .partner_always_fec_able = true,
           .full_25g = id_25g_rs,
           .short_25g = id_25g_short,
           .oui_25g_cable = id_25g_cable},
};

}

constinit const phyhub_driver_t qscf16_driver = serdes::make_driver();
