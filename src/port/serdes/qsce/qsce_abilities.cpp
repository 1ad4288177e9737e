#include "port/serdes/qsce/qsce.h"

namespace serdes {
namespace {

using ability = phyhub_autoneg_ability_t;

constexpr uint16_t cl37_base = 0xC181, cl37_more = 0xC183, cl37_first = 0xC184, base_page = 0xC186, next_page = 0xC187;

// What goes with the speeds: each is there once for clause 37 and once for clause 73.
struct page_fields {
    bits cl37_pause, cl73_pause, cl37_fec, cl73_fec, keep_training, high_flag, sgmii_speed;
};
constexpr page_fields local = {pcs(cl37_base, 7, 6), pcs(base_page, 7, 6), pcs(cl37_more, 14),  pcs(base_page, 9, 8),
                               pcs(cl37_more, 13),   pcs(cl37_more, 15),   pcs(cl37_base, 1, 0)};
constexpr page_fields partner = {pcs(0xC198, 8, 7), pcs(0xC198, 11, 10), pcs(0xC196, 1),     pcs(0xC19A, 15, 14),
                                 pcs(0xC196, 2),    pcs(0xC196, 0),      pcs(0xC198, 11, 10)};

constexpr uint32_t pause_shift = 6, fec_able = 1, fec_requested = 3, fastest_sgmii = 2;
constexpr uint32_t sgmii_flag = 0x20;

struct offer {
    uint32_t ability::*word;
    uint8_t bit;
    bits local;
    std::optional<bits> partner = {};
    bool only_read = false;
};

constexpr auto cl73 = &ability::speeds, next = &ability::more_speeds, cl37 = &ability::cl37_speeds;

// clang-format off
constexpr offer offers[] = {
    {cl73,  0, pcs(base_page, 5),   pcs(0xC199, 5)},  {cl73,  1, pcs(base_page, 4),   pcs(0xC199, 6)},
    {cl73,  2, pcs(base_page, 3),   pcs(0xC199, 7)},  {cl73,  3, pcs(base_page, 2),   pcs(0xC199, 8)},
    {cl73,  4, pcs(base_page, 1),   pcs(0xC199, 9)},  {cl73,  5, pcs(base_page, 0),   pcs(0xC199, 10)},
    {next,  0, pcs(next_page, 0),   pcs(0xC193, 1)},  {next,  1, pcs(next_page, 1),   pcs(0xC193, 0)},
    {cl37,  0, pcs(cl37_first, 0),  pcs(0xC194, 0)},  {cl37,  1, pcs(cl37_first, 1),  pcs(0xC194, 1)},
    {cl37,  2, pcs(cl37_first, 2),  pcs(0xC194, 2)},  {cl37,  3, pcs(cl37_first, 3),  pcs(0xC194, 3)},
    {cl37,  4, pcs(cl37_first, 4),  pcs(0xC194, 4)},  {cl37,  5, pcs(cl37_first, 8),  pcs(0xC194, 5)},
    {cl37,  6, pcs(cl37_first, 9),  pcs(0xC194, 6)},  {cl37,  7, pcs(cl37_more, 0),   pcs(0xC194, 7)},
    {cl37,  8, pcs(cl37_more, 1),   pcs(0xC194, 8)},  {cl37,  9, pcs(cl37_more, 3),   pcs(0xC194, 9)},
    {cl37, 10, pcs(cl37_more, 4),   pcs(0xC194, 10)}, {cl37, 11, pcs(cl37_more, 5)},
    {cl37, 12, pcs(cl37_more, 8),   pcs(0xC196, 9)},  {cl37, 13, pcs(cl37_more, 9),   pcs(0xC196, 8)},
    {cl37, 14, pcs(cl37_more, 10),  pcs(0xC196, 7)},  {cl37, 15, pcs(cl37_more, 11),  pcs(0xC196, 6)},
    {cl37, 16, pcs(cl37_more, 12),  pcs(0xC196, 5)},  {cl37, 17, pcs(cl37_first, 6),  pcs(0xC197, 2)},
    {cl37, 18, pcs(cl37_first, 5),  pcs(0xC197, 1)},  {cl37, 19, pcs(cl37_first, 7),  pcs(0xC197, 3)},
    {cl37, 20, pcs(cl37_first, 10), pcs(0xC197, 4)},  {cl37, 20, pcs(cl37_more, 2),   pcs(0xC197, 7), true},
    {cl37, 22, pcs(cl37_more, 7)},                    {cl37, 23, pcs(cl37_more, 6),   pcs(0xC197, 6)},
};
// clang-format on

uint32_t speeds_in(uint16_t reg, const ability& offered) {
    uint32_t word = 0;
    for (const offer& row : offers) {
        if (row.local.address == pcs(reg).address && !row.only_read && offered.*row.word >> row.bit & 1)
            word |= row.local.mask();
    }
    return word;
}

uint32_t flag_of_mode(uint32_t mode) {
    constexpr uint8_t flags[] = {0, 0x2, 0x1, 0x8, 0x4, 0x10, sgmii_flag, 0, sgmii_flag};
    return mode < std::size(flags) ? flags[mode] : 0;
}

// All but the speeds and the pause.
ability options_of(const lanes& on, const page_fields& page, uint32_t mode) {
    const bool requested = on.get(page.cl37_fec) && on.get(page.cl73_fec) != fec_able;
    ability offered = {.fec = requested ? PHYHUB_AN_FEC_BASE_R : PHYHUB_AN_FEC_ABLE,
                       .keep_training = on.get(page.keep_training),
                       .high_flag = on.get(page.high_flag),
                       .flags = flag_of_mode(mode)};
    if (offered.flags & sgmii_flag) offered.sgmii_speed = std::min(on.get(page.sgmii_speed), fastest_sgmii);
    return offered;
}

// Where the two clauses differ: asymmetric before symmetric before both.
uint32_t local_pause(const lanes& on) {
    const uint32_t first = on.get(local.cl37_pause), second = on.get(local.cl73_pause);
    for (const uint32_t code : {2U, 1U, 3U}) {
        if (first == code || second == code) return code;
    }
    return 0;
}

}

void qsce_phy_autoneg_ability_set(const phy& port, const ability& offered) {
    constexpr uint16_t cl37_usual = 0x0414;
    const lanes on = port.first_lane().on;
    const uint32_t first = speeds_in(cl37_first, offered), more = speeds_in(cl37_more, offered);
    const uint32_t pause = offered.flags >> pause_shift;
    const bool wants_fec = offered.fec & PHYHUB_AN_FEC_BASE_R;

    on.set(pcs(cl37_base, 12, 11), first | more ? 0 : 3);
    on.modify(pcs(cl37_base), cl37_usual, cl37_usual);
    on.set(local.cl37_pause, pause);
    on.set(local.sgmii_speed, offered.flags & sgmii_flag ? std::min(offered.sgmii_speed, fastest_sgmii) : 0);
    on.set(pcs(0xC182, 11, 0), 0x015);
    on.set(pcs(cl37_first), first);
    on.set(pcs(cl37_more), more);
    on.set(local.cl37_fec, wants_fec);
    on.set(local.keep_training, offered.keep_training);
    on.set(local.high_flag, offered.high_flag);

    on.set(pcs(next_page, 11, 0), (offered.more_speeds & 1) << 11 | 4 << 2 | speeds_in(next_page, offered));
    on.set(pcs(base_page), speeds_in(base_page, offered));
    on.set(local.cl73_pause, pause);
    on.set(local.cl73_fec, wants_fec ? fec_requested : offered.fec & PHYHUB_AN_FEC_ABLE);
    on.set(pcs(0xC185, 4, 0), 1);
    qsce_pcs_field_override_set(on, offered.keep_training & 1 ? qsce_all_fields : qsce_training, 0);
}

ability qsce_phy_autoneg_ability_get(const phy& port) {
    const lanes on = port.first_lane().on;
    ability offered = options_of(on, local, qsce_phy_autoneg_get(port).control.mode);
    for (const offer& row : offers) offered.*row.word |= on.get(row.local) << row.bit;
    offered.flags |= local_pause(on) << pause_shift;
    return offered;
}

ability qsce_phy_autoneg_remote_ability_get(const phy& port) {
    const lanes on = port.first_lane().on;
    const uint32_t mode = qsce_phy_autoneg_get(port).control.mode;
    const bool has_next_pages = mode == PHYHUB_AN_CL73_NEXT_PAGES;

    ability offered = options_of(on, partner, mode);
    for (const offer& row : offers) {
        if (row.partner) offered.*row.word |= on.get(*row.partner) << row.bit;
    }
    if (!has_next_pages) offered.more_speeds = 0;
    const bits pause = mode == PHYHUB_AN_CL73 || has_next_pages ? partner.cl73_pause : partner.cl37_pause;
    offered.flags |= on.get(pause) << pause_shift;
    return offered;
}

}
