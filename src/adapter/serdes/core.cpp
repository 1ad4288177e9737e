#include "adapter/serdes/core.h"
#include <algorithm>
#include <utility>

namespace adapter::serdes {

struct Core::Speed {
    uint8_t id, lanes;
    uint32_t mbps;
};

namespace {

// clang-format off
constexpr Field core_released = {pmd, 0xD104, 0x2000}, pll_fractional = {pmd, 0xD119, 0x8000};
constexpr Field osr_mode      = {pmd, 0xD0B0, 0x000F}, osr_forced     = {pmd, 0xD0B0, 0x8000};
constexpr Field rx_forced     = {pmd, 0xD0E1, 0x0080}, pmd_loopback   = {pmd, 0xD162, 0x0001};
constexpr Field training      = {pmd, 0x0096, 0x0002};

constexpr Field port_mode     = {pcs, 0x9000, 0x0070}, single_port    = {pcs, 0x9000, 0x0008};
constexpr Field pcs_loopbacks = {pcs, 0x9009, 0x000F}, override2_id   = {pcs, 0x9290, 0xFF00};
constexpr Field speed_runs    = {pcs, 0xC050, 0x0100}, running_id     = {pcs, 0xC070, 0xFF00};
constexpr Field pcs_sends     = {pcs, 0xC113, 0x0003}, pcs_receives   = {pcs, 0xC137, 0x0001};
constexpr Field an_types      = {pcs, 0xC1C0, 0x0700}, an_restart     = {pcs, 0xC1C0, 0x0001};
constexpr Field base_r_fec    = {pcs, 0xC113, 0x0400}, core_rs_fec    = {pcs, 0x9202, 0x0001};
constexpr Field lane_fec      = {pcs, 0xC115, 0x0E00};

// What a speed id needs, with a reference clock of 156.25 MHz. Four ids in a row are one speed on different media.
constexpr uint8_t by_kind = 0xFF;
constexpr struct Need {
    uint8_t id, lanes;
    uint32_t mbps;
    uint8_t pll_code, osr_mode;
} needs[] = {
    { 0, 1,  10'000,  4,  1}, { 4, 1,  11'000,  5,  1}, { 8, 1,  20'000,  4, 0}, { 12, 1, 21'000,       5, 0},
    {16, 1,  25'000,  7,  0}, {20, 1,  27'000, 10,  0}, {24, 2,  20'000,  4, 1}, { 28, 2, 21'000,       5, 1},
    {32, 2,  40'000,  4,  0}, {36, 2,  42'000,  5,  0}, {40, 4,  40'000,  4, 1}, { 44, 4, 42'000,       5, 1},
    {48, 2,  50'000,  7,  0}, {52, 2,  53'000, 10,  0}, {56, 4,  50'000,  7, 1}, { 60, 4, 53'000, by_kind, 1},
    {64, 4, 100'000,  7,  0}, {68, 4, 106'000, 10,  0}, {72, 2,  20'000,  5, 8}, { 80, 2, 25'000,       5, 12},
    {88, 1,   1'000,  4,  8}, {96, 1,   1'000,  7, 12},                          {112, 1, 25'000,       7, 0},
};
constexpr Need four_lanes_10g = {98, 4, 10'000, 6, 5};
constexpr Need slow_on_fast_pll = {2, 1, 10'000, 7, 0}; // with the second override set

// Best first. OFFERED is how the partner's pages show it: 0xC1DB << 16 | 0xC1D6.
constexpr struct Ability {
    uint8_t id, lanes;
    uint32_t mbps;
    Field advertised;
    uint32_t offered;
} abilities[] = {
    {66, 4, 100'000, {pcs, 0xC1C4, 0x0018}, 0x0000'3000},
    {50, 2,  50'000, {pcs, 0xC1C1, 0x00C0}, 0x0300'0000},
    {42, 4,  40'000, {pcs, 0xC1C4, 0x0006}, 0x0000'0300},
    {18, 1,  25'000, {pcs, 0xC1C8, 0x0FFF}, 0x0000'8000},
    {18, 1,  25'000, {pcs, 0xC1C9, 0x0FFF}, 0x0000'4000},
    {18, 1,  25'000, {pcs, 0xC1C2, 0x0018}, 0x0030'0000},
    { 2, 1,  10'000, {pcs, 0xC1C4, 0x0001}, 0x0000'0080},
    {88, 1,   1'000, {pcs, 0xC1C4, 0x0020}, 0x0000'0020},
};
// clang-format on

constexpr uint8_t an_enabled = 2; // in a lane's first variable

const Need* need_of(uint16_t id) {
    if (id == four_lanes_10g.id) return &four_lanes_10g;
    const Need* const found = std::ranges::find(needs, id & ~3, &Need::id);
    return found == std::end(needs) ? nullptr : found;
}

uint16_t with(uint16_t stored, uint32_t mask, uint32_t value) {
    return static_cast<uint16_t>((stored & ~mask) | (value << std::countr_zero(mask) & mask));
}

}

std::span<const uint8_t> lanes_of_code(uint32_t code) {
    static constexpr uint8_t all[] = {0, 1, 2, 3};
    if (code < 4) return std::span(all).subspan(code, 1);
    return code < 6 ? std::span(all).subspan(2 * (code - 4), 2) : std::span<const uint8_t>(all);
}

uint16_t Core::read(uint8_t device, uint8_t lane, uint16_t reg) {
    if (device == pcs && kind.serdes_id != 0) return read_pcs(lane, reg, registers.at(pcs, lane, reg));
    if (device != pmd) return 0;

    micro.before_read(reg);
    return read_pmd(lane, reg, registers.at(pmd, lane, reg));
}

void Core::write(uint8_t device, uint8_t lane, uint16_t reg, uint16_t value) {
    if (device == pcs) return pcs_written(lane, reg, std::exchange(registers.at(pcs, lane, reg), value));
    if (device != pmd) return;

    registers.at(pmd, lane, reg) = value;
    if (reg == kind.lane_released.reg && value & kind.lane_released.mask) lanes[lane].in_use = true;
    micro.written(lane, reg);
}

void Core::reset() {
    registers = {};
    lanes = {};
    micro.reset();
}

uint32_t Core::port_speed(uint8_t port) {
    for (uint8_t first = 0; first < lane_count; ++first) {
        if (lanes[first].in_use && lanes_from(first) != 0 && port-- == 0) return link_speed(first);
    }
    return 0;
}

uint16_t Core::read_pcs(uint8_t lane, uint16_t reg, uint16_t stored) {
    const auto partner_pages = [&] {
        uint32_t offered = 0;
        for (const Ability& ability : abilities) offered |= partner_can(ability.mbps) ? ability.offered : 0;
        return offered;
    };
    const bool pages_came = lanes[lane].advertised && has_signal(lane);

    switch (reg) {
    case 0x0002: return 0x600D;
    case 0x0003: return 0x8770;
    case 0x900E: return kind.serdes_id;
    case 0xC012: return with(stored, 0x1, has_signal(lane));
    case 0xC051: return with(stored, 0x2, registers.get(speed_runs, lane));
    case running_id.reg: {
        const std::optional<Speed> found = negotiated_speed(lane);
        return found ? with(stored, running_id.mask, found->id) : stored;
    }
    case 0xC078:
        return static_cast<uint16_t>(registers.get(base_r_fec, lane) << 1 | registers.get(core_rs_fec) << 3 |
                                     registers.get(lane_fec, lane) << 5);
    case 0xC160: return with(stored, 0x4, link_speed(lane) == 0);
    case 0xC161: return with(stored, 0x2, link_speed(lane) != 0);
    case 0xC1D5: return pages_came ? with(stored, 0xC00, 3) : stored; // both pause bits
    case 0xC1D6: return pages_came ? static_cast<uint16_t>(partner_pages()) : stored;
    case 0xC1DB: return pages_came ? static_cast<uint16_t>(partner_pages() >> 16) : stored;
    case 0xC1E9: return with(stored, 0x8000, negotiated_speed(lane).has_value());
    default: return stored;
    }
}

uint16_t Core::read_pmd(uint8_t lane, uint16_t reg, uint16_t stored) {
    constexpr uint16_t held = 7;

    if (reg == kind.lane_status.reg)
        return kind.lane_status_follows && registers.get(kind.lane_released, lane) ? 0 : held;
    switch (reg) {
    case 0x0097: return with(stored, 0x1, registers.get(training, lane) && has_signal(lane));
    case 0xD100: return 27; // the model
    case 0xD108: return held;
    case 0xD10A: return lane_count << 12;
    case 0xD0E8:
    case 0xD16C: return with(stored, 0x1, has_signal(lane));
    default: return stored;
    }
}

// A speed id counts from the start of the speed control, and the abilities from the start of a negotiation.
void Core::pcs_written(uint8_t lane, uint16_t reg, uint16_t before) {
    if (reg == speed_runs.reg && !(before & speed_runs.mask) && registers.get(speed_runs, lane)) {
        uint16_t& status = registers.at(pcs, lane, running_id.reg);
        status = with(status, running_id.mask, registers.at(pcs, lane, reg));
    }
    if (reg != an_types.reg) return;

    std::optional<uint32_t>& advertised = lanes[lane].advertised;
    if (!registers.get(an_types, lane)) {
        advertised.reset();
    } else if (registers.get(an_restart, lane)) {
        advertised = 0;
        for (const Ability& ability : abilities)
            *advertised |= registers.get(ability.advertised, lane) ? ability.offered : 0;
    }
}

// The lanes of the port that begins here; 0 inside a port. A port of four negotiates in the mode of four single lanes:
// then the first negotiates for all.
uint8_t Core::lanes_from(uint8_t first) {
    const auto follows = [&](uint8_t lane) {
        return micro.lane_variable(lane, 0) & an_enabled && !registers.get(an_types, lane);
    };
    const uint16_t mode = registers.get(port_mode);
    if (mode == 4 || (mode == 0 && registers.get(single_port) && follows(1) && follows(2) && follows(3)))
        return first == 0 ? 4 : 0;

    const bool paired = mode & (first < 2 ? 2 : 1);
    return !paired ? 1 : first % 2 == 0 ? 2 : 0;
}

bool Core::is_looped(uint8_t lane) {
    return registers.get(pmd_loopback, lane) || registers.get(pcs_loopbacks) >> lane & 1;
}

bool Core::has_signal(uint8_t lane) { return !faults.find(fault::unplugged) || is_looped(lane); }

bool Core::carries_data(uint8_t lane) {
    const auto is = [&](Field field) { return registers.get(field, lane) != 0; };
    const bool line_works = has_signal(lane) && !is(kind.tx_disabled) && !is(rx_forced);
    return is(kind.lane_released) && !is(kind.tx_powered_down) && !is(kind.rx_powered_down) &&
           (line_works || is_looped(lane));
}

bool Core::partner_can(uint32_t mbps) const {
    const uint32_t* const most = faults.find(fault::partner);
    return !most || mbps <= *most;
}

std::optional<Core::Speed> Core::forced_speed(uint8_t first) {
    const uint16_t id = registers.get(running_id, first);
    const bool overridden = kind.has_speed_overrides && id == slow_on_fast_pll.id && registers.get(override2_id) == id;

    const auto is_met = [&](const Need* need) {
        if (!need || need->lanes > lanes_from(first) || registers.get(pll_fractional)) return false;
        if (registers.get(kind.pll_code) != (need->pll_code == by_kind ? kind.pll_of_53g : need->pll_code))
            return false;

        for (uint8_t lane = first; lane < first + need->lanes; ++lane) {
            if (!registers.get(osr_forced, lane) || registers.get(osr_mode, lane) != need->osr_mode) return false;
        }
        return partner_can(need->mbps) || is_looped(first);
    };
    const Need* const need = overridden && is_met(&slow_on_fast_pll) ? &slow_on_fast_pll : need_of(id);
    if (!is_met(need)) return {};
    return Speed{static_cast<uint8_t>(id), need->lanes, need->mbps};
}

// The microcode picks PLL and oversampling for the result by itself.
std::optional<Core::Speed> Core::negotiated_speed(uint8_t first) {
    const std::optional<uint32_t> advertised = lanes[first].advertised;
    if (!advertised || registers.get(speed_runs, first) || !has_signal(first)) return {};

    for (const Ability& ability : abilities) {
        if (*advertised & ability.offered && ability.lanes <= lanes_from(first) && partner_can(ability.mbps))
            return Speed{ability.id, ability.lanes, ability.mbps};
    }
    return {};
}

uint32_t Core::link_speed(uint8_t first) {
    if (!micro.runs_whole_image() || !registers.get(core_released)) return 0;
    if (registers.get(pcs_sends, first) != 3 || !registers.get(pcs_receives, first)) return 0;

    const std::optional<Speed> speed = registers.get(speed_runs, first) ? forced_speed(first) : negotiated_speed(first);
    if (!speed) return 0;

    for (uint8_t lane = first; lane < first + speed->lanes; ++lane) {
        if (!carries_data(lane)) return 0;
    }
    return speed->mbps;
}

}
