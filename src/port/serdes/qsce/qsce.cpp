// The driver for qsce cores (models 18 and 19), the generation before Qscf. Their lanes run at up to 12.5 Gb/s.
#include "port/serdes/qsce/qsce.h"
#include "port/serdes/operations/slots.h"
#include "port/serdes/phyhub.h"

namespace serdes {
namespace {

constexpr uint8_t oui_flags[] = {13, 12, 15, 14, 11, 10};
constexpr uint16_t clock_modes = 0x9002;
constexpr bits ref_clock = pcs(0x9000, 15, 13), rx_fec = pcs(0xC134, 2, 0);

constexpr uint8_t model_4 = 18, model_12 = 19; // qsce4 and qsce12
constexpr uint32_t version_4 = 3, version_12 = 4;

// The masked id is compared without a shift, so the model field must begin at bit 0. Model 18
// gives version 3, and any other model gives 4; the family's list of models has just 18 and 19.
uint32_t core_version(uint32_t serdes_id) {
    return (serdes_id & reg::model.mask()) == model_4 ? version_4 : version_12;
}

// The name is chosen by core_version, so core_info_get must fill the structure first.
phyhub_core_info_t qsce_core_info_get(const phy& core) {
    phyhub_core_info_t info = core_info_get(core);
    info.name = phyhub_core_version_name(info.core_version == version_4 ? "qsce4" : "qsce12", info.serdes_id);
    return info;
}

// Describes the image that qsce_microcode returns and reads nothing from the core, so the answer
// is the same before and after a load.
std::array<uint32_t, 2> qsce_core_firmware_info_get(const phy&) {
    return {qsce_microcode().version, qsce_microcode().crc};
}

// Requests up to PHYHUB_RESET_PULSE are accepted but change nothing; larger values fail.
void qsce_core_reset_set(const phy& core, uint32_t direction) {
    if (direction > PHYHUB_RESET_PULSE) core.on.fail(PHYHUB_E_UNAVAILABLE);
}

// The caller must hold the core's datapath in reset.
void qsce_phy_firmware_core_config_set(const phy& core, const uc_core_config& config) {
    // Two fields are passed on, in the order of their declaration. The other fields of CONFIG are
    // dropped and take their defaults.
    uc_core_config_set(core.pmd, core.on.lane(0), {config.core_cfg_from_pcs, config.vco_code});
}

void qsce_firmware_load(const phy& core, const phyhub_core_init_config_t& config) {
    if (config.load_method > PHYHUB_LOAD_EXTERNAL) return core.on.fail(PHYHUB_E_VALUE);
    if (config.load_method == PHYHUB_LOAD_EXTERNAL && !config.loader) return core.on.fail(PHYHUB_E_PARAM);
    // An error from an earlier step also stops the load.
    if (!core.on.ok()) return;

    // The load reports into its own status, so whatever error code it gives, the caller sees
    // PHYHUB_E_MICROCODE.
    int status = 0;
    firmware_load(core.reporting_to(status), config);
    if (status != 0) core.on.fail(PHYHUB_E_MICROCODE);
}

// Any clock other than PHYHUB_REFCLK_125 is treated as the 156 one and written as 3. The heartbeat
// still gets the caller's own value.
void qsce_pcs_refclk_set(const lanes& on, uint32_t clock) {
    constexpr uint32_t clock_125 = 2, clock_156 = 3;
    on.set(ref_clock, clock == PHYHUB_REFCLK_125 ? clock_125 : clock_156);
    core_heartbeat_set(qsce_pmd, on, clock);
}

void qsce_core_init_pass1(const phy& core, const phyhub_core_init_config_t& config, uint32_t core_status) {
    const lanes& on = core.on;
    // Pass 2 sets uc_active, so a core that is already running is neither reset nor loaded again.
    if (on.get(core.pmd.uc_active)) return;

    // The same field is written twice, first 0 and then 3, so the order of this list matters. A
    // core_status other than 0 leaves the resets alone.
    if (core_status == 0) on.set({{reg::pmd_core_resets, 0}, {reg::pmd_core_resets, 3}});
    qsce_pcs_refclk_set(on, config.interface.ref_clock);
    qsce_firmware_load(core, config);
}

void qsce_core_init_pass2(const phy& core, const phyhub_core_init_config_t& config) {
    constexpr uint32_t first_of_gang = QSCE_MODE_GANGED | QSCE_MODE_CORE_A;
    // ON refers to the lane that the caller chose, lane 0. ALL is a copy, because the phy that
    // all_lanes returns is gone after this line.
    const lanes &on = core.on, all = core.all_lanes().on;

    // uc_hold is raised before uc_active and stays at 1 until the optional CRC check is over.
    on.set({{core.pmd.uc_hold, 1}, {core.pmd.uc_active, 1}, {qsce_uc_released, 1}});
    if (config.flags & PHYHUB_INIT_VERIFY) ucode_crc_verify(core.pmd, on, qsce_microcode());
    on.set(core.pmd.uc_hold, 0);

    if (core.handle.flags & PHYHUB_PHY_PCS_BYPASSED) all.set(reg::without_pcs, 1);
    core_lane_map_set(core, config.lane_map);
    // Both bits must be present, 0x60 together. Core B with mode 0xA0 has only 0x20 of them, so
    // its role is not written here.
    if ((config.interface.modes & first_of_gang) == first_of_gang) on.set(qsce_reg::gang_role, 0);
    qsce_pcs_an_timers_init(on);
    all.set(pcs(0xA000), 0xFFFC);
    on.set({{core.core.layout.master_lane, 0}, {pcs(0xA001, 6, 4), 7}});

    // The divider and the core word are written while the core is held in reset, as the core word
    // requires. The release at the end must stay last.
    on.set(core.pmd.core_released, 0);
    qsce_pmd_pll_div_set(on, *qsce_pll_mode_to_div(qsce_pll_66, config.interface.ref_clock));
    uc_core_config_set(core.pmd, on, qsce_first_core_config);
    all.set(pcs(0xC133), 0);
    on.set(core.pmd.core_released, 1);
}

// Both passes can run in one call, or each in a call of its own. Pass 1 loads the firmware that
// pass 2 starts, so pass 1 must come first.
void qsce_core_init(const phy& core, const phyhub_core_init_config_t& config, uint32_t core_status) {
    if (runs_pass1(config)) qsce_core_init_pass1(core.lane(0), config, core_status);
    if (runs_pass2(config)) qsce_core_init_pass2(core.lane(0), config);
}

// Switches FEC on or off. A qsce core has only BASE-R FEC.
void qsce_phy_fec_enable_set(const phy& port, uint32_t word) {
    constexpr uint32_t rx_fec_on = 4;
    // Only bit 0 counts: 1 and 3 switch FEC on, 0 and 2 switch it off.
    const bool enable = word & 1;
    port.on.set(reg::tx_base_r_fec, enable);
    port.on.set(rx_fec, enable ? rx_fec_on : 0);
    speed_restart_if_running(port);
}

// While clause 73 runs, the negotiated result counts and not the local setting. Otherwise FEC is
// reported as on only if the speed is running too.
uint32_t qsce_phy_fec_enable_get(const phy& port, uint32_t) {
    constexpr bits cl73_runs = pcs(0xC180, 8), fec_negotiated = pcs(0xC1AB, 3);
    if (port.on.get(cl73_runs)) return port.on.get(fec_negotiated);
    return port.on.get(reg::speed_runs) && port.on.get(reg::tx_base_r_fec);
}

void qsce_phy_lane_option_set(const phy& port, uint32_t training) {
    constexpr uint32_t switched_on = 0xF, without_restart = 0x80;
    // Without the equaliser in the lane's firmware configuration there is no training to change,
    // so the call fails before any write.
    if (!phy_firmware_lane_config_get(port).equaliser) return port.on.fail(PHYHUB_E_VALUE);

    // The first lane controls the others, so it is changed last.
    const std::vector<lanes> each = port.on.each();
    for (auto lane = each.rbegin(); lane != each.rend(); ++lane)
        training_write(port.pmd, *lane, training & switched_on);
    // Bit 7 suppresses the restart. For example, 0x8F writes 0xF to each lane and returns here,
    // while 0x0F goes on to the check below.
    if (training & without_restart) return;

    const lanes first = port.first_lane().on;
    const uint32_t id = first.get(reg::final_speed_id);
    // Gang speeds are restarted even if speed_runs reads 0 on this core.
    if (first.get(reg::speed_runs) || (id >= qsce_id::gang_100g && id <= qsce_id::gang_127g))
        pulse(first, reg::speed_runs);
}

// A qsce core has only the clock mode MODE1. The function fails if the caller also requests another setting: MODE2 must
// be UINT32_MAX, and RX_CLOCK must be 0.
void qsce_phy_clock_ctrl_set(const phy& port, const phyhub_clock_ctrl_t& clocks) {
    if (clocks.mode2 != UINT32_MAX || clocks.rx_clock != 0) return port.on.fail(PHYHUB_E_UNAVAILABLE);
    // One register holds the modes, and clock_mode_of picks the field that belongs to this port.
    port.first_lane().on.set(clock_mode_of(port, clock_modes), clocks.mode1);
}

phyhub_clock_ctrl_t qsce_phy_clock_ctrl_get(const phy& port) {
    return {.mode1 = port.on.get(clock_mode_of(port, clock_modes))};
}

// The field has one bit: mode 1 is stored as 0 and mode 2 as 1. The getter adds the 1 again.
void qsce_phy_pcs_lane_mode_set(const phy& port, uint32_t mode) {
    if (mode != 1 && mode != 2) return port.on.fail(PHYHUB_E_PARAM);
    port.first_lane().on.set(qsce_reg::lane_mode, mode - 1);
}

uint32_t qsce_phy_pcs_lane_mode_get(const phy& port) { return port.first_lane().on.get(qsce_reg::lane_mode) + 1; }

// Returns the register's value without a sign, unlike the shared operation.
int32_t qsce_phy_tx_pi_freq_override_get(const phy& port) {
    // The mask removes the copies of the sign bit above the field, so -1 comes back as the mask
    // itself.
    return phy_tx_pi_freq_override_get(port) & port.pmd.tx_pi_value.mask();
}

// A slot that is not named here keeps the shared operation. Four slots are given ignored or
// nothing instead, so the shared versions do not run for a qsce core.
constexpr phyhub_driver_t make_driver() {
    phyhub_driver_t driver = shared_slots;
    driver.family = &qsce;
    driver.core_info_get = qsce_core_info_get;
    driver.core_firmware_info_get = qsce_core_firmware_info_get;
    driver.core_reset_set = qsce_core_reset_set;
    driver.core_init = qsce_core_init;
    driver.phy_firmware_core_config_set = qsce_phy_firmware_core_config_set;
    driver.phy_interface_config_set = qsce_phy_interface_config_set;
    driver.phy_interface_config_get = qsce_phy_interface_config_get;
    driver.phy_tx_pi_freq_override_get = qsce_phy_tx_pi_freq_override_get;
    driver.phy_fec_enable_set = qsce_phy_fec_enable_set;
    driver.phy_fec_enable_get = qsce_phy_fec_enable_get;
    driver.phy_lane_option_set = qsce_phy_lane_option_set;
    driver.phy_clock_ctrl_set = qsce_phy_clock_ctrl_set;
    driver.phy_clock_ctrl_get = qsce_phy_clock_ctrl_get;
    driver.phy_pcs_userspeed_set = qsce_phy_pcs_userspeed_set;
    driver.phy_status_clear = qsce_phy_status_clear;
    driver.phy_pcs_lane_mode_set = qsce_phy_pcs_lane_mode_set;
    driver.phy_pcs_lane_mode_get = qsce_phy_pcs_lane_mode_get;
    driver.phy_autoneg_ability_set = qsce_phy_autoneg_ability_set;
    driver.phy_autoneg_ability_get = qsce_phy_autoneg_ability_get;
    driver.phy_autoneg_remote_ability_get = qsce_phy_autoneg_remote_ability_get;
    driver.phy_autoneg_set = qsce_phy_autoneg_set;
    driver.phy_autoneg_get = qsce_phy_autoneg_get;
    driver.phy_reset_set = ignored;
    driver.phy_reset_get = nothing;
    driver.phy_pll_multiplier_get = nothing;
    driver.phy_autoneg_status_get = nothing;
    return driver;
}

}

// The description that shared code uses for a qsce core. make_driver needs just its address, so
// the definition can follow it. The functions of this driver also read its layout, for example
// master_lane in pass 2 and an_done for the autonegotiation state.
constexpr family qsce = {
    .name = "qsce",
    .pmd = qsce_pmd,
    .layout = {.link_up = pcs(0xC154, 1),
               .link_fault = pcs(0xC153, 8),
               .master_lane = pcs(0x9000, 9, 8),
               .pll_changed = pcs(0x9000, 10),
               .rx_option = pcs(0xC130, 2),
               .an_done = pcs(0xC1AC, 15),
               .oui_flags = pcs(0xC188),
               .oui_flag_bits = oui_flags,
               .pmd_power_down = std::nullopt,
               .loader_gate = pcs(0x9010, 8),
               .loopback_lanes = pcs(0x9009, 7, 4),
               .loopback_overrides = 0x43,
               .loopback_restarts_speed = false},
    .models = {model_4, model_12},
    .technology = 3,
    .version = core_version,
    .media_tx = {12, 100, 0, 0, 0, 12},
    .dfe_taps = 5,
    .phy_init_clears_lanes = false,
};

}

constinit const phyhub_driver_t qsce_driver = serdes::make_driver();
