// The MAC of a port: sets its speed, the largest frame, its flow control and its loopback.
#include "host/time.h"
#include "port/link/steps.h"
#include "port/link/xlmac.h"

namespace {

using namespace port;

constexpr uint64_t running = XLMAC_CTRL_TX_EN | XLMAC_CTRL_RX_EN;
constexpr uint64_t looped = XLMAC_CTRL_LOCAL_LPBK | XLMAC_CTRL_LOCAL_LPBK_LEAK_ENB;

uint64_t speed_mode(uint32_t speed) {
    switch (speed) {
    case 10: return 0x00;
    case 100: return 0x10;
    case 1000: return 0x20;
    case 2500: return 0x30;
    default: return 0x40; // 10G and above
    }
}

constexpr uint32_t slot_enables = 0xC;
uint32_t slot_register(const job& at) { return 0x251060 + 4u * at.config.pm_port_num; }

// Resets the port's connection to the rest of the chip for 100 microseconds. Also sets the bits ENABLES in the
// configuration register, which all ports share.
void pulse_port_reset(job& at, uint32_t enables) {
    constexpr uint32_t port_config = 0x250060;
    const uint32_t reset = 0x100u << at.config.port_idx, value = lm_reg_rd(at.device, port_config) | enables;
    lm_reg_wr(at.device, port_config, value | reset);
    os_if_udelay(100);
    lm_reg_wr(at.device, port_config, value & ~reset);
}

constexpr uint64_t pfc_on =
    XLMAC_PFC_CTRL_TX_PFC_EN_HI | XLMAC_PFC_CTRL_RX_PFC_EN_HI | XLMAC_PFC_CTRL_PFC_REFRESH_EN_HI;

uint32_t high(uint64_t value) { return static_cast<uint32_t>(value >> 32); }
uint32_t low(uint64_t value) { return static_cast<uint32_t>(value); }

// Switches normal flow control on for the directions in WAYS, and off for the others. Returns the new values of the
// registers PAUSE_CTRL and LLFC_CTRL.
std::pair<uint64_t, uint64_t> set_pause_ways(job& at, uint8_t ways) {
    const auto set = [&](xlmac_register index, uint64_t rx, uint64_t tx) {
        return at.modify(xlmac(at.device, index), rx | tx, (ways & pause_rx ? rx : 0) | (ways & pause_tx ? tx : 0));
    };
    return {set(xlmac_pause_ctrl, XLMAC_PAUSE_CTRL_RX_PAUSE_EN, XLMAC_PAUSE_CTRL_TX_PAUSE_EN),
            set(xlmac_llfc_ctrl, XLMAC_LLFC_CTRL_RX_LLFC_EN, XLMAC_LLFC_CTRL_TX_LLFC_EN)};
}

// Switches on flow control for each priority (PFC), in place of normal flow control.
void pause_priorities(job& at) {
    set_pause_ways(at, pause_none);
    const uint64_t pfc = at.modify(xlmac(at.device, xlmac_pfc_ctrl), 0, pfc_on | XLMAC_PFC_CTRL_PFC_STATS_EN_HI);
    chip::trace(at.device, trace_verbose, "PFC enabled: XLMAC_PFC_CTRL= 0x%x/%x\n", high(pfc), low(pfc));
}

void pause_whole_link(job& at, uint8_t ways) {
    at.modify(xlmac(at.device, xlmac_pfc_ctrl), pfc_on, XLMAC_PFC_CTRL_PFC_STATS_EN_HI);
    const auto [pause, llfc] = set_pause_ways(at, ways);
    chip::trace(at.device, trace_verbose, "LLFC enabled: PAUSE_CTRL= 0x%x/%x; LLFC_CONTROL=0x%x/%x\n", high(pause),
                low(pause), high(llfc), low(llfc));
}

void lm_hw_pm_config_pause_pfc(job& at) {
    constexpr uint64_t pfc_opcode = 0x0101;
    lm_device& device = at.device;
    const uint8_t id = device.chip_cfg_id;
    if (id == chip_cfg::nimbra_a || id == chip_cfg::nimbra_b || chip_cfg::is_skarrow(id))
        chip::modify(device, slot_register(at), slot_enables, slot_enables);
    at.write(xlmac(device, xlmac_tx_mac_sa), formats::big_endian(at.config.mac_addr));
    at.modify(xlmac(device, xlmac_pfc_opcode), 0xFFFF, pfc_opcode);

    if (at.config.pause_ctrl & pause_by_priority) return pause_priorities(at);
    pause_whole_link(at, lm_hw_pm_ext_phy_cap(at));
}

// Sets the SerDes, which connects the port to its external PHY, to SPEED.
void follow_external_phy(job& at, uint32_t speed) {
    const phyhub_phy_inf_config_t interface = pmm_speed_to_interface_config_get(at, speed);
    if (interface.type == at.own().interface_in_use) return;

    at.own().interface_in_use = interface.type;
    if (!lm_hw_pm_ext_phy_speed_match(at)) phyhub_phy_interface_config_set(at.own_lanes(), 0, interface);
}

// Enables the port in the port macro's registers outside the MAC.
void open_port(job& at) {
    constexpr uint16_t port_enable = 0x207, port_config = 0x208, macro_enable = 0x20B;
    at.modify({port_config, at.config.port_idx}, 0x30, 0);
    at.write({port_enable, at.config.port_idx}, 1);
    at.write(global_register(macro_enable), 15);
}

// Two bridges connect an emulated MAC to the chip, one for each direction. This function holds both bridges in reset,
// or releases them.
void hold_bridge(job& at, bool held) {
    constexpr uint32_t egress_config = 0x4040020, ingress_config = 0x4040074;
    const uint32_t enable = 1u << (26 - at.config.port_idx), reset = 1u << (30 - at.config.port_idx);
    for (const uint32_t config : {egress_config, ingress_config})
        chip::modify(at.device, config, enable | reset, held ? reset : enable);
}

}

