// Powers up the whole port macro: starts its PLL, resets it, defines its ports and starts the SerDes core.
#include "host/time.h"
#include "port/bring_up.h"
#include "port/link/steps.h"
#include "port/serdes/pmd/pmd.h"
#include <algorithm>
#include <bit>

namespace {

using namespace port;

bool is_real_nimbra(const job& at) {
    return at.device.chip_cfg_id == chip_cfg::nimbra_a || at.device.chip_cfg_id == chip_cfg::nimbra_b;
}

bool is_strapped_fast(job& at) {
    constexpr uint32_t high_speed_strap = 0x25004C;
    return at.config.core_type == kavrel_16nm && lm_reg_rd(at.device, high_speed_strap) != 0;
}

bool lm_hw_pm_check_lcpll(job& at) {
    constexpr uint32_t power_down = 0x40100EC, reset = 0x40100F0, post_reset = 0x40100F4, status = 0x4010124;
    constexpr uint32_t locked = 1;
    if (!is_real_nimbra(at)) return true;

    if (lm_reg_rd(at.device, power_down) != 0) {
        lm_reg_wr(at.device, power_down, 0);
        lm_reg_wr(at.device, reset, 0);
        os_if_mdelay(10);
        lm_reg_wr(at.device, post_reset, 0);
    }
    return chip::poll(at.device, status, locked, locked, {100, 1000});
}

void lm_hw_pm_reset_port_macro(job& at) {
    constexpr pm_register core_control = global_register(0x214);
    constexpr uint64_t held = 24, released = 5;
    // It isn't documented what the next two registers do.
    if (is_real_nimbra(at)) lm_reg_wr(at.device, 0x401012C, 0);
    lm_reg_wr(at.device, 0x25104C, 0x3FF);
    at.write(core_control, held);
    os_if_udelay(200);
    at.write(core_control, released);
}

// Sets the reference clock, and waits until the SerDes core shows its id. The core only does so while it has a clock.
void lm_hw_pm_config_refclk(job& at) {
    constexpr uint32_t serdes_id = 0x900E, further_straps[] = {0x401013C, 0x4010140, 0x401014C};
    if (at.device.chip_cfg_id != chip_cfg::nimbra_b || at.config.core_type == vostrel) return;

    lm_reg_wr(at.device, refclk_strap, 1);
    for (const uint32_t strap : further_straps) lm_reg_wr(at.device, strap, 0);
    for (int i = 0; i < 100 && at.read_core(serdes_id) == 0; ++i) os_if_udelay(100);
}

int lm_hw_pm_init_port_table(job& at, uint8_t mode) {
    const mode_traits layout = traits_of(mode, at.config.phy_selection);
    at.shared.ports.clear(); // also clears their speeds, which would still influence the PLL
    if (layout.ports == 0) return at.fail(trace_error, "Port mode %d is not supported\n", mode);

    const uint32_t first = layout.first_lanes;
    for (int i = 0; i < layout.ports; ++i) at.shared.ports.push_back({first << i * std::popcount(first), layout.speed});
    return 0;
}

uint32_t driver_for(const job& at) {
    switch (at.config.core_type) {
    case kavrel: return PHYHUB_CORE_QSCF;
    case penrik: return PHYHUB_CORE_QSCE;
    case kavrel_16nm: return PHYHUB_CORE_QSCF16;
    case penrik_16nm:
    case vostrel: return PHYHUB_CORE_NONE;
    default: at.fail(trace_error, "Unknown pm core type %d\n", PHYHUB_CORE_QSCF); return PHYHUB_CORE_QSCF;
    }
}

phyhub_core_init_config_t core_config(job& at) {
    phyhub_core_init_config_t init = {.lane_map = {.count = at.config.num_of_lanes}};
    init.interface = pmm_speed_to_interface_config_get(at, at.shared.ports[0].speed);
    init.flags = PHYHUB_INIT_VERIFY | (is_strapped_fast(at) ? PHYHUB_INIT_HIGH_SPEED : 0);
    const lane_wiring wiring = lm_hw_pm_get_lane_map(at.config);
    for (uint32_t lane = 0; lane < init.lane_map.count; ++lane) {
        init.lane_map.rx[lane] = wiring.swap_rx >> 4 * lane & 0xF;
        init.lane_map.tx[lane] = wiring.swap_tx >> 4 * lane & 0xF;
    }
    return init;
}

std::string why_core_failed(const job& at, int status, int own_code) {
    const bool is_known = at.config.num_of_lanes != 0 && status != PHYHUB_E_UNAVAILABLE;
    if (!is_known) return "this tool can't start this core. For a link, type \"lmdev hwrm on; load_drv\"";
    switch (own_code) {
    case serdes::crc_mismatch: return "its microcode has a wrong CRC";
    case serdes::micro_not_started:
    case serdes::poll_timeout:
    case serdes::command_timeout: return "its microcontroller doesn't become ready";
    default: return "error " + std::to_string(own_code) + " of its driver";
    }
}

int lm_hw_pm_probe_core(job& at) {
    constexpr uint32_t address_strap = 0x4010154;
    if (is_real_nimbra(at)) lm_reg_wr(at.device, address_strap, at.config.core_addr);
    uint32_t found, identified; // both are ignored: the configuration decides the type
    phyhub_core_probe(at.handle(0).access, found, identified);
    at.shared.core_type = driver_for(at);

    int own_code = 0;
    if (const int status = phyhub_core_init(at.handle(0), core_config(at), 0, &own_code))
        return at.fail(trace_error, "The SerDes core didn't start (%d): %s\n", status,
                       why_core_failed(at, status, own_code).c_str());

    at.write_core(0xA000, 0xFFFC); // undocumented
    return 0;
}

phyhub_phy_tx_t tx_of(const lane_taps& taps, uint32_t speed) {
    if (!is_pam4(speed))
        return {.pre = taps.pre, .main = taps.main, .post = taps.post, .amplitude = taps.amplitude, .tap_mode = 2};
    return {.pre = taps.pam4_pre,
            .main = taps.pam4_main,
            .post = taps.pam4_post,
            .post2 = taps.pam4_post2,
            .post3 = taps.pam4_post3,
            .pre2 = taps.pam4_pre2,
            .signalling = 2};
}

void lm_hw_pm_phy_config_init(const job& at, port_record& port) {
    chip::trace(at.device, trace_detail, "phy_config_init(): lane_map == 0x%x\n", port.lane_mask);
    const lm_pm_port_config_t& config = at.config;
    const uint32_t lanes = port.lane_mask & ((1u << config.num_of_lanes) - 1);
    const int first = std::countr_zero(port.lane_mask);
    const lane_wiring wiring = lm_hw_pm_get_lane_map(config);
    port.init = {.polarity = {(wiring.polarity_rx & lanes) >> first, (wiring.polarity_tx & lanes) >> first}};
    std::transform(config.taps.begin(), config.taps.begin() + std::popcount(lanes), port.init.tx.begin(),
                   [&](const lane_taps& taps) { return tx_of(taps, config.speed); });
}

int lm_hw_pm_init_config(job& at) {
    if (lm_hw_pm_probe_core(at) != 0) return -1;

    for (port_record& port : at.shared.ports) {
        lm_hw_pm_phy_config_init(at, port);
        const phyhub_phy_inf_config_t interface = {port.speed <= 10000 ? PHYHUB_IF_SFI : PHYHUB_IF_KR, port.speed};
        if (at.config.core_type != vostrel) phyhub_phy_interface_config_set(at.handle(port.lane_mask), 0, interface);
    }
    return at.ok() ? 0 : -1;
}

int start_external_phys(job& at) {
    if (lm_hw_pm_get_phy_type(at.config) == phy_qp494) {
        lm_hw_pm_drive_gpio_a(at, true);
        os_if_udelay(100);
    }
    lm_hw_pm_drive_gpio_a(at, false);
    lm_reg_wr(at.device, 0x401023C, 0); // undocumented
    os_if_udelay(100);
    return lm_hw_pm_ext_phy_fw_download(at);
}

}

