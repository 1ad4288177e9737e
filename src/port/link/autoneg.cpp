// Autonegotiation of a port without an external PHY: the speeds that the port offers, and the flow control that both
// sides agree on.
#include "formats/names.h"
#include "port/link/steps.h"

namespace {

using namespace port;

constexpr uint8_t symmetric = 1, asymmetric = 2; // bits of either half of a pause word
constexpr uint8_t ieee_only = 2;                 // a value of an_prot

struct offer {
    uint16_t ability;
    uint32_t on_backplane, on_cable; // bits of the SerDes driver
};
// clang-format off
constexpr offer base_page[] = {
    {can_1g,   PHYHUB_CAN_1G,     PHYHUB_CAN_1G},
    {can_10g,  PHYHUB_CAN_10G,    PHYHUB_CAN_10G},
    {can_25g,  PHYHUB_CAN_25G_K,  PHYHUB_CAN_25G_C},
    {can_40g,  PHYHUB_CAN_40G_K,  PHYHUB_CAN_40G_C},
    {can_100g, PHYHUB_CAN_100G_K, PHYHUB_CAN_100G_C},
};
constexpr offer next_pages[] = {
    {can_25g,  PHYHUB_NEXT_25G_K, PHYHUB_NEXT_25G_C},
    {can_50g,  PHYHUB_NEXT_50G_K, PHYHUB_NEXT_50G_C},
};
// clang-format on

uint32_t offered(std::span<const offer> page, uint32_t abilities, uint8_t medium) {
    uint32_t speeds = 0;
    for (const offer& row : page) {
        if (abilities & row.ability) speeds |= medium == backplane ? row.on_backplane : row.on_cable;
    }
    return speeds;
}

// Sets the speeds that the port offers. 25G is offered in the base page if only IEEE modes are used, and otherwise in
// the next pages.
void offer_speeds(const lm_pm_port_config_t& config, phyhub_autoneg_ability_t& ability) {
    const uint32_t all = config.autoneg_cap, but_25g = all & ~uint32_t{can_25g};
    const bool ieee = config.an_prot == ieee_only;
    ability.speeds = offered(base_page, ieee ? all : but_25g, config.interface_type);
    ability.more_speeds = offered(next_pages, ieee ? but_25g : all, config.interface_type);
    ability.cl37_speeds = ability.speeds & (PHYHUB_CAN_1G | PHYHUB_CAN_10G);
}

uint32_t fec_request(uint16_t options) {
    const uint32_t asked =
        (options & with_base_r_fec ? PHYHUB_AN_FEC_BASE_R : 0) | (options & with_rs_fec ? PHYHUB_AN_FEC_RS : 0);
    return options & fec_negotiated && asked != 0 ? asked : PHYHUB_AN_FEC_ABLE;
}

// Returns the pause bits of both sides. Until the partner has sent its bits, they are assumed to be the same as ours.
uint8_t lm_hw_pm_get_an_pause(job& at) {
    constexpr uint16_t own_abilities = 0xC1C4, status = 0xC1E9, complete = 0x8000;
    const uint16_t partner_page = at.config.core_type == vostrel ? 0xC1D3 : 0xC1D5;
    const uint32_t own = at.read_pcs(own_abilities) >> 6 & 3;
    const uint32_t partner = at.read_pcs(status) & complete ? at.read_pcs(partner_page) >> 10 & 3 : own;
    return static_cast<uint8_t>(own << 2 | partner);
}

// Returns the flow control that both sides agree on, by IEEE 802.3, Annex 28B.
uint8_t resolve_pause(uint8_t word) {
    const int own = word >> 2, partner = word & 3;
    if (own & partner & symmetric) return pause_both;
    if (!(own & partner & asymmetric)) return pause_none;
    return own & symmetric ? pause_rx : partner & symmetric ? pause_tx : pause_none;
}

uint8_t negotiated_pause(job& at) {
    const bool external = at.behind_10gbase_t();
    const uint8_t word = external ? lm_hw_pm_ext_phy_an_pause(at) : lm_hw_pm_get_an_pause(at);
    chip::trace(at.device, trace_verbose, external ? "10GBT phy_cap=0x%x\n" : "Kavrel phy_cap=0x%x\n", word);
    return resolve_pause(word);
}

}

int lm_hw_pm_autoneg_set(job& at) {
    constexpr uint32_t modes[] = {PHYHUB_AN_CL73_NEXT_PAGES, PHYHUB_AN_CL73_AND_OUI, PHYHUB_AN_CL73,
                                  PHYHUB_AN_CL73_NEXT_PAGES, PHYHUB_AN_CL73_AND_OUI};
    constexpr phyhub_autoneg_oui_t consortium = {0x6A737D, {1, 1}};
    const phyhub_autoneg_control_t control = {
        .mode = at.config.an_prot < std::size(modes) ? modes[at.config.an_prot] : 0,
        .lanes = 1,
        .flags = at.shared.ports.size() == 1 ? PHYHUB_AN_WHOLE_CORE : 0,
        .enable = at.config.an_enabled,
    };
    const phyhub_phy_access_t lanes = at.own_lanes();
    phyhub_phy_autoneg_oui_set(lanes, control.mode == PHYHUB_AN_CL73_AND_OUI ? consortium : phyhub_autoneg_oui_t{});
    return phyhub_phy_autoneg_set(lanes, control) == 0 ? 0 : at.fail(trace_error, "phyhub_phy_autoneg_set() failed\n");
}

void lm_hw_pm_autoneg_ability_set(job& at) {
    constexpr uint32_t pcs_mode = PHYHUB_REG_PCS | 0xC055, mode_select = 0x18;
    constexpr uint32_t always_set = 0x20, sgmii_1g = 2;
    phyhub_autoneg_ability_t ability = {.fec = fec_request(at.config.option_flag),
                                        .keep_training = 1,
                                        .flags = lm_hw_pm_get_pause_mode(at) * PHYHUB_AN_PAUSE | always_set,
                                        .sgmii_speed = sgmii_1g};
    offer_speeds(at.config, ability);

    const phyhub_phy_access_t lanes = at.own_lanes();
    if (uint32_t mode; phyhub_phy_reg_read(lanes, pcs_mode, mode) == 0)
        phyhub_phy_reg_write(lanes, pcs_mode, mode & ~mode_select);
    phyhub_phy_autoneg_ability_set(lanes, ability);
}

uint8_t lm_hw_pm_get_pause_mode(const job& at) {
    constexpr formats::code_name by_way[] = {
        {0, "PAUSE_NONE"}, {symmetric | asymmetric, "PAUSE_RX"}, {asymmetric, "PAUSE_TX"}, {symmetric, "PAUSE_BOTH"}};
    const auto [bits, name] = by_way[at.config.auto_pause & pause_both];
    chip::trace(at.device, trace_detail, "%s\n", name);
    return static_cast<uint8_t>(bits);
}

uint8_t lm_hw_pm_ext_phy_cap(job& at) {
    const bool negotiated = at.config.pause_ctrl & pause_negotiated && at.config.an_enabled;
    const uint8_t ways = negotiated ? negotiated_pause(at) : at.config.forced_pause;
    chip::trace(at.device, trace_verbose, "returns 0x%x\n", ways);
    return ways;
}
