// Autonegotiation in which software exchanges the pages. The caller switches this mode on, builds the pages, starts,
// and then calls phy_autoneg_sw_page_exchange for each page that has arrived.
#include "port/serdes/operations/autoneg.h"
#include "port/serdes/operations/operations.h"
#include "port/serdes/operations/pcs.h"
#include <algorithm>
#include <cstdlib>

namespace serdes {
namespace {

using page = phyhub_autoneg_pages_t::page;
using page_registers = std::array<uint16_t, 3>; // one register for each word of a page

constexpr page_registers base_page_out = {0xC1CB, 0xC1CC, 0xC1CD}, next_page_out = {0xC1E2, 0xC1E1, 0xC1E0},
                         page_in = {0xC1E5, 0xC1E4, 0xC1E3};
constexpr bits software_mode = pcs(0xC1E7, 1), software_pages = pcs(0xC1ED, 0), acknowledge = pcs(0xC1ED, 1);
constexpr bits software_status = pcs(0xC1E6), partner_page_seen = pcs(0xC1D1, 8);

// This bit in word 0 of any autonegotiation page means that more pages follow.
constexpr uint16_t more_follow = 0x8000;
// The fields of a base page. The first line is for word 0, the second for word 1, the third for word 2.
constexpr uint16_t selector = 1, pause_low = 10;
constexpr uint16_t nonce = 0x1F, kr4_100g = 0x1000, cr4_100g = 0x2000, short_25g = 0x4000, full_25g = 0x8000;
constexpr uint16_t wants_rs_25g = 0x1000, wants_base_r_25g = 0x2000, fec_able = 0x4000, wants_fec = 0x8000;
// The message page that announces the OUI page, and the fields of the OUI page. An OUI identifies an organisation: here
// the one that has defined 25G and 50G speeds of its own.
constexpr page oui_message = {0xA005, 0x0353, 0x04DF}, null_message = {1, 0, 0};
constexpr uint16_t oui_page_head = 0x0203, oui_page_kind = 0x0600;
constexpr uint16_t kr_25g = 0x10, cr_25g = 0x20, kr2_50g = 0x100, cr2_50g = 0x200;
constexpr uint16_t oui_rs_able = 0x100, oui_base_r_able = 0x200, oui_wants_rs = 0x400, oui_wants_base_r = 0x800;

constexpr uint32_t base_page_speeds = PHYHUB_CAN_1G | PHYHUB_CAN_10G | PHYHUB_CAN_25G_K | PHYHUB_CAN_25G_C |
                                      PHYHUB_CAN_40G_K | PHYHUB_CAN_40G_C | PHYHUB_CAN_100G_K | PHYHUB_CAN_100G_C;

enum class fec { none, base_r, rs };

struct resolution {
    speed_id id;
    fec correction;
};

bool is_available(const phy& port) {
    if (!is_model_21(port.on)) port.on.fail(PHYHUB_E_UNAVAILABLE);
    return port.on.ok();
}

uint16_t flag_if(uint32_t condition, uint16_t flag) { return condition ? flag : 0; }

// Builds the base page. The only speed that it announces is 25G.
page base_page_of(const phyhub_autoneg_ability_t& offered) {
    const uint32_t pause = offered.flags >> PHYHUB_AN_PAUSE_SHIFT & 3;
    const uint16_t speeds = flag_if(offered.speeds & PHYHUB_CAN_25G_FULL, full_25g) |
                            flag_if(offered.speeds & PHYHUB_CAN_25G_SHORT, short_25g);
    const uint16_t correction = fec_able | flag_if(offered.fec & PHYHUB_AN_FEC_BASE_R, wants_fec | wants_base_r_25g) |
                                flag_if(offered.fec & PHYHUB_AN_FEC_RS, wants_rs_25g);
    return {static_cast<uint16_t>(selector | pause << pause_low | flag_if(offered.more_speeds, more_follow)),
            static_cast<uint16_t>(speeds | (std::rand() & nonce)),
            flag_if(offered.speeds & base_page_speeds, correction)};
}

page oui_page_of(const phyhub_autoneg_ability_t& offered) {
    const uint32_t more = offered.more_speeds;
    const uint16_t speeds = flag_if(more & PHYHUB_NEXT_25G_K, kr_25g) | flag_if(more & PHYHUB_NEXT_25G_C, cr_25g) |
                            flag_if(more & PHYHUB_NEXT_50G_K, kr2_50g) | flag_if(more & PHYHUB_NEXT_50G_C, cr2_50g);
    const uint16_t correction = oui_rs_able | oui_base_r_able |
                                flag_if(offered.fec & PHYHUB_AN_FEC_BASE_R, oui_wants_base_r) |
                                flag_if(offered.fec & PHYHUB_AN_FEC_RS, oui_wants_rs);
    return {oui_page_head, speeds, correction};
}

// Writes word 0 last, because that sends the page.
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

// Returns the FEC that results from the two base pages. There is none if the partner offers no speeds in its base page.
fec base_page_fec(const page& ours, const page& theirs) {
    if (theirs[1] <= nonce || theirs[2] == 0) return fec::none;

    const uint32_t wanted = ours[2] | theirs[2];
    if (wanted & wants_rs_25g) return fec::rs;
    return wanted & (wants_base_r_25g | wants_fec) ? fec::base_r : fec::none;
}

std::optional<resolution> resolve_base_pages(const family& core, const page& ours, const page& theirs) {
    const uint32_t common = ours[1] & theirs[1];
    const fec correction = base_page_fec(ours, theirs);
    if (common & kr4_100g) return {{id_100g_backplane, correction}};
    if (common & cr4_100g) return {{id_100g_cable, correction}};
    if (common & full_25g) return {{core.an.full_25g, correction}};
    // The short variant of 25G has no RS FEC.
    if (common & short_25g) return {{core.an.short_25g, std::min(correction, fec::base_r)}};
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
    if ((message[1] & field) != oui_message[1] || (message[2] & field) != oui_message[2]) return {};
    if ((ours[0] & oui_page_kind) != (oui_page_head & oui_page_kind)) return {};

    const std::pair<uint16_t, speed_id> speeds[] = {{kr2_50g, id_50g_backplane},
                                                    {cr2_50g, id_50g_cable},
                                                    {kr_25g, id_25g_backplane},
                                                    {cr_25g, core.an.oui_25g_cable}};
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
        const uint32_t fec_word = (found->correction == fec::rs ? PHYHUB_FEC_RS : 0) | 1;
        phy_fec_enable_set(port, fec_word);
        mode_select_write(port.on, fec_word);
    }
    port.on.set(reg::speed_id, found->id);
}

}