void lm_hw_pm_config_mac(job& at, uint32_t speed) {
    constexpr uint64_t kavrel_only = 0x4000;
    constexpr uint32_t port_enables = 0x25;
    lm_device& device = at.device;
    const lm_pm_port_config_t& config = at.config;
    if (speed == speed_of_port_mode) speed = at.has_port() ? at.own().speed : usual_speed;
    if (at.has_port() && at.behind_10gbase_t()) follow_external_phy(at, speed);

    at.write(xlmac(device, xlmac_ctrl), running | XLMAC_CTRL_SOFT_RESET);
    pulse_port_reset(at, port_enables);
    lm_reg_wr(device, slot_register(at), slot_enables);
    at.write(xlmac(device, xlmac_ctrl), running | (config.core_type == kavrel ? kavrel_only : 0));
    at.write(xlmac(device, xlmac_mode), speed_mode(speed));
    lm_hw_pm_config_pause_pfc(at);
    at.write(xlmac(device, xlmac_rx_max_size), config.mtu);
    at.modify(xlmac(device, xlmac_tx_ctrl), XLMAC_TX_CTRL_TX_THRESHOLD_HI_MASK | XLMAC_TX_CTRL_CRC_MODE_MASK,
              uint64_t{config.tx_ctrl_threshold} << xlmac_tx_threshold_shift | XLMAC_TX_CTRL_PAD_EN);
    open_port(at);
    if (config.lpbk & loop_mac) at.modify(xlmac(device, xlmac_ctrl), looped, looped);
}

void lm_hw_pm_follow_speed(job& at, uint32_t speed) {
    const pm_register mode = xlmac(at.device, xlmac_mode);
    if (at.read(mode) != speed_mode(speed)) at.write(mode, speed_mode(speed));
}

void lm_hw_pm_open_loop(job& at) {
    if (at.config.lpbk & loop_mac) at.modify(xlmac(at.device, xlmac_ctrl), looped, 0);
}

void lm_init_port_emulation(job& at) {
    constexpr uint32_t egress_credits = 0x4040054;
    lm_device& device = at.device;
    const uint64_t control = running | (device.settings.req_medium == chip::xmac_loopback ? looped : 0);

    at.write(xlmac(device, xlmac_ctrl), control | XLMAC_CTRL_SOFT_RESET);
    hold_bridge(at, true);
    pulse_port_reset(at, 0);
    hold_bridge(at, false);
    lm_reg_wr(device, egress_credits + 4u * at.config.port_idx, 0x90000000);

    at.write(xlmac(device, xlmac_ctrl), control);
    at.write(xlmac(device, xlmac_mode), speed_mode(1000));
    at.write(xlmac(device, xlmac_rx_max_size), device.settings.mtu[0]);
    at.modify(xlmac(device, xlmac_tx_ctrl), XLMAC_TX_CTRL_CRC_MODE_MASK,
              device.driver_flag & chip::a0 ? XLMAC_TX_CTRL_PAD_EN : 0);
    lm_hw_pm_config_pause_pfc(at);
}
