// Autonegotiation whose pages the caller exchanges: mode on, build, start, then a step for each page received.
#include "port/serdes/operations/operations.h"
#include "port/serdes/operations/pcs.h"
#include <algorithm>
#include <cstdlib>

namespace serdes {
namespace {

using page = phyhub_autoneg_pages_t::page;
using page_registers = std::array<uint16_t, 3>; // by word

constexpr page_registers base_page_out = {0xC1CB, 0xC1CC, 0xC1CD}, next_page_out = {0xC1E2, 0xC1E1, 0xC1E0},
                         page_in = {0xC1E5, 0xC1E4, 0xC1E3};
constexpr bits software_mode = pcs(0xC1E7, 1), software_pages = pcs(0xC1ED, 0), acknowledge = pcs(0xC1ED, 1);

// Word 0 of any page.
constexpr uint16_t more_follow = 0x8000;
// Words 1 and 2 of a base page.
constexpr uint16_t nonce = 0x1F, kr4_100g = 0x1000, cr4_100g = 0x2000, short_25g = 0x4000, full_25g = 0x8000;
constexpr uint16_t wants_rs_25g = 0x1000, wants_base_r_25g = 0x2000, fec_able = 0x4000, wants_fec = 0x8000;
// The message that announces the OUI's page, and words 1 and 2 of that page.
constexpr page oui_message = {0xA005, 0x0353, 0x04DF};
constexpr uint16_t kr_25g = 0x10, cr_25g = 0x20, kr2_50g = 0x100, cr2_50g = 0x200;
constexpr uint16_t oui_rs_able = 0x100, oui_base_r_able = 0x200, oui_wants_rs = 0x400, oui_wants_base_r = 0x800;

enum class fec { none, base_r, rs };

struct resolution {
    uint8_t speed_id;
    fec correction;
};

bool is_available(const phy& port) {
    if (!is_model_21(port.on)) port.on.fail(PHYHUB_E_UNAVAILABLE);
    return port.on.ok();
}

uint16_t flag_if(uint32_t condition, uint16_t flag) { return condition ? flag : 0; }

// Word 0 goes last: it sends the page.
void send(const lanes& on, const page_registers& registers, const page& words) {
    for (size_t i = words.size(); i-- > 0;) on.set(pcs(registers[i]), words[i]);
}

page receive(const lanes& on) {
    page words;
    for (size_t i = words.size(); i-- > 0;) words[i] = static_cast<uint16_t>(on.get(pcs(page_in[i])));
    return words;
}

void mode_switch(const phy& port, bool enable, uint32_t settle_us) {
    uc_lane_config config = phy_firmware_lane_config_get(port);
    config.an_from_pcs = config.an_enabled = enable;
    an_lane_config_write(port, config);
    port.on.wait(settle_us);
    port.first_lane().on.set({{software_mode, enable}, {reg::an_cl73, enable}});
}

// Only a partner that offers speeds in its base page is heard there.
fec base_page_fec(const page& ours, const page& theirs) {
    if (theirs[1] <= nonce || theirs[2] == 0) return fec::none;

    const uint32_t wanted = ours[2] | theirs[2];
    if (wanted & wants_rs_25g) return fec::rs;
    return wanted & (wants_base_r_25g | wants_fec) ? fec::base_r : fec::none;
}

std::optional<resolution> resolve_base_pages(const family& core, const page& ours, const page& theirs) {
    const uint32_t common = ours[1] & theirs[1];
    const fec correction = base_page_fec(ours, theirs);
    if (common & kr4_100g) return {{65, correction}};
    if (common & cr4_100g) return {{64, correction}};
    if (common & full_25g) return {{core.an.id_25g, correction}};
    if (common & short_25g) return {{core.an.id_25g_short, std::min(correction, fec::base_r)}}; // it has no RS
    return {};
}

fec oui_page_fec(const phyhub_autoneg_pages_t& pages) {
    const uint32_t ours = pages.local[2][2], theirs = pages.received[2][2];
    const uint32_t our_base = pages.local[0][2], their_base = pages.received[0][2];
    const uint32_t both = ours & theirs, either = ours | theirs;

    if (both == 0) return fec::none;
    if (either & oui_wants_rs && both & oui_rs_able) return fec::rs;
    if (either & oui_wants_base_r && both & oui_base_r_able) return fec::base_r;
    return (our_base | their_base) & wants_fec && our_base & their_base & fec_able ? fec::base_r : fec::none;
}

std::optional<resolution> resolve_oui_pages(const family& core, const phyhub_autoneg_pages_t& pages) {
    constexpr uint16_t field = 0x7FF;
    const page &message = pages.received[1], &ours = pages.local[2], &theirs = pages.received[2];
    if ((message[1] & field) != oui_message[1] || (message[2] & field) != oui_message[2] || (ours[0] >> 9 & 3) != 1)
        return {};

    const std::pair<uint16_t, uint8_t> speeds[] = {
        {kr2_50g, 49}, {cr2_50g, 48}, {kr_25g, 17}, {cr_25g, core.an.id_25g_cable}};
    const fec correction = std::max(base_page_fec(pages.local[0], pages.received[0]), oui_page_fec(pages));
    for (const auto& [speed, id] : speeds) {
        if (ours[1] & theirs[1] & speed) return {{id, correction}};
    }
    return {};
}

void resolve(const phy& port, const phyhub_autoneg_pages_t& pages) {
    auto found = resolve_base_pages(port.core, pages.local[0], pages.received[0]);
    if (!found) found = resolve_oui_pages(port.core, pages);
    if (!found) return port.on.fail(PHYHUB_E_VALUE);

    if (found->correction != fec::none) {
        const bool rs = found->correction == fec::rs;
        phy_fec_enable_set(port, (rs ? PHYHUB_FEC_RS : 0) | 1);
        port.on.set(reg::mode_select, rs ? 3 : 2);
    }
    port.on.set(reg::speed_id, found->speed_id);
}

}

void phy_autoneg_sw_mode_set(const phy& port, bool enable) {
    if (!is_available(port)) return;

    mode_switch(port, enable, 10);
    if (!enable) port.on.set(reg::mode_select, 0);
}

void phy_autoneg_sw_base_page_build(const phy& port, const phyhub_autoneg_ability_t& ability,
                                    phyhub_autoneg_pages_t& pages) {
    constexpr uint32_t base_page_speeds = 0x3CDD, selector = 1;
    if (!is_available(port)) return;

    const phyhub_autoneg_ability_t offered = offerable(port, ability);
    const uint32_t speeds = pages.mode == PHYHUB_AN_OUI ? 0 : offered.speeds & base_page_speeds;
    const uint32_t more = offered.more_speeds;
    const uint32_t base_r = offered.fec & PHYHUB_AN_FEC_BASE_R, rs = offered.fec & PHYHUB_AN_FEC_RS;

    page& base = pages.local[0];
    base[0] = static_cast<uint16_t>(selector | (offered.flags >> 6 & 3) << 10 | flag_if(more, more_follow));
    base[1] = static_cast<uint16_t>((std::rand() & nonce) | flag_if(speeds & 0xC00, full_25g) |
                                    flag_if(speeds & 0x3000, short_25g));
    base[2] = flag_if(speeds, fec_able | flag_if(base_r, wants_fec | wants_base_r_25g) | flag_if(rs, wants_rs_25g));
    if (more) {
        page& oui = pages.local[2];
        pages.local[1] = oui_message;
        oui[0] = 0x0203;
        oui[1] = flag_if(more & 0x400, kr_25g) | flag_if(more & 0x800, cr_25g) | flag_if(more & 0x10, kr2_50g) |
                 flag_if(more & 0x20, cr2_50g);
        oui[2] = oui_rs_able | oui_base_r_able | flag_if(base_r, oui_wants_base_r) | flag_if(rs, oui_wants_rs);
    }
    pages.local[3] = {1, 0, 0}; // the null message
    pages.built = 1;
}

void phy_autoneg_sw_start(const phy& port, phyhub_autoneg_pages_t& pages) {
    constexpr uint16_t lanes_and_kinds = 0x1D00;
    if (!is_available(port)) return;
    const auto [lane, count] = port.place();
    if (count != 1 && count != 2 && count != 4) return port.on.fail(PHYHUB_E_PARAM);

    const phy first = port.lane(lane);
    first.on.set({{pcs(0x9251), 0}, {reg::speed_runs, 0}});
    fast_vco_update(first);
    first.on.set(software_mode, 0);
    first.on.modify(pcs(0xC1C0), lanes_and_kinds, count / 2 << 11);
    first.on.set(software_pages, 1);
    send(first.on, base_page_out, pages.local[0]);
    ++pages.local_count;
    mode_switch(port, true, 1);
}

void phy_autoneg_sw_page_exchange(const phy& port, phyhub_autoneg_pages_t& pages) {
    constexpr uint32_t last = 3;
    if (!is_available(port)) return;

    const lanes on = port.first_lane().on;
    const page& received = pages.received[std::min(pages.received_count++, last)] = receive(on);
    const uint32_t sent = pages.local_count;
    const bool we_have_more = sent >= 1 && sent <= last && pages.local[sent - 1][0] & more_follow;
    if (!we_have_more && !(received[0] & more_follow)) {
        resolve(port, pages);
    } else if (sent != 0) {
        send(on, next_page_out, pages.local[std::min(pages.local_count++, last)]);
    }
    on.set(acknowledge, 1);
}

std::array<uint8_t, 4> phy_autoneg_sw_status_get(const phy& port) {
    constexpr bits partner_page_seen = pcs(0xC1D1, 8);
    if (!is_available(port)) return {};

    const uint32_t word = port.on.get(pcs(0xC1E6));
    const auto flag = [&](int bit) { return static_cast<uint8_t>(word >> bit & 1); };
    std::array<uint8_t, 4> status = {flag(11), flag(12), flag(13), flag(15)};
    if (!status[3]) {
        port.on.get(partner_page_seen); // the first reading is the latched one
        status[3] = port.on.get(partner_page_seen) != 0;
    }
    return status;
}

}