void phy_autoneg_sw_mode_set(const phy& port, bool enable) {
    if (!is_available(port)) return;

    mode_switch(port, enable, 10);
    if (!enable) mode_select_write(port.on, 0);
}

void phy_autoneg_sw_base_page_build(const phy& port, const phyhub_autoneg_ability_t& ability,
                                    phyhub_autoneg_pages_t& pages) {
    if (!is_available(port)) return;

    phyhub_autoneg_ability_t offered = offerable(port, ability);
    if (pages.mode == PHYHUB_AN_OUI) offered.speeds = 0;

    pages.local[0] = base_page_of(offered);
    if (offered.more_speeds) {
        pages.local[1] = oui_message;
        pages.local[2] = oui_page_of(offered);
    }
    pages.local[3] = null_message;
    pages.built = 1;
}

void phy_autoneg_sw_start(const phy& port, phyhub_autoneg_pages_t& pages) {
    if (!is_available(port)) return;
    const auto [lane, count] = port.place();
    if (count != 1 && count != 2 && count != 4) return port.on.fail(PHYHUB_E_PARAM);

    const phy first = port.lane(lane);
    first.on.set({{reg::an_error_timer, 0}, {reg::speed_runs, 0}});
    fast_vco_update(first);
    first.on.set(software_mode, 0);
    first.on.set_together(
        {{reg::an_lanes, an_lanes_code(first.on, count)}, {reg::an_next_pages, 0}, {reg::an_cl73, 0}});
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
    if (!is_available(port)) return {};

    const uint32_t word = port.on.get(software_status);
    const auto flag = [&](int bit) { return static_cast<uint8_t>(word >> bit & 1); };
    std::array<uint8_t, 4> status = {flag(11), flag(12), flag(13), flag(15)};
    if (!status[3]) {
        port.on.get(partner_page_seen); // the first read returns the latched value
        status[3] = port.on.get(partner_page_seen) != 0;
    }
    return status;
}

}
