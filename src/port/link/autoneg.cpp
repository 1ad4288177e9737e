// What a SerDes port offers its partner, and the flow control that the two end up with.
#include "port/link/steps.h"

namespace {

using namespace port;

constexpr uint8_t symmetric = 1, asymmetric = 2; // in either half of a pause word
constexpr uint8_t ieee_only = 2;                 // of an_prot

// The driver's bits for a speed, by medium: in the base page, and in the next pages.
struct offer {
    uint32_t speeds, more_speeds;
};
constexpr struct {
    uint16_t ability;
    offer backplane, cable;
} offers[] = {{can_1g, {0x01, 0}, {0x01, 0}},
              {can_10g, {0x04, 0}, {0x04, 0}},
              {can_40g, {0x08, 0}, {0x10, 0}},
              {can_50g, {0, 0x10}, {0, 0x20}},
              {can_100g, {0x80, 0}, {0x40, 0}}};

void offer_speeds(const lm_pm_port_config_t& config, phyhub_autoneg_ability_t& ability) {
    const bool kr = config.interface_type == backplane;
    for (const auto& row : offers) {
        if (!(config.autoneg_cap & row.ability)) continue;
        const offer& bits = kr ? row.backplane : row.cable;
        ability.speeds |= bits.speeds;
        ability.more_speeds |= bits.more_speeds;
    }
    ability.cl37_speeds = ability.speeds & 0x05; // 1G and 10G
    if (!(config.autoneg_cap & can_25g)) return;

    if (config.an_prot == ieee_only) {
        ability.speeds |= kr ? 0x1400 : 0x2800;
    } else {
        ability.more_speeds |= kr ? 0x400 : 0x800;
    }
}

uint32_t fec_request(uint16_t options) {
    const uint32_t asked =
        (options & with_base_r_fec ? PHYHUB_AN_FEC_BASE_R : 0) | (options & with_rs_fec ? PHYHUB_AN_FEC_RS : 0);
    return options & fec_negotiated && asked != 0 ? asked : PHYHUB_AN_FEC_ABLE;
}

// Before the pages have been exchanged, the partner counts as our like.
uint8_t lm_hw_pm_get_an_pause(job& at) {
    constexpr uint16_t own_abilities = 0xC1C4, status = 0xC1E9, complete = 0x8000;
    const uint16_t partner_page = at.config.core_type == vostrel ? 0xC1D3 : 0xC1D5;
    const uint32_t own = at.read_pcs(own_abilities) >> 6 & 3;
    const uint32_t partner = at.read_pcs(status) & complete ? at.read_pcs(partner_page) >> 10 & 3 : own;
    return static_cast<uint8_t>(own << 2 | partner);
}

// IEEE 802.3, Annex 28B.
uint8_t resolve_pause(uint8_t word) {
    const int own = word >> 2, partner = word & 3;
    if (own & partner & symmetric) return pause_both;
    if (!(own & partner & asymmetric)) return pause_none;
    return own & symmetric ? pause_rx : partner & symmetric ? pause_tx : pause_none;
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
    const phyhub_phy_access_t lanes = at.handle(at.own().lane_mask);
    phyhub_phy_autoneg_oui_set(lanes, control.mode == PHYHUB_AN_CL73_AND_OUI ? consortium : phyhub_autoneg_oui_t{});
    return phyhub_phy_autoneg_set(lanes, control) == 0 ? 0 : at.fail(trace_error, "phyhub_phy_autoneg_set() failed\n");
}

void lm_hw_pm_autoneg_ability_set(job& at) {
    constexpr uint32_t pcs_mode = PHYHUB_REG_PCS | 0xC055, mode_select = 0x18;
    phyhub_autoneg_ability_t ability = {.fec = fec_request(at.config.option_flag),
                                        .keep_training = 1,
                                        .flags = lm_hw_pm_get_pause_mode(at.config) * PHYHUB_AN_PAUSE | 0x20,
                                        .sgmii_speed = 2};
    offer_speeds(at.config, ability);

    const phyhub_phy_access_t lanes = at.handle(at.own().lane_mask);
    if (uint32_t mode; phyhub_phy_reg_read(lanes, pcs_mode, mode) == 0)
        phyhub_phy_reg_write(lanes, pcs_mode, mode & ~mode_select);
    phyhub_phy_autoneg_ability_set(lanes, ability);
}

uint8_t lm_hw_pm_get_pause_mode(const lm_pm_port_config_t& config) {
    constexpr uint8_t by_way[] = {0, symmetric | asymmetric, asymmetric, symmetric};
    return by_way[config.auto_pause & pause_both];
}

uint8_t lm_hw_pm_ext_phy_cap(job& at) {
    if (!(at.config.pause_ctrl & pause_negotiated) || !at.config.an_enabled) return at.config.forced_pause;

    const bool external = at.behind_10gbase_t();
    const uint8_t word = external ? lm_hw_pm_ext_phy_an_pause(at) : lm_hw_pm_get_an_pause(at);
    chip::trace(at.device, trace_verbose, external ? "10GBT phy_cap=0x%x\n" : "Kavrel phy_cap=0x%x\n", word);
    return resolve_pause(word);
}
