// Sets up the lanes of one port: speed, forward error correction (FEC) and the pins of the module. Reads the state of
// the link.
#include "chip/gpio.h"
#include "port/link/steps.h"
#include <algorithm>

namespace {

using namespace port;

uint32_t interface_for(const job& at, uint32_t speed) {
    const bool kr = at.config.interface_type == backplane, external = at.behind_10gbase_t();
    switch (speed) {
    case 10:
    case 100:
    case 1000:
    case 2500: return external ? PHYHUB_IF_SGMII : PHYHUB_IF_1000X;
    case 10000: return external ? PHYHUB_IF_XFI : kr ? PHYHUB_IF_KR : PHYHUB_IF_SFI;
    case 25000:
    case 50100: return kr ? PHYHUB_IF_KR : PHYHUB_IF_CR;
    case 20000:
    case 50000:
    case 100100: return kr ? PHYHUB_IF_KR2 : PHYHUB_IF_CR2;
    case 40000:
    case 100000: return kr ? PHYHUB_IF_KR4 : PHYHUB_IF_CR4;
    default: return PHYHUB_IF_RAW;
    }
}

void drive_pin(job& at, uint8_t pin, bool level) {
    if (pin != no_pin && lm_hw_gpio_write(at.device, pin, level) != 0)
        at.fail(trace_error, "The NVRAM's configuration uses GPIO %d, which the chip doesn't have\n", pin);
}

void lm_hw_pm_drive_gpio_b(job& at, bool enable) { drive_pin(at, at.config.sfp_ctrl_tx_laser, !enable); }

int set_interface(job& at, phyhub_phy_inf_config_t interface) {
    constexpr uint8_t fiber = 3;
    if (!at.config.an_enabled && lm_hw_pm_autoneg_set(at) != 0) return at.fail(trace_error, "Failed setting AN mode\n");

    at.own().interface = interface;
    if (lm_hw_pm_ext_phy_speed_match(at)) return 0;

    if (at.config.conn_type == fiber && interface.data_rate == 10000) interface.modes |= PHYHUB_MODE_LANE_OPTION;
    if (phyhub_phy_interface_config_set(at.own_lanes(), 0, interface) == 0) return 0;
    return at.fail(trace_error, "Failed setting interface config\n");
}

// Sets forward error correction (FEC) and link training as the configuration asks. At 1G and 10G, FEC is always off. If
// the SerDes core can't do FEC or link training at this speed, an error is traced, and the bring-up goes on, because
// the link may still come up.
void set_fec_and_training(job& at) {
    const phyhub_phy_access_t lanes = at.own_lanes();
    const uint16_t options = at.config.option_flag;
    const uint32_t speed = at.config.speed;
    if (uint32_t running; phyhub_phy_reg_read(lanes, PHYHUB_REG_PCS | pcs_speed_control, running) == 0) {
        phyhub_phy_reg_write(lanes, PHYHUB_REG_PCS | pcs_speed_control, 0);
        phyhub_phy_reg_write(lanes, PHYHUB_REG_PCS | pcs_speed_control, running);
    }
    phyhub_phy_fec_enable_set(lanes, 0);
    phyhub_phy_fec_enable_set(lanes, PHYHUB_FEC_RS);

    const auto check = [&](const char* what, int status) {
        if (status != 0) at.fail(trace_error, "The port doesn't support %s at %d Mb/s (%d)\n", what, speed, status);
    };
    if (speed != 1000 && speed != 10000) {
        if (options & with_base_r_fec) check("BASE-R FEC", phyhub_phy_fec_enable_set(lanes, 1));
        if (options & with_rs_fec) check("RS FEC", phyhub_phy_fec_enable_set(lanes, PHYHUB_FEC_RS | 1));
    }
    const int status = phyhub_phy_lane_option_set(lanes, options & with_training ? 3 : 0);
    if (options & with_training) check("link training", status);
}

int start_line(job& at) {
    if (!at.config.an_enabled) {
        set_fec_and_training(at);
        return 0;
    }
    lm_hw_pm_autoneg_ability_set(at);
    return lm_hw_pm_autoneg_set(at) == 0 ? 0 : at.fail(trace_error, "Failed setting AN mode\n");
}

// Writes registers of the transmitters of all four lanes directly, not by the functions of the SerDes driver. Register
// 0xD133 holds the number of the transmitter's output stages that no tap uses.
void trim_transmitters(job& at) {
    constexpr uint32_t pmd_of_lane0 = 0x08000000, pmd_of_all = 0x08060000;
    at.write_core(pmd_of_all | 0xD0D2, at.read_core(pmd_of_lane0 | 0xD0D2) | 1);
    at.write_core(pmd_of_all | 0xD133, 8);
}

int trace_core(job& at) {
    phyhub_core_info_t info;
    if (phyhub_core_info_get(at.own_lanes(), info) != 0) return at.fail(trace_error, "Failed getting core info\n");

    chip::trace(at.device, trace_detail, "PHY: core_version=0x%x, serdes_id=0x%x, PHYID=0x%x/0x%x, %s\n",
                info.core_version, info.serdes_id, info.phy_id2, info.phy_id3, info.name.c_str());
    return 0;
}

void set_single_port_mode(job& at, bool on) {
    at.read_core(main0_setup); // the first read may return an old value
    const uint32_t setup = at.read_core(main0_setup) & ~single_port_mode;
    at.write_core(main0_setup, on ? setup | single_port_mode : setup);
}

// Sets the port's speed. If the port negotiates its speed itself, there is nothing to set.
int take_speed(job& at) {
    port_record& port = at.own();
    port.link_speed = 0;
    port.speed_in_use = at.config.an_enabled ? 0 : at.config.speed;
    port.high_speed = lm_hw_pm_has_high_speed_port(at);

    phyhub_phy_inf_config_t interface = pmm_speed_to_interface_config_get(at, port.speed_in_use);
    interface.pll_multiplier = port.high_speed ? PHYHUB_PLL_OF_25G : 0;
    if ((at.behind_10gbase_t() || !at.config.an_enabled) && set_interface(at, interface) != 0) return -1;

    port.interface_in_use = interface.type;
    return 0;
}

int lm_hw_pm_phy_init(job& at) {
    if (const int status = phyhub_phy_init(at.own_lanes(), at.own().init))
        return at.fail(trace_error, "Failed calling phyhub_phy_init 0x%x\n", status);

    const bool external = at.behind_10gbase_t();
    set_single_port_mode(at, !external);
    if (take_speed(at) != 0 || trace_core(at) != 0) return -1;
    if (!external && start_line(at) != 0) return -1;

    if (at.config.core_type == kavrel_16nm) trim_transmitters(at);
    lm_hw_pm_power_set(at, true);
    return 0;
}

// Gives the ports that run at 1G the same PLL setting as the other ports, because all ports share the PLL. 1G works
// with the setting for 25G, and with the one for slower ports.
void lm_hw_pm_reconfigure_port(job& at, bool high_speed) {
    for (uint32_t i = 0; i < at.shared.ports.size(); ++i) {
        port_record& port = at.shared.ports[i];
        if (port.speed_in_use != 1000 || port.high_speed == high_speed) continue;

        port.high_speed = high_speed;
        port.interface.pll_multiplier = high_speed ? PHYHUB_PLL_OF_25G : 0;
        if (phyhub_phy_interface_config_set(at.handle(port.lane_mask), 0, port.interface) == 0) continue;
        at.fail(trace_error, "Failed reconfigure port %x\n", i);
        return;
    }
}

int config_phy_side(job& at) {
    if (lm_hw_pm_init(at) != 0) return -1;
    if (!at.has_port())
        return at.fail(trace_error, "Port mode %d has no port %d\n", at.config.port_mode, at.config.port_idx);
    if (!lm_hw_pm_ext_phy_speed_match(at) && lm_hw_pm_phy_init(at) != 0) return -1;

    if (at.behind_10gbase_t()) {
        lm_hw_pm_ext_phy_config_an(at);
        lm_hw_pm_config_port_map(at);
        return 0;
    }
    if (lm_hw_pm_get_phy_type(at.config) == phy_qg194) lm_hw_pm_gphy_init(at);
    lm_hw_pm_set_port_gpios(at, true);
    lm_hw_pm_config_port_map(at);
    if (at.config.core_type != vostrel) lm_hw_pm_reconfigure_port(at, at.own().high_speed);
    return 0;
}

uint32_t serdes_link_speed(job& at) {
    const phyhub_phy_access_t lanes = at.own_lanes();
    uint32_t link = 0;
    phyhub_phy_inf_config_t interface;
    phyhub_phy_link_status_get(lanes, link);
    if (link) phyhub_phy_interface_config_get(lanes, PHYHUB_REFCLK_156, interface);
    return at.own().link_speed = interface.data_rate;
}

bool loops_at_phy(const lm_pm_port_config_t& config) {
    return config.lpbk >= loop_internal_phy && config.lpbk <= loop_external;
}

// While no port has a link, the SerDes core is in single-port mode, so that each port can negotiate as if it were the
// only one. The first link ends this mode.
void lm_hw_pm_config_multi_lane(job& at) {
    constexpr uint32_t at_25g = 2;
    const std::vector<port_record>& ports = at.shared.ports;
    if (at.config.core_type == vostrel || ports.size() < 2) return;

    const auto linked = std::ranges::find_if(ports, &port_record::link_speed);
    const uint32_t setup = at.read_core(main0_setup);
    const bool alone = setup & single_port_mode;
    if (linked == ports.end() && !alone) at.write_core(main0_setup, setup | single_port_mode);
    if (linked != ports.end() && alone)
        at.write_core(main0_setup, (setup & ~(single_port_mode | at_25g)) | (linked->link_speed == 25000 ? at_25g : 0));
}

}

