/*
 * Translates between the abilities that a port offers in autonegotiation and the bits of the PCS
 * pages for clauses 37 and 73. One table ties each speed to its local bit and, where there is one,
 * to the partner's bit; writing collects whole registers from it, and reading walks through it row
 * by row. The driver's operations use a single ability, so the setter copies it into both clauses
 * and the getters merge the two again with the mode that is running. The driver's operations work
 * on the port's first lane. Abilities must be set before autonegotiation is started, because
 * writing the pages clears a bit that the start sets.
 */
#include "formats/maker.h"
#include "port/serdes/qsce/qsce.h"
#include <algorithm>

namespace serdes {
namespace {

using ability = phyhub_autoneg_ability_t;

constexpr uint16_t cl37_base = 0xC181, cl37_more = 0xC183, cl37_first = 0xC184, base_page = 0xC186, next_page = 0xC187;

// The fields of a page apart from the speeds. Pause and FEC exist twice: for clause 37 and for clause 73.
struct page_fields {
    bits cl37_pause, cl73_pause, cl37_fec, cl73_fec, keep_training, high_flag, sgmii_speed;
};

// clang-format off
constexpr page_fields local = {
    .cl37_pause    = pcs(cl37_base, 7, 6), .cl73_pause = pcs(base_page, 7, 6),
    .cl37_fec      = pcs(cl37_more, 14),   .cl73_fec   = pcs(base_page, 9, 8),
    .keep_training = pcs(cl37_more, 13),   .high_flag  = pcs(cl37_more, 15),
    .sgmii_speed   = pcs(cl37_base, 1, 0),
};
// cl73_pause and sgmii_speed are the same two bits here, so options_of reads one value into both.
// The running mode later decides which of them counts.
constexpr page_fields partner = {
    .cl37_pause    = pcs(0xC198, 8, 7),    .cl73_pause = pcs(0xC198, 11, 10),
    .cl37_fec      = pcs(0xC196, 1),       .cl73_fec   = pcs(0xC19A, 15, 14),
    .keep_training = pcs(0xC196, 2),       .high_flag  = pcs(0xC196, 0),
    .sgmii_speed   = pcs(0xC198, 11, 10),
};
// clang-format on

constexpr bits no_cl37_speeds = pcs(cl37_base, 12, 11);
// Together these form a number of 20 bits. The low part overlaps the bits from which the partner's
// next-page speeds are read.
constexpr bits partner_id_high = pcs(0xC192, 8, 0), partner_id_low = pcs(0xC193, 10, 0);

constexpr uint32_t fec_requested = 3, fastest_sgmii = 2;
constexpr uint32_t sgmii_flag = 0x20, first_next_speed = 1 << 0;
constexpr uint32_t twin_speed = 1 << 20, second_twin = 1 << 21; // two bits for one speed; it is read back as the first

// WORD points to the member of the ability that holds SPEED, and it also tells speed_add which
// clause the row belongs to. A row without PARTNER can be offered, but is never reported for the
// partner.
struct offer {
    uint32_t ability::*word;
    uint32_t speed;
    bits local;
    std::optional<bits> partner = {};
};

constexpr auto cl73 = &ability::speeds, next = &ability::more_speeds, cl37 = &ability::cl37_speeds;

// clang-format off
constexpr offer offers[] = {
    {cl73, PHYHUB_CAN_1G,    pcs(base_page, 5),   pcs(0xC199, 5)},
    {cl73, 1 << 1,           pcs(base_page, 4),   pcs(0xC199, 6)},
    {cl73, PHYHUB_CAN_10G,   pcs(base_page, 3),   pcs(0xC199, 7)},
    {cl73, PHYHUB_CAN_40G_K, pcs(base_page, 2),   pcs(0xC199, 8)},
    {cl73, PHYHUB_CAN_40G_C, pcs(base_page, 1),   pcs(0xC199, 9)},
    {cl73, 1 << 5,           pcs(base_page, 0),   pcs(0xC199, 10)},
    {next, first_next_speed, pcs(next_page, 0),   pcs(0xC193, 1)},
    {next, 1 << 1,           pcs(next_page, 1),   pcs(0xC193, 0)},
    {cl37, 1 << 0,           pcs(cl37_first, 0),  pcs(0xC194, 0)},
    {cl37, 1 << 1,           pcs(cl37_first, 1),  pcs(0xC194, 1)},
    {cl37, 1 << 2,           pcs(cl37_first, 2),  pcs(0xC194, 2)},
    {cl37, 1 << 3,           pcs(cl37_first, 3),  pcs(0xC194, 3)},
    {cl37, 1 << 4,           pcs(cl37_first, 4),  pcs(0xC194, 4)},
    {cl37, 1 << 5,           pcs(cl37_first, 8),  pcs(0xC194, 5)},
    {cl37, 1 << 6,           pcs(cl37_first, 9),  pcs(0xC194, 6)},
    {cl37, 1 << 7,           pcs(cl37_more, 0),   pcs(0xC194, 7)},
    {cl37, 1 << 8,           pcs(cl37_more, 1),   pcs(0xC194, 8)},
    {cl37, 1 << 9,           pcs(cl37_more, 3),   pcs(0xC194, 9)},
    {cl37, 1 << 10,          pcs(cl37_more, 4),   pcs(0xC194, 10)},
    {cl37, 1 << 11,          pcs(cl37_more, 5)},
    {cl37, 1 << 12,          pcs(cl37_more, 8),   pcs(0xC196, 9)},
    {cl37, 1 << 13,          pcs(cl37_more, 9),   pcs(0xC196, 8)},
    {cl37, 1 << 14,          pcs(cl37_more, 10),  pcs(0xC196, 7)},
    {cl37, 1 << 15,          pcs(cl37_more, 11),  pcs(0xC196, 6)},
    {cl37, 1 << 16,          pcs(cl37_more, 12),  pcs(0xC196, 5)},
    {cl37, 1 << 17,          pcs(cl37_first, 6),  pcs(0xC197, 2)},
    {cl37, 1 << 18,          pcs(cl37_first, 5),  pcs(0xC197, 1)},
    {cl37, 1 << 19,          pcs(cl37_first, 7),  pcs(0xC197, 3)},
    {cl37, twin_speed,       pcs(cl37_first, 10), pcs(0xC197, 4)},
    {cl37, second_twin,      pcs(cl37_more, 2),   pcs(0xC197, 7)},
    {cl37, 1 << 22,          pcs(cl37_more, 7)},
    {cl37, 1 << 23,          pcs(cl37_more, 6),   pcs(0xC197, 6)},
};
// clang-format on

uint32_t speeds_in(uint16_t reg, const ability& offered) {
    // Collects the bits of a single register, so the result can be written to it in one go. For
    // cl37_first, the speeds 1 << 5 and 1 << 17 have bits 8 and 6, which gives 0x140.
    uint32_t word = 0;
    for (const offer& row : offers) {
        if (row.local.address == pcs(reg).address && offered.*row.word & row.speed) word |= row.local.mask();
    }
    return word;
}

// Both SGMII modes share one flag, which sgmii_speed_of tests later. Modes without a flag give 0.
uint32_t flag_of_mode(uint32_t mode) {
    switch (mode) {
    case PHYHUB_AN_CL37: return 0x1;
    case PHYHUB_AN_CL73: return 0x2;
    case PHYHUB_AN_CL37_NEXT_PAGES: return 0x4;
    case PHYHUB_AN_CL73_NEXT_PAGES: return 0x8;
    case PHYHUB_AN_VENDOR: return 0x10;
    case PHYHUB_AN_SGMII:
    case PHYHUB_AN_CL37_SGMII: return sgmii_flag;
    default: return 0;
    }
}

// Reads everything that a page offers, except the speeds.
qsce_an_ability_t options_of(const lanes& on, const page_fields& page) {
    // The clause 73 field has two bits. A value of 3 means that BASE-R FEC is requested; from
    // other values only the bits of PHYHUB_AN_FEC_ABLE are kept.
    const uint32_t fec = on.get(page.cl73_fec);
    return {.cl37 = {.fec = on.get(page.cl37_fec) ? PHYHUB_AN_FEC_BASE_R : PHYHUB_AN_FEC_ABLE,
                     .keep_training = on.get(page.keep_training),
                     .high_flag = on.get(page.high_flag),
                     .flags = on.get(page.cl37_pause) << PHYHUB_AN_PAUSE_SHIFT,
                     .sgmii_speed = on.get(page.sgmii_speed)},
            .cl73 = {.fec = fec == fec_requested ? PHYHUB_AN_FEC_BASE_R : fec & PHYHUB_AN_FEC_ABLE,
                     .flags = on.get(page.cl73_pause) << PHYHUB_AN_PAUSE_SHIFT}};
}

// WORD is valid for both halves of the pages, so the clause must be chosen first. Everything that
// is not a clause 37 speed goes to clause 73.
void speed_add(qsce_an_ability_t& pages, const offer& row) {
    ability& clause = row.word == cl37 ? pages.cl37 : pages.cl73;
    clause.*row.word |= row.speed;
}

// Returns the pause setting of both clauses. If they differ, asymmetric pause takes precedence over symmetric pause,
// and either of them over both together.
uint32_t local_pause(const qsce_an_ability_t& pages) {
    // Comparing whole words works because options_of puts nothing but pause bits into the flags.
    // The flag of the mode is added afterwards, in merged.
    for (const uint32_t pause : {PHYHUB_AN_ASYMMETRIC_PAUSE, PHYHUB_AN_PAUSE}) {
        if (pages.cl37.flags == pause || pages.cl73.flags == pause) return pause;
    }
    return pages.cl37.flags | pages.cl73.flags;
}

// The speed has a meaning only together with the SGMII flag; without it the result is 0. Values
// above 2 are limited, so 3 becomes 2.
uint32_t sgmii_speed_of(const ability& offered) {
    return offered.flags & sgmii_flag ? std::min(offered.sgmii_speed, fastest_sgmii) : 0;
}

// Starts from clause 37 and takes over the two speed words that speed_add fills only for clause
// 73.
ability merged(const qsce_an_ability_t& pages, uint32_t mode, uint32_t pause) {
    ability offered = pages.cl37;
    offered.speeds = pages.cl73.speeds;
    offered.more_speeds = pages.cl73.more_speeds;
    // Either twin bit is reported as the first one, so 0x200000 becomes 0x100000.
    if (offered.cl37_speeds & second_twin) offered.cl37_speeds = (offered.cl37_speeds & ~second_twin) | twin_speed;
    if (pages.cl73.fec == PHYHUB_AN_FEC_ABLE) offered.fec = PHYHUB_AN_FEC_ABLE;
    offered.flags = flag_of_mode(mode) | pause;
    // This reads the flags, so it must come after the line that sets them.
    offered.sgmii_speed = sgmii_speed_of(offered);
    return offered;
}

bool partner_is_known(const lanes& on) {
    const uint32_t high = on.get(partner_id_high);
    // The low part ends at bit 10, so the high part is shifted by 11. High 1 and low 5 give 0x805.
    return (high << (partner_id_low.high + 1) | on.get(partner_id_low)) == maker::next_page_partner;
}

void cl37_pages_set(const lanes& on, const ability& offered) {
    constexpr uint16_t usual_base = 0x0414;
    const uint32_t first = speeds_in(cl37_first, offered), more = speeds_in(cl37_more, offered);

    // The field is 3 when no clause 37 speed is offered at all, and 0 as soon as there is one.
    on.set(no_cl37_speeds, first | more ? 0 : 3);
    on.modify(pcs(cl37_base), usual_base, usual_base);
    on.set_together(
        {{local.cl37_pause, offered.flags >> PHYHUB_AN_PAUSE_SHIFT}, {local.sgmii_speed, offered.sgmii_speed}});
    on.set(pcs(0xC182, 11, 0), 0x015);
    // The whole register is written, so a speed that is no longer offered loses its bit.
    on.set(pcs(cl37_first), first);
    // The speeds fill bits 0 to 12 of this register, and the three options use bits 13 to 15.
    on.set_together({{pcs(cl37_more, 12, 0), more},
                     {local.cl37_fec, (offered.fec & PHYHUB_AN_FEC_BASE_R) != 0},
                     {local.keep_training, offered.keep_training},
                     {local.high_flag, offered.high_flag}});
}

void cl73_pages_set(const lanes& on, const ability& offered) {
    constexpr uint32_t usual_code = 4;
    // The reverse of the reading in options_of: a request for BASE-R is written as 3, otherwise
    // only the ability remains.
    const uint32_t fec = offered.fec & PHYHUB_AN_FEC_BASE_R ? fec_requested : offered.fec & PHYHUB_AN_FEC_ABLE;

    // The first next-page speed needs bit 11 in addition to its own bit 0.
    on.set_together({{pcs(next_page, 11), (offered.more_speeds & first_next_speed) != 0},
                     {qsce_reg::cl73_code, usual_code},
                     {pcs(next_page, 1, 0), speeds_in(next_page, offered)}});
    // This writes the whole register and so clears pause and FEC, which must therefore follow. It
    // also clears bit 10, which qsce_pcs_an_set raises for kinds with next pages.
    on.set(pcs(base_page), speeds_in(base_page, offered));
    on.set_together({{local.cl73_pause, offered.flags >> PHYHUB_AN_PAUSE_SHIFT}, {local.cl73_fec, fec}});
    on.set(pcs(0xC185, 4, 0), 1);
}

}

void qsce_pcs_an_ability_set(const lanes& on, const qsce_an_ability_t& pages) {
    cl37_pages_set(on, pages.cl37);
    cl73_pages_set(on, pages.cl73);
    // Bit 0 of keep_training chooses which override type is written; the value is 0 in both cases.
    qsce_pcs_field_override_set(on, pages.cl73.keep_training & 1 ? qsce_all_fields : qsce_training, 0);
}

qsce_an_ability_t qsce_pcs_an_ability_get(const lanes& on) {
    qsce_an_ability_t pages = options_of(on, local);
    for (const offer& row : offers) {
        if (on.get(row.local)) speed_add(pages, row);
    }
    return pages;
}

qsce_an_ability_t qsce_pcs_an_remote_ability_get(const lanes& on) {
    qsce_an_ability_t pages = options_of(on, partner);
    for (const offer& row : offers) {
        if (row.partner && on.get(*row.partner)) speed_add(pages, row);
    }
    // A partner with this id counts as offering the first next-page speed even if its bit reads 0.
    if (partner_is_known(on)) pages.cl73.more_speeds |= first_next_speed;
    return pages;
}

void qsce_phy_autoneg_ability_set(const phy& port, const ability& wanted) {
    ability offered = wanted;
    // Both twin bits stand for one speed, so only the first is offered.
    offered.cl37_speeds &= ~second_twin;
    // The caller must set the SGMII flag in the flags, or the speed is written as 0.
    offered.sgmii_speed = sgmii_speed_of(wanted);
    qsce_pcs_an_ability_set(port.first_lane().on, {offered, offered});
}

ability qsce_phy_autoneg_ability_get(const phy& port) {
    const lanes on = port.first_lane().on;
    const qsce_an_ability_t pages = qsce_pcs_an_ability_get(on);
    return merged(pages, qsce_pcs_an_get(on).mode, local_pause(pages));
}

ability qsce_phy_autoneg_remote_ability_get(const phy& port) {
    const lanes on = port.first_lane().on;
    qsce_an_ability_t pages = qsce_pcs_an_remote_ability_get(on);
    const uint32_t mode = qsce_pcs_an_get(on).mode;
    const bool has_next_pages = mode == PHYHUB_AN_CL73_NEXT_PAGES;
    // In other modes these bits do not count as next-page speeds, so what was read from them is
    // dropped.
    if (!has_next_pages) pages.cl73.more_speeds = 0;
    // Pause comes from the clause that is negotiating. The getter for the local side has no such
    // choice and uses local_pause.
    return merged(pages, mode, mode == PHYHUB_AN_CL73 || has_next_pages ? pages.cl73.flags : pages.cl37.flags);
}

}
