/*
 * Translates between the abilities of autonegotiation and the PCS registers that hold the local
 * pages and those of the partner. The table `offers` links each speed with its bits on both sides,
 * so the setter and the two getters walk the same rows. FEC has its own functions, because its
 * coding also depends on the core and on the offered speeds. The setter must run before pcs_an_set
 * (autoneg.cpp): it rewrites the whole base page register, and so clears the next page bit that
 * pcs_an_set puts there.
 */
#include "port/serdes/operations/autoneg.h"
#include "port/serdes/operations/operations.h"
#include "port/serdes/operations/pcs.h"

namespace serdes {
namespace {

using ability = phyhub_autoneg_ability_t;

// clang-format off
constexpr bits base_page     = pcs(0xC1C4),           next_pages  = pcs(0xC1C3, 4, 0);
constexpr bits pause         = pcs(0xC1C4, 7, 6),     base_fec    = pcs(0xC1C4, 9, 8);
constexpr bits next_wide     = pcs(0xC1C1),           high_flag   = pcs(0xC1C1, 15);
constexpr bits next_25g      = pcs(0xC1C2),           next_fec    = pcs(0xC1C2, 15, 12);
constexpr bits fec_25g       = pcs(0xC1CA, 11, 0);
constexpr bits partner_pause = pcs(0xC1D5, 11, 10),   partner_fec = pcs(0xC1D7, 15, 14);
constexpr bits partner_rs    = pcs(0xC1D7, 12),       partner_base_r = pcs(0xC1D7, 13);
// clang-format on

constexpr uint32_t speeds_100g = PHYHUB_CAN_100G_K | PHYHUB_CAN_100G_C;
constexpr uint32_t full = PHYHUB_CAN_25G_FULL, shorter = PHYHUB_CAN_25G_SHORT, speeds_25g = full | shorter;
constexpr uint32_t fec_able = 1, fec_requested = 3; // values of the FEC field in the base page
// The bits of fec_25g_always are written whatever FEC is offered. Base-R turns 0xC2E into 0xC6E,
// and RS turns it into 0xC2F.
constexpr uint32_t fec_25g_always = 0xC2E, base_r_25g = 0x40, rs_25g = 0x1;
// Bit 0 of next_rs is already in next_fec_always. So RS alone gives 0b0111, base-R alone 0b1101,
// and both together 0b1111.
constexpr uint32_t next_fec_always = 0b0101, next_base_r = 0b1000, next_rs = 0b0011;

// These codes switch the override of the PCS's training field on and off. While the override is on, the PCS doesn't
// control the link training.
constexpr uint16_t training_override = 0x8020, no_training_override = 0xFF11;
constexpr bits training_overridden = pcs(0xC060, 7);

struct offer {
    uint32_t ability::*word;
    uint32_t speed;
    bits local;
    uint16_t pattern; // the lowest bit enables the speed; the others are its place in the page
    bits partner;
};

constexpr auto base = &ability::speeds, next = &ability::more_speeds;

// clang-format off
constexpr offer offers[] = {
    {base, PHYHUB_CAN_1G,              base_page,           0x020, pcs(0xC1D6, 5)},
    {base, PHYHUB_CAN_10G,             base_page,           0x001, pcs(0xC1D6, 7)},
    {base, PHYHUB_CAN_40G_K,           base_page,           0x002, pcs(0xC1D6, 8)},
    {base, PHYHUB_CAN_40G_C,           base_page,           0x004, pcs(0xC1D6, 9)},
    {base, PHYHUB_CAN_100G_K,          base_page,           0x008, pcs(0xC1D6, 12)},
    {base, PHYHUB_CAN_100G_C,          base_page,           0x010, pcs(0xC1D6, 13)},
    {base, PHYHUB_CAN_25G_K & full,    reg::base_25g,       0x540, pcs(0xC1D6, 15)},
    {base, PHYHUB_CAN_25G_C & full,    reg::base_25g,       0x015, pcs(0xC1D6, 15)},
    {base, PHYHUB_CAN_25G_K & shorter, reg::base_25g_short, 0x4C0, pcs(0xC1D6, 14)},
    {base, PHYHUB_CAN_25G_C & shorter, reg::base_25g_short, 0x013, pcs(0xC1D6, 14)},
    {next, PHYHUB_NEXT_50G_K,          next_wide,           0x040, pcs(0xC1DB, 8)},
    {next, PHYHUB_NEXT_50G_C,          next_wide,           0x080, pcs(0xC1DB, 9)},
    {next, PHYHUB_NEXT_25G_K,          next_25g,            0x008, pcs(0xC1DB, 4)},
    {next, PHYHUB_NEXT_25G_C,          next_25g,            0x010, pcs(0xC1DB, 5)},
    // The tool never offers the speeds that follow.
    {next, 0x001,                      next_wide,           0x001, pcs(0xC1DB, 0)},
    {next, 0x002,                      next_wide,           0x002, pcs(0xC1DB, 1)},
    {next, 0x004,                      next_wide,           0x004, pcs(0xC1DB, 6)},
    {next, 0x008,                      next_wide,           0x008, pcs(0xC1DB, 7)},
    {next, 0x040,                      next_wide,           0x100, pcs(0xC1DC, 0)},
    {next, 0x080,                      next_wide,           0x200, pcs(0xC1DC, 1)},
    {next, 0x100,                      next_25g,            0x002, pcs(0xC1DB, 2)},
    {next, 0x200,                      next_25g,            0x004, pcs(0xC1DB, 3)},
};
// clang-format on

// Writes the offered speeds that belong to one register. The other bits of the register become 0.
void speeds_write(const lanes& on, bits local, const ability& offered) {
    uint32_t word = 0;
    for (const offer& row : offers) {
        if (row.local.address == local.address && offered.*row.word & row.speed) word |= row.pattern;
    }
    // The braces make a field of all 16 bits, so this write also clears the other fields of the
    // register. That is why pause, base_fec, high_flag and next_fec have to be written after the
    // speeds.
    on.set({local.address}, word);
}

// Returns the value for the FEC field in the base page. The field has one value for both kinds of
// request, so RS counts only if the core or a 100G speed permits it. If rs_fec_at_any_speed is
// false, RS with only 10G gives 0, and RS with 100G gives 3.
uint32_t base_page_fec(const family& core, const ability& offered) {
    const bool carries_rs = core.an.rs_fec_at_any_speed || offered.speeds & speeds_100g;
    if (offered.fec & PHYHUB_AN_FEC_BASE_R || (offered.fec & PHYHUB_AN_FEC_RS && carries_rs)) return fec_requested;
    return offered.fec == PHYHUB_AN_FEC_ABLE ? fec_able : 0;
}

// Works out the offered FEC from the registers. The base page only tells that some FEC is
// requested, so the kind comes from fec_25g. Without rs_fec_at_any_speed, SPEEDS adds a kind too:
// the value 3 then means RS if a 100G speed is offered, and base-R if not. A request that is found
// this way takes precedence over "able".
uint32_t local_fec(const phy& port, uint32_t speeds) {
    const lanes& on = port.on;
    const uint32_t in_base = on.get(base_fec);
    const bool names_kinds = port.core.an.rs_fec_at_any_speed ? in_base == fec_requested : is_model_21(on);
    const uint32_t word = names_kinds ? on.get(fec_25g) : 0;
    uint32_t requested = (word & base_r_25g ? PHYHUB_AN_FEC_BASE_R : 0) | (word & rs_25g ? PHYHUB_AN_FEC_RS : 0);
    if (in_base == fec_requested && !port.core.an.rs_fec_at_any_speed)
        requested |= speeds & speeds_100g ? PHYHUB_AN_FEC_RS : PHYHUB_AN_FEC_BASE_R;
    return requested ? requested : in_base == fec_able ? PHYHUB_AN_FEC_ABLE : 0;
}

uint32_t remote_fec(const phy& port) {
    const uint32_t in_base = port.on.get(partner_fec);
    const bool base_r = in_base == fec_requested || port.on.get(partner_base_r), rs = port.on.get(partner_rs);
    const uint32_t requested = (base_r ? PHYHUB_AN_FEC_BASE_R : 0) | (rs ? PHYHUB_AN_FEC_RS : 0);
    // With partner_always_fec_able, a partner that requests nothing is reported as able, whatever
    // its base page says. Otherwise its base page must have the value 1, and then "able" can
    // appear together with a request for RS.
    const bool able = port.core.an.partner_always_fec_able ? requested == 0 : in_base == fec_able;
    return requested | (able ? PHYHUB_AN_FEC_ABLE : 0);
}

}

ability offerable(const phy& port, ability wanted) {
    constexpr uint32_t no_fec_at_100g = 5; // the first version of Qscf

    wanted.more_speeds &= port.core.an.more_speeds;
    // "Able" excludes the requests: if the caller sets it together with RS, only "able" remains.
    // base_page_fec depends on this, because it compares the whole word with PHYHUB_AN_FEC_ABLE.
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

    speeds_write(on, base_page, offered);
    on.set(pause, offered.flags >> PHYHUB_AN_PAUSE_SHIFT);
    on.set(base_fec, base_page_fec(port.core, offered));
    if (model_21) {
        speeds_write(on, reg::base_25g, offered);
        speeds_write(on, reg::base_25g_short, offered);
        on.set(fec_25g, fec_25g_always | (base_r ? base_r_25g : 0) | (rs ? rs_25g : 0));
    }
    on.set(next_pages, 1);
    speeds_write(on, next_wide, offered);
    on.set(high_flag, offered.high_flag);
    speeds_write(on, next_25g, offered);
    // If this is skipped, the field is 0, because the write of next_25g has just cleared it.
    if (model_21 && offered.more_speeds)
        on.set(next_fec, next_fec_always | (base_r ? next_base_r : 0) | (rs ? next_rs : 0));
    field_override_set(on, offered.keep_training & 1 ? no_training_override : training_override, 0);
}

ability phy_autoneg_ability_get(const phy& port) {
    const phy first = port.first_lane();
    const lanes& on = first.on;
    const uint32_t absent = is_model_21(on) ? 0 : speeds_25g;

    ability offered;
    for (const offer& row : offers) {
        // The setter writes the 25G registers only in model 21, so they aren't taken as an offer
        // in other models. The test for `base` is needed because the same bits in more_speeds
        // stand for other speeds.
        if (row.word == base && row.speed & absent) continue;
        // A pattern combined with its negative leaves its lowest bit, which enables the speed:
        // 0x540 gives 0x040. The rest of the pattern isn't tested.
        if (on.get(row.local) & row.pattern & -uint32_t{row.pattern}) offered.*row.word |= row.speed;
    }
    offered.more_speeds &= port.core.an.more_speeds;
    offered.fec = local_fec(first, offered.speeds);
    // The register tells that the override is on, which is the opposite of keep_training.
    offered.keep_training = !on.get(training_overridden);
    offered.high_flag = on.get(high_flag);
    offered.flags = on.get(pause) << PHYHUB_AN_PAUSE_SHIFT;
    return offered;
}

ability phy_autoneg_remote_ability_get(const phy& port) {
    ability offered;
    for (const offer& row : offers) {
        // The K and C rows for 25G in the base page have the same partner bit. So a partner that
        // offers 25G there is reported with both.
        if (port.on.get(row.partner)) offered.*row.word |= row.speed;
    }
    offered.more_speeds &= port.core.an.more_speeds;
    offered.fec = remote_fec(port);
    offered.flags = port.on.get(partner_pause) << PHYHUB_AN_PAUSE_SHIFT;
    return offered;
}

}