int lm_hw_pm_init_lcpll(job& at) {
    at.shared.port_mode.reset();
    at.shared.by_firmware.reset();
    at.core_failed = !lm_hw_pm_check_lcpll(at);
    if (at.core_failed) return at.fail(trace_error, "LCPLL is not locked!\n");

    lm_hw_pm_reset_port_macro(at);
    lm_hw_pm_config_refclk(at);
    const int status = lm_hw_pm_init(at);
    lm_hw_pm_config_port_regs(at);
    if (status != 0 || !at.ok()) return -1;
    return at.behind_10gbase_t() ? start_external_phys(at) : 0;
}

int lm_hw_pm_init(job& at) {
    const uint8_t mode = mode_at_speed(at.config.port_mode, at.config.speed);
    if (mode != at.config.port_mode && at.config.speed == 25000 && at.has_port()) lm_hw_pm_autoneg_set(at);
    if (at.shared.port_mode == mode) return 0;

    at.shared.port_mode.reset();
    at.core_failed = at.core_failed || lm_hw_pm_init_port_table(at, mode) != 0 || lm_hw_pm_init_config(at) != 0;
    if (at.core_failed) return -1;

    at.shared.port_mode = mode;
    return 0;
}

bool lm_hw_pm_has_high_speed_port(job& at) {
    const auto is_high = [](uint32_t speed) { return speed == 25000 || speed == 50000 || speed == 100000; };
    const auto runs_fast = [&](const port_record& port) {
        return is_high(port.speed_in_use) || is_high(port.link_speed);
    };
    return is_strapped_fast(at) || std::ranges::any_of(at.shared.ports, runs_fast);
}
