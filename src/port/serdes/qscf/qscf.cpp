// The driver for Qscf cores (models 20 and 21).
#include "port/serdes/operations/pcs.h"
#include "port/serdes/operations/slots.h"

namespace serdes {
namespace {

using enum equalisers;
using enum medium;

// clang-format off
constexpr speed_rule speed_rules[] = {
  // lanes, Mb/s, needs,    unless        id    equalisers  media     PLL
    {1, 11000, 0,           raw | copper, id_11g,    none},
    {2, 20000, alternative, 0,            id_20g_x2, none,  electrical},
    {2, 21000, 0,           0,            id_21g_x2, none,  electrical},
    {2, 21200, 0,           0,            id_21g_x2, none,  electrical},
    {2, 42000, 0,           0,            id_42g_x2, both,  electrical},
    {2, 53000, 0,           alternative,  id_50g_x2, usual, as_asked, {175, 165}},
    {4, 10000, 0,           0,            id_10g_x4, none},
};

constexpr speed_clocking clockings[] = {{id_53g_x4, 1, {165, 165}}, {id_10g_x4, 5, {160, 200}}};

constexpr uint8_t any = rate_exception::any;
constexpr rate_exception rates[] = {
  // ids                   clock, PLL code
    {id_50g_x2, id_50g_x2, 0,     10,  53000},
    {id_106g,   id_106g,   any,   10,  106000},
    {id_106g,   id_106g,   any,   any, 100000},
};
// clang-format on

constexpr step before_speed_start[] = {{reg::main0_bit11, 1}};

uint32_t core_version(uint32_t serdes_id) {
    const uint32_t model = serdes_id & 0x3F, revision = serdes_id >> 14, step = serdes_id >> 11 & 7;
    if (model == 20 && revision == 0) return 5;
    if (model == 20 && revision == 1 && step <= 1) return step == 0 ? 6 : 21;
    return model == 21 && revision == 3 ? 35 : 0;
}

// Prepares the lanes for a new speed. 10G on four lanes works only in one revision of the core, and is an error in the
// others.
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
    config.vco_mhz = vco_mhz(ref_clock, multiplier);

    on.set(port.pmd.core_released, 0);
    uc_reset_set(port.pmd, on, false);
    on.set(port.pmd.pll_code, pll_divider_to_code(multiplier).value_or(0));
    pll_change_announce(port);
    uc_core_config_set(port.pmd, on, config);
    on.set(port.pmd.core_released, 1);
}

void load_microcode(const phy& core, const phyhub_core_init_config_t& config, uint32_t core_status) {
    const lanes& on = core.on;
    const bool may_keep_running = on.get(reg::revision) == 1 || is_model_21(on);
    if (core_status == 0) on.set(reg::pmd_core_resets, 3);
    if (may_keep_running && on.get(core.pmd.uc_active) && firmware_keep(core, config)) return;

    if (config.interface.ref_clock == PHYHUB_REFCLK_125) core_heartbeat_set(core.pmd, on, PHYHUB_REFCLK_125);
    firmware_load(core, config);
}

void start_microcode(const phy& core, const phyhub_core_init_config_t& config) {
    core.on.set({{core.pmd.uc_hold, 1}, {core.pmd.uc_active, 1}});
    uc_reset_set(core.pmd, core.on, false);
    if (config.load_method != PHYHUB_LOAD_NONE && config.flags & PHYHUB_INIT_VERIFY) {
        uc_ready_wait(core.pmd, core.on, uc_start_ms);
        ucode_crc_verify(core.pmd, core.on, core.pmd.micro.image());
    }
    core.on.set(core.pmd.uc_hold, 0);
}

void configure_core(const phy& core, const phyhub_core_init_config_t& config) {
    constexpr uint32_t pll_175 = 10, vco_175 = 214; // the codes of multiplier 175, for the PLL and for the microcode
    const lanes& on = core.on;
    const auto [clock_enable, clock_value, clock_flag] = config.lane_clock;

    if (core.handle.flags & PHYHUB_PHY_PCS_BYPASSED) core.all_lanes().on.set(reg::without_pcs, 1);
    on.set(core.pmd.pll_code, pll_175);
    core_lane_map_set(core, config.lane_map);
    if (is_model_21(on)) on.set(reg::main0_bit11, 1);
    an_timers_init(on);
    on.set(core.core.layout.master_lane, 0);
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

// Fails if the port negotiates its speed, because then the PCS controls the resets, and the caller can't.
void refuse_during_autoneg(const phy& port) {
    if (phy_firmware_lane_config_get(port).an_from_pcs) port.on.fail(PHYHUB_E_UNAVAILABLE);
}

void qscf_phy_reset_set(const phy& port, const phyhub_phy_reset_t& reset) {
    refuse_during_autoneg(port);
    qscf_pmd_driver.phy_reset_set(port, reset);
}

phyhub_phy_reset_t qscf_phy_reset_get(const phy& port) {
    refuse_during_autoneg(port);
    return qscf_pmd_driver.phy_reset_get(port);
}

constexpr phyhub_driver_t make_driver() {
    phyhub_driver_t driver = qscf_generation_slots();
    driver.family = &qscf;
    driver.core_init = qscf_core_init;
    driver.phy_pll_multiplier_get = qscf_phy_pll_multiplier_get;
    driver.phy_reset_set = qscf_phy_reset_set;
    driver.phy_reset_get = qscf_phy_reset_get;
    return driver;
}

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
              .clockings = clockings,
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
           .full_25g = id_25g_backplane,
           .short_25g = id_25g_backplane,
           .oui_25g_cable = id_25g_backplane},
};

}

constinit const phyhub_driver_t qscf_driver = serdes::make_driver();