int lm_hw_pm_config_port(job& at) {
    const lm_pm_port_config_t& config = at.config;
    if (loops_at_phy(config))
        return at.fail(trace_error,
                       "Only the firmware can loop a port at its PHY: type \"lmdev hwrm on; load_drv XMAC_LB\"\n");
    if (!(config.option_flag & no_link_flap) && config_phy_side(at) != 0) return -1;

    lm_hw_pm_config_mac(at, config.speed != 0 ? config.speed : usual_speed);
    lm_reg_wr(at.device, refclk_strap, 0);
    return 0;
}

phyhub_phy_inf_config_t pmm_speed_to_interface_config_get(const job& at, uint32_t speed) {
    constexpr uint32_t by_medium[] = {PHYHUB_IF_RAW, PHYHUB_IF_KR,  PHYHUB_IF_KR2,   PHYHUB_IF_KR4,
                                      PHYHUB_IF_XFI, PHYHUB_IF_SFI, PHYHUB_IF_1000X, PHYHUB_IF_SGMII};
    constexpr uint32_t refclk_312 = 5;
    const lm_pm_port_config_t& config = at.config;
    const uint32_t clock = config.core_type == vostrel && config.phy_ref_clock == 0 ? refclk_312 : 0;
    if (const uint32_t type = interface_for(at, speed)) return {.type = type, .data_rate = speed, .ref_clock = clock};

    const uint8_t medium = config.interface_type;
    return {.type = medium < std::size(by_medium) ? by_medium[medium] : PHYHUB_IF_RAW, .ref_clock = clock};
}

