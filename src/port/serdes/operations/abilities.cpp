#include "port/serdes/operations/operations.h"
#include "port/serdes/operations/pcs.h"

namespace serdes {
namespace {

using ability = phyhub_autoneg_ability_t;

constexpr uint16_t base_page = 0xC1C4, base_25g = 0xC1C8, base_25g_short = 0xC1C9, next_wide = 0xC1C1,
                   next_25g = 0xC1C2;

// clang-format off
constexpr bits pause         = pcs(base_page, 7, 6),  base_fec    = pcs(base_page, 9, 8);
constexpr bits high_flag     = pcs(next_wide, 15),    next_fec    = pcs(next_25g, 15, 12);
constexpr bits fec_25g       = pcs(0xC1CA, 11, 0),    next_pages  = pcs(0xC1C3, 4, 0);
constexpr bits partner_pause = pcs(0xC1D5, 11, 10),   partner_fec = pcs(0xC1D7, 15, 12);
// clang-format on

constexpr uint32_t speeds_100g = 0xC0, speeds_25g = 0x3C00;
constexpr uint32_t pause_shift = 6;
constexpr uint32_t fec_able = 1, fec_requested = 3; // in the base page
constexpr uint32_t base_r_25g = 0x40, rs_25g = 0x1; // in fec_25g

// The field override that takes training out of the speed control's hands.
constexpr uint16_t training_override = 0x8020, no_training_override = 0xFF11;
constexpr bits training_overridden = pcs(0xC060, 7);

struct offer {
    uint32_t ability::*word;
    uint32_t speed;
    uint16_t local, pattern; // the pattern's lowest bit enables it; the others place it in the page
    bits partner;
};

// clang-format off
constexpr offer offers[] = {
    {&ability::speeds,      0x0001, base_page,      0x020, pcs(0xC1D6, 5)},  // 1G
    {&ability::speeds,      0x0004, base_page,      0x001, pcs(0xC1D6, 7)},  // 10G
    {&ability::speeds,      0x0008, base_page,      0x002, pcs(0xC1D6, 8)},  // 40G
    {&ability::speeds,      0x0010, base_page,      0x004, pcs(0xC1D6, 9)},
    {&ability::speeds,      0x0080, base_page,      0x008, pcs(0xC1D6, 12)}, // 100G
    {&ability::speeds,      0x0040, base_page,      0x010, pcs(0xC1D6, 13)},
    {&ability::speeds,      0x0400, base_25g,       0x540, pcs(0xC1D6, 15)}, // 25G
    {&ability::speeds,      0x0800, base_25g,       0x015, pcs(0xC1D6, 15)},
    {&ability::speeds,      0x1000, base_25g_short, 0x4C0, pcs(0xC1D6, 14)},
    {&ability::speeds,      0x2000, base_25g_short, 0x013, pcs(0xC1D6, 14)},
    {&ability::more_speeds, 0x0001, next_wide,      0x001, pcs(0xC1DB, 0)},  // 20G and 40G on two lanes
    {&ability::more_speeds, 0x0002, next_wide,      0x002, pcs(0xC1DB, 1)},
    {&ability::more_speeds, 0x0004, next_wide,      0x004, pcs(0xC1DB, 6)},
    {&ability::more_speeds, 0x0008, next_wide,      0x008, pcs(0xC1DB, 7)},
    {&ability::more_speeds, 0x0010, next_wide,      0x040, pcs(0xC1DB, 8)},  // 50G on two lanes
    {&ability::more_speeds, 0x0020, next_wide,      0x080, pcs(0xC1DB, 9)},
    {&ability::more_speeds, 0x0040, next_wide,      0x100, pcs(0xC1DC, 0)},  // 50G on four
    {&ability::more_speeds, 0x0080, next_wide,      0x200, pcs(0xC1DC, 1)},
    {&ability::more_speeds, 0x0100, next_25g,       0x002, pcs(0xC1DB, 2)},  // 20G and 25G on one
    {&ability::more_speeds, 0x0200, next_25g,       0x004, pcs(0xC1DB, 3)},
    {&ability::more_speeds, 0x0400, next_25g,       0x008, pcs(0xC1DB, 4)},
    {&ability::more_speeds, 0x0800, next_25g,       0x010, pcs(0xC1DB, 5)},
};
// clang-format on

uint32_t speeds_in(uint16_t local, const ability& offered) {
    uint32_t word = 0;
    for (const offer& row : offers) {
        if (row.local == local && offered.*row.word & row.speed) word |= row.pattern;
    }
    return word;
}

uint32_t base_page_fec(const family& core, const ability& offered) {
    const bool carries_rs = core.an.rs_fec_at_any_speed || offered.speeds & speeds_100g;
    if (offered.fec & PHYHUB_AN_FEC_BASE_R || (offered.fec & PHYHUB_AN_FEC_RS && carries_rs)) return fec_requested;
    return offered.fec == PHYHUB_AN_FEC_ABLE ? fec_able : 0;
}

uint32_t local_fec(const phy& port, uint32_t speeds) {
    const lanes& on = port.on;
    const uint32_t base = on.get(base_fec), word = is_model_21(on) ? on.get(fec_25g) : 0;
    uint32_t requested = (word & base_r_25g ? PHYHUB_AN_FEC_BASE_R : 0) | (word & rs_25g ? PHYHUB_AN_FEC_RS : 0);
    if (base == fec_requested && !port.core.an.rs_fec_at_any_speed)
        requested |= speeds & speeds_100g ? PHYHUB_AN_FEC_RS : PHYHUB_AN_FEC_BASE_R;
    return requested ? requested : base == fec_able;
}

uint32_t remote_fec(const phy& port) {
    const uint32_t word = port.on.get(partner_fec), base = word >> 2;
    const uint32_t requested =
        (base == fec_requested || word & 2 ? PHYHUB_AN_FEC_BASE_R : 0) | (word & 1 ? PHYHUB_AN_FEC_RS : 0);
    const bool able = port.core.an.partner_always_fec_able ? requested == 0 : base == fec_able;
    return requested | (able ? PHYHUB_AN_FEC_ABLE : 0);
}

}

ability offerable(const phy& port, ability wanted) {
    constexpr uint32_t no_fec_at_100g = 5; // the first version of Qscf

    wanted.more_speeds &= port.core.an.more_speeds;
    wanted.fec &= wanted.fec & PHYHUB_AN_FEC_ABLE ? PHYHUB_AN_FEC_ABLE : PHYHUB_AN_FEC_BASE_R | PHYHUB_AN_FEC_RS;
    if (!is_model_21(port.on)) {
        wanted.speeds &= ~speeds_25g;
        wanted.fec &= ~PHYHUB_AN_FEC_RS;
    }
    if (wanted.speeds & speeds_100g && port.core.version(port.on.get(reg::serdes_id)) == no_fec_at_100g) wanted.fec = 0;
    return wanted;
}

void phy_autoneg_ability_set(const phy& port, const ability& wanted) {
    const lanes on = port.first_lane().on;
    const ability offered = offerable(port, wanted);
    const bool base_r = offered.fec & PHYHUB_AN_FEC_BASE_R, rs = offered.fec & PHYHUB_AN_FEC_RS;
    const bool model_21 = is_model_21(on);

    on.set(pcs(base_page), speeds_in(base_page, offered));
    on.set(pause, offered.flags >> pause_shift);
    on.set(base_fec, base_page_fec(port.core, offered));
    if (model_21) {
        on.set(pcs(base_25g), speeds_in(base_25g, offered));
        on.set(pcs(base_25g_short), speeds_in(base_25g_short, offered));
        on.set(fec_25g, 0xC2E | (base_r ? base_r_25g : 0) | (rs ? rs_25g : 0));
    }
    on.set(next_pages, 1);
    on.set(pcs(next_wide), speeds_in(next_wide, offered));
    on.set(high_flag, offered.high_flag);
    on.set(pcs(next_25g), speeds_in(next_25g, offered));
    if (model_21 && offered.more_speeds) on.set(next_fec, 0b0101 | (base_r ? 0b1000 : 0) | (rs ? 0b0011 : 0));
    field_override_set(on, offered.keep_training & 1 ? no_training_override : training_override, 0);
}

ability phy_autoneg_ability_get(const phy& port) {
    const phy first = port.first_lane();
    const lanes& on = first.on;
    const uint32_t absent = is_model_21(on) ? 0 : speeds_25g;

    ability offered;
    for (const offer& row : offers) {
        if (row.word == &ability::speeds && row.speed & absent) continue;
        if (on.get(pcs(row.local)) & row.pattern & -uint32_t{row.pattern}) offered.*row.word |= row.speed;
    }
    offered.more_speeds &= port.core.an.more_speeds;
    offered.fec = local_fec(first, offered.speeds);
    offered.keep_training = !on.get(training_overridden);
    offered.high_flag = on.get(high_flag);
    offered.flags = on.get(pause) << pause_shift;
    return offered;
}

ability phy_autoneg_remote_ability_get(const phy& port) {
    ability offered;
    for (const offer& row : offers) {
        if (port.on.get(row.partner)) offered.*row.word |= row.speed;
    }
    offered.more_speeds &= port.core.an.more_speeds;
    offered.fec = remote_fec(port);
    offered.flags = port.on.get(partner_pause) << pause_shift;
    return offered;
}

}
