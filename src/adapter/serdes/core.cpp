#include "adapter/serdes/core.h"
#include "adapter/parts/cable.h"
#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <utility>

namespace adapter::serdes {

struct Core::Speed {
    uint8_t id, lanes;
    uint32_t mbps;
};

namespace {

// clang-format off
constexpr Field training      = {pmd, 0x0096, 0x0002};
constexpr Field port_mode     = {pcs, 0x9000, 0x0070}, single_port    = {pcs, 0x9000, 0x0008};
constexpr Field speed_runs    = {pcs, 0xC050, 0x0100}, running_id     = {pcs, 0xC070, 0xFF00};
constexpr Field pcs_sends     = {pcs, 0xC113, 0x0003}, pcs_receives   = {pcs, 0xC137, 0x0001};
constexpr Field base_r_fec    = {pcs, 0xC113, 0x0400}, core_rs_fec    = {pcs, 0x9202, 0x0001};
constexpr Field lane_fec      = {pcs, 0xC115, 0x0E00}, override2_id   = {pcs, 0x9290, 0xFF00};
constexpr Field trained       = {pmd, 0x0097, 0x0001}, pcs_signal     = {pcs, 0xC012, 0x0001};
constexpr Field speed_done    = {pcs, 0xC051, 0x0002};
// clang-format on
constexpr uint16_t phy_id2 = 2, phy_id3 = 3, serdes_id = 0x900E, fec_status = 0xC078; // of the PCS
constexpr uint16_t core_status = 0x8, capability = 0xA; // registers of the PMD, as offsets from `identity`

constexpr Need slow_on_fast_pll = {2, 1, 10'000, 165, 0};  // possible only if the second speed override is set
constexpr uint16_t an_types = 0x0700, an_restart = 0x0001; // bits of the autonegotiation's control register
constexpr uint8_t an_enabled = 2;                          // bit of a lane's first variable in the microcontroller

enum : uint16_t { single_lanes = 0, upper_pair = 1, lower_pair = 2, four_lanes = 4 }; // the port mode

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
    if (design.after_write) design.after_write(registers, lane, reg);
}

void Core::reset() {
    registers.clear();
    lanes = {};
    micro.reset();
}

uint32_t Core::port_speed(uint8_t port) {
    for (uint8_t first = 0; first < lane_count; ++first) {
        if (lanes[first].in_use && lanes_from(first) != 0 && port-- == 0) return link_speed(first);
    }
    return 0;
}

uint32_t Core::locked_rate(uint8_t lane) {
    const uint16_t mode = registers.get(design.osr_mode, lane);
    if (!is_running() || !carries_data(lane) || !registers.get(design.osr_forced, lane)) return 0;
    if (mode >= design.oversampling.size() || design.oversampling[mode] == 0) return 0;

    const auto mbps = static_cast<uint32_t>(vco_mhz() / design.oversampling[mode] + 0.01);
    const bool microcode_knows = std::abs(design.vco_mhz(kind, micro.core_word()) - vco_mhz()) <= design.vco_step_mhz;
    return microcode_knows && (partner_can(faults, mbps) || is_looped(lane)) ? mbps : 0;
}

uint16_t Core::read_pcs(uint8_t lane, uint16_t reg, uint16_t stored) {
    const auto partner_pages = [&] {
        uint32_t offered = 0;
        for (const Ability& ability : design.abilities)
            offered |= partner_can(faults, ability.mbps) ? ability.offered : 0;
        return offered;
    };
    const bool pages_came = lanes[lane].advertised && has_signal(lane);

    const auto is = [&](Field field) { return reg == field.reg; };
    if (is(design.link_fault)) return design.link_fault.put(stored, link_speed(lane) == 0);
    if (is(design.link_up)) return design.link_up.put(stored, link_speed(lane) != 0);
    if (is(design.an_done)) return design.an_done.put(stored, negotiated_speed(lane).has_value());
    if (pages_came && is(design.partner_pause)) return design.partner_pause.put(stored, 3);
    if (pages_came && reg == design.partner_pages[0]) return static_cast<uint16_t>(partner_pages());
    if (pages_came && reg == design.partner_pages[1]) return static_cast<uint16_t>(partner_pages() >> 16);

    switch (reg) {
    case phy_id2: return 0x600D;
    case phy_id3: return 0x8770;
    case serdes_id: return kind.serdes_id;
    case pcs_signal.reg: return pcs_signal.put(stored, has_signal(lane));
    case speed_done.reg: return speed_done.put(stored, registers.get(speed_runs, lane));
    case running_id.reg: {
        const std::optional<Speed> found = negotiated_speed(lane);
        return found ? running_id.put(stored, found->id) : stored;
    }
    case fec_status:
        return static_cast<uint16_t>(registers.get(base_r_fec, lane) << 1 | registers.get(core_rs_fec) << 3 |
                                     registers.get(lane_fec, lane) << 5);
    default: return stored;
    }
}

uint16_t Core::read_pmd(uint8_t lane, uint16_t reg, uint16_t stored) {
    constexpr uint16_t held = 7;
    const Field lowest_bit = {pmd, reg, 0x0001};

    if (reg == kind.lane_status.reg)
        return kind.lane_status_follows && registers.get(kind.lane_released, lane) ? 0 : held;
    if (reg == trained.reg) return trained.put(stored, registers.get(training, lane) && has_signal(lane));
    if (reg == design.identity) return design.model;
    if (reg == design.identity + core_status) return held;
    if (reg == design.identity + capability) return lane_count << 12;
    if (reg == design.signal) return lowest_bit.put(stored, has_signal(lane));
    if (reg == design.locked) return lowest_bit.put(stored, locked_rate(lane) != 0 || link_speed(lane) != 0);
    return stored;
}

// Carries out the effects of a write to a PCS register. A new speed id takes effect only when the driver starts the
// speed control. Newly advertised abilities take effect only when the driver starts a negotiation.
void Core::pcs_written(uint8_t lane, uint16_t reg, uint16_t before) {
    if (reg == speed_runs.reg && !(before & speed_runs.mask) && registers.get(speed_runs, lane)) {
        uint16_t& status = registers.at(pcs, lane, running_id.reg);
        status = running_id.put(status, registers.at(pcs, lane, reg));
    }
    if (reg != design.an_control) return;

    std::optional<uint32_t>& advertised = lanes[lane].advertised;
    if (!negotiates(lane)) {
        advertised.reset();
    } else if (registers.at(pcs, lane, reg) & an_restart) {
        advertised = 0;
        for (const Ability& ability : design.abilities)
            *advertised |= registers.get(ability.advertised, lane) ? ability.offered : 0;
    }
}

// Returns the number of lanes of the port that begins at lane FIRST, or 0 if that lane is in the middle of a port. A
// port of four lanes may negotiate while the mode is that of four single lanes. Its first lane then negotiates for all
// four.
uint8_t Core::lanes_from(uint8_t first) {
    const auto follows = [&](uint8_t lane) { return micro.lane_variable(lane, 0) & an_enabled && !negotiates(lane); };
    const uint16_t mode = registers.get(port_mode);
    if (mode == four_lanes ||
        (mode == single_lanes && registers.get(single_port) && follows(1) && follows(2) && follows(3)))
        return first == 0 ? 4 : 0;

    const bool paired = mode & (first < 2 ? lower_pair : upper_pair);
    return !paired ? 1 : first % 2 == 0 ? 2 : 0;
}

bool Core::negotiates(uint8_t lane) { return registers.at(pcs, lane, design.an_control) & an_types; }

bool Core::is_looped(uint8_t lane) {
    return registers.get(design.pmd_loopback, lane) || registers.get(design.pcs_loopbacks) >> lane & 1;
}

bool Core::has_signal(uint8_t lane) { return has_cable(faults) || is_looped(lane); }

bool Core::carries_data(uint8_t lane) {
    const auto is = [&](Field field) { return registers.get(field, lane) != 0; };
    const bool line_works = has_signal(lane) && !is(kind.tx_disabled) && !is(design.rx_forced);
    return is(kind.lane_released) && !is(kind.tx_powered_down) && !is(kind.rx_powered_down) &&
           (line_works || is_looped(lane));
}

double Core::vco_mhz() { return design.multiplier(registers, kind) * reference_mhz; }

bool Core::is_running() { return micro.runs_whole_image() && registers.get(design.core_released); }

// Whether the core assumes the right frequency of its reference clock. A driver writes this frequency into the
// heartbeat register, in quarters of a MHz. Until then, the core assumes the usual one.
bool Core::knows_its_clock() {
    const uint16_t quarters = registers.get(design.heartbeat);
    return reference_mhz == (quarters != 0 ? quarters / 4.0 : usual_reference_mhz);
}

std::optional<Core::Speed> Core::forced_speed(uint8_t first) {
    const uint16_t id = registers.get(running_id, first);
    const bool overridden = kind.has_speed_overrides && registers.get(override2_id) == id;

    const auto is_met = [&](const Need& need) {
        if (id < need.id || id >= need.id + need.ids) return false;
        if (need.lanes > lanes_from(first) || vco_mhz() != need.vco * usual_reference_mhz) return false;

        for (uint8_t lane = first; lane < first + need.lanes; ++lane) {
            if (!registers.get(design.osr_forced, lane) || registers.get(design.osr_mode, lane) != need.osr_mode)
                return false;
        }
        return partner_can(faults, need.mbps) || is_looped(first);
    };
    const auto speed = [id](const Need& need) { return Speed{static_cast<uint8_t>(id), need.lanes, need.mbps}; };

    if (overridden && is_met(slow_on_fast_pll)) return speed(slow_on_fast_pll);
    for (const std::span<const Need> needs : {design.needs, kind.own_needs}) {
        if (const auto met = std::ranges::find_if(needs, is_met); met != needs.end()) return speed(*met);
    }
    return {};
}

// Returns the best speed that both link partners offer. The settings of PLL and oversampling aren't checked, because
// the microcode sets them itself after a negotiation.
std::optional<Core::Speed> Core::negotiated_speed(uint8_t first) {
    const std::optional<uint32_t> advertised = lanes[first].advertised;
    if (!advertised || registers.get(speed_runs, first) || !has_signal(first)) return {};

    for (const Ability& ability : design.abilities) {
        if (*advertised & ability.offered && ability.lanes <= lanes_from(first) && partner_can(faults, ability.mbps))
            return Speed{ability.id, ability.lanes, ability.mbps};
    }
    return {};
}

uint32_t Core::link_speed(uint8_t first) { return follow_link(first, allowed_speed(first), is_looped(first)); }

uint32_t Core::allowed_speed(uint8_t first) {
    if (!is_running() || !knows_its_clock()) return 0;
    if (registers.get(pcs_sends, first) != 3 || !registers.get(pcs_receives, first)) return 0;

    const std::optional<Speed> speed = registers.get(speed_runs, first) ? forced_speed(first) : negotiated_speed(first);
    if (!speed) return 0;

    for (uint8_t lane = first; lane < first + speed->lanes; ++lane) {
        if (!carries_data(lane)) return 0;
    }
    return speed->mbps;
}

}