uint32_t lm_hw_pm_get_link_status(job& at) {
    // With a loopback in the PHY, the port counts as having no link. It may still have one from an earlier bring-up,
    // but that isn't the loopback that was asked for.
    if (!at.has_port() || loops_at_phy(at.config)) return 0;

    const uint32_t speed = at.behind_10gbase_t() ? lm_hw_pm_ext_phy_link_status(at) : serdes_link_speed(at);
    lm_hw_pm_set_link_led(at, speed != 0);
    if (!at.behind_10gbase_t()) lm_hw_pm_config_multi_lane(at);
    return speed;
}

int lm_hw_pm_power_set(job& at, bool on) {
    const uint32_t state = on ? PHYHUB_POWER_ON : PHYHUB_POWER_OFF;
    if (at.has_port() && phyhub_phy_power_set(at.own_lanes(), {state, state}) == 0) return 0;
    return at.fail(trace_error, "phyhub_phy_power_set() failed\n");
}

void lm_hw_pm_set_port_gpios(job& at, bool enable) {
    const lm_pm_port_config_t& config = at.config;
    if (at.behind_10gbase_t()) return;

    lm_hw_pm_drive_gpio_a(at, enable && !(config.option_flag & power_held_off));
    if (enable) {
        drive_pin(at, config.qsfp_ctrl_reset, true);
        drive_pin(at, config.qsfp_ctrl_lp_mode, false);
    }
    lm_hw_pm_drive_gpio_b(at, enable && !(config.option_flag & laser_held_off));
}

void lm_hw_pm_drive_gpio_a(job& at, bool enable) { drive_pin(at, at.config.sfp_ctrl_pwr_dis, !enable); }
