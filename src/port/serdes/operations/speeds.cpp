#include "port/serdes/operations/speeds.h"
#include "port/serdes/family.h"
#include <algorithm>

namespace serdes {
namespace {

using enum equalisers;
using enum medium;

constexpr uint8_t any = rate_exception::any;

// clang-format off
constexpr speed_clocking common_clockings[] = {
    {id_10g,    1, {132, 165}}, {id_11g,    1, {140, 175}},
    {id_20g,    0, {132, 165}}, {id_21g,    0, {140, 175}},
    {id_25g,    0, {165, 165}}, {id_27g,    0, {175, 175}},
    {id_20g_x2, 1, {132, 165}}, {id_21g_x2, 1, {140, 175}},
    {id_40g_x2, 0, {132, 165}}, {id_42g_x2, 0, {140, 175}},
    {id_50g_x2, 0, {165, 165}}, {id_53g_x2, 0, {175, 175}},
    {id_40g_x4, 1, {132, 165}}, {id_42g_x4, 1, {140, 175}},
    {id_50g_x4, 1, {165, 165}},
    {id_100g,   0, {165, 165}}, {id_106g,   0, {175, 175}},
    {id_1g,     8, {132, 165}}, {id_1g_fast_pll, 12, {165, 165}},
    {id_10g_cable,      1, {132, 165}}, {id_11g_cable,       1, {140, 175}},
    {id_20g_slow_lanes, 8, {140, 175}}, {id_25g_slow_lanes, 12, {140, 175}},
};

constexpr uint8_t gigabit = 0; // a rule with this number of lanes is for 1G

constexpr speed_rule common_rules[] = {
  // lanes    Mb/s    needs            unless  id              equalisers  media      PLL
    {gigabit, 0,      fast_pll,        0,      id_1g_fast_pll},
    {gigabit, 0,      0,               0,      id_1g},

    {1,       10000,  0,               0,      id_10g},
    {1,       11000,  0,               0,      id_11g},
    {1,       12000,  0,               0,      id_10g,         usual, as_asked,   {160, 200}},
    {1,       20000,  0,               0,      id_20g},
    {1,       21200,  0,               0,      id_21g},
    {1,       25000,  0,               0,      id_25g},
    {1,       27000,  0,               0,      id_27g,         first, electrical},
    {1,       0,      raw | below_10g, 0,      no_speed_id,    none},
    {1,       0,      raw,             0,      no_speed_id},
    {1,       0,      0,               0,      id_10g,         none},

    {2,       40000,  type_xlaui2,     0,      id_40g_x2,      none},
    {2,       40000,  0,               0,      id_40g_x2,      both},
    {2,       50000,  0,               0,      id_50g_x2},
    {2,       53000,  0,               0,      id_53g_x2},
    {2,       0,      0,               0,      id_20g_x2},

    {4,       40000,  alternative,     0,      id_42g_x4,      both,  as_asked,   {132, 165}},
    {4,       40000,  0, optical | type_xlaui, id_40g_x4,      both},
    {4,       42000,  0,               0,      id_42g_x4,      both},
    {4,       48000,  0,               0,      id_40g_x4,      none,  as_asked,   {160, 200}},
    {4,       50000,  0,               0,      id_50g_x4},
    {4,       53000,  0,               0,      id_53g_x4},
    {4,       100000, alternative,     0,      id_106g,        first, electrical, {165, 165}},
    {4,       100000, type_caui,       0,      id_100g,        both,  backplane},
    {4,       100000, optical,         0,      id_100g,        none},
    {4,       100000, 0,               0,      id_100g},
    {4,       106000, 0,               0,      id_106g,        first, electrical},
    {4,       0,      0,               0,      id_40g_x4,      none},
};

// Each row stands for four consecutive speed ids: the first is for cables, the next two are for backplanes, and the
// last isn't used.
struct id_group {
    uint8_t lanes;
    uint32_t mbps;
};
constexpr id_group id_groups[] = {
    {1, 10000}, {1, 11000}, {1, 20000}, {1, 21000}, {1, 25000},  {1, 27000},
    {2, 20000}, {2, 21000}, {2, 40000}, {2, 42000}, {4, 40000},  {4, 42000},
    {2, 50000}, {2, 53000}, {4, 50000}, {4, 53000}, {4, 100000}, {4, 106000},
};

constexpr std::pair<uint8_t, interface_rate> single_ids[] = {
    {id_1g,             {PHYHUB_IF_SGMII, 1000}},  {id_1g_fast_pll,     {PHYHUB_IF_SGMII, 1000}},
    {id_20g_slow_lanes, {PHYHUB_IF_KR2,   20000}}, {id_25g_slow_lanes,  {PHYHUB_IF_KR2,   25000}},
    {id_25g_rs_cable,   {PHYHUB_IF_CR,    25000}}, {id_25g_short_cable, {PHYHUB_IF_CR,    25000}},
    {id_25g_rs,         {PHYHUB_IF_KR,    25000}}, {id_25g_short,       {PHYHUB_IF_KR,    25000}},
    {id_10g_x4,         {PHYHUB_IF_XAUI,  10000}},
};

constexpr rate_exception common_rates[] = {
  // ids                         clock, PLL code
    {id_10g,          id_10g,    0,   6, 12000}, {id_10g,          id_10g,    1, 13, 12000},
    {id_40g_x4_cable, id_40g_x4, 0,   5, 42000}, {id_40g_x4_cable, id_40g_x4, 1, 10, 42000},
    {id_40g_x4_cable, id_40g_x4, 0,   6, 48000}, {id_40g_x4_cable, id_40g_x4, 1, 13, 48000},
    {id_42g_x4,       id_42g_x4, 0,   4, 40000}, {id_42g_x4,       id_42g_x4, 1, 7,  40000},
    {id_106g_cable,   id_106g,   any, 7, 100000},
};
// clang-format on

bool is_one_of(uint32_t type, std::initializer_list<uint32_t> types) { return std::ranges::count(types, type) > 0; }

// Returns the number of lanes by which a rule is chosen. The interface type can mean fewer lanes than the port has.
uint8_t rule_lanes(uint32_t type, uint32_t lane_count) {
    if (is_one_of(type, {PHYHUB_IF_1000X, PHYHUB_IF_SGMII})) return gigabit;
    if (lane_count == 1 || is_one_of(type, {PHYHUB_IF_RAW, PHYHUB_IF_KR, PHYHUB_IF_CR, PHYHUB_IF_XFI, PHYHUB_IF_SFI}))
        return 1;
    if (lane_count == 2 ||
        is_one_of(type, {PHYHUB_IF_KR2, PHYHUB_IF_CR2, PHYHUB_IF_RXAUI, PHYHUB_IF_X2, PHYHUB_IF_XLAUI2}))
        return 2;
    return 4;
}

uint32_t traits_of(const phyhub_phy_inf_config_t& config) {
    const std::pair<trait, bool> tests[] = {
        {alternative, config.modes & PHYHUB_MODE_ALTERNATIVE},
        {optical, config.modes & PHYHUB_MODE_OPTICAL},
        {copper, config.modes & PHYHUB_MODE_COPPER},
        {raw, config.type == PHYHUB_IF_RAW},
        {below_10g, config.data_rate < 10000},
        {fast_pll, config.pll_multiplier == PHYHUB_PLL_OF_25G},
        {type_kr, config.type == PHYHUB_IF_KR},
        {type_xlaui, config.type == PHYHUB_IF_XLAUI},
        {type_xlaui2, config.type == PHYHUB_IF_XLAUI2},
        {type_caui, config.type == PHYHUB_IF_CAUI || config.type == PHYHUB_IF_CAUI4},
    };
    uint32_t traits = 0;
    for (const auto& [trait, holds] : tests) traits |= holds ? uint32_t{trait} : 0;
    return traits;
}

const speed_rule& find_rule(const family& core, const phyhub_phy_inf_config_t& config, uint32_t lane_count) {
    const uint8_t lanes = rule_lanes(config.type, lane_count);
    const uint32_t traits = traits_of(config);
    const auto fits = [&](const speed_rule& rule) {
        return rule.lanes == lanes && (rule.mbps == 0 || rule.mbps == config.data_rate) &&
               (traits & rule.needs) == rule.needs && !(traits & rule.unless);
    };
    const auto own = std::ranges::find_if(core.speed.rules, fits);
    return own != core.speed.rules.end() ? *own : *std::ranges::find_if(common_rules, fits);
}

interface_rate nominal_interface(uint32_t id) {
    constexpr uint32_t cables[] = {PHYHUB_IF_CR, PHYHUB_IF_CR2, PHYHUB_IF_CR4};
    constexpr uint32_t backplanes[] = {PHYHUB_IF_KR, PHYHUB_IF_KR2, PHYHUB_IF_KR4};

    if (id / 4 < std::size(id_groups) && id % 4 != 3) {
        const id_group& group = id_groups[id / 4];
        return {(id % 4 == 0 ? cables : backplanes)[group.lanes / 2], group.mbps};
    }
    for (const auto& [single, interface] : single_ids) {
        if (single == id) return interface;
    }
    return {PHYHUB_IF_KR, 10000};
}

}

uint32_t media_code(medium media, uint32_t modes) {
    if (media == as_asked && modes & PHYHUB_MODE_OPTICAL) return media_optical;
    return media != backplane && modes & PHYHUB_MODE_COPPER ? media_cable : media_backplane;
}

uint32_t media_mode(const uc_lane_config& lane) {
    if (lane.media == media_optical) return PHYHUB_MODE_OPTICAL;
    return lane.media == media_cable ? PHYHUB_MODE_COPPER : PHYHUB_MODE_BACKPLANE;
}

const speed_clocking* clocking_of(const family& core, uint32_t id) {
    for (const auto rows : {core.speed.clockings, std::span<const speed_clocking>(common_clockings)}) {
        const auto row = std::ranges::find(rows, id, &speed_clocking::id);
        if (row != rows.end()) return &*row;
    }
    return nullptr;
}

speed_choice choose_speed(const family& core, const phyhub_phy_inf_config_t& config, uint32_t lane_count,
                          const uc_lane_config& lane) {
    const speed_rule& rule = find_rule(core, config, lane_count);
    speed_choice choice = {rule.id, 0, 0, lane};
    choice.lane.an_from_pcs = choice.lane.an_enabled = choice.lane.option8 = 0;
    choice.lane.forced_speed = 1;
    choice.lane.equaliser =
        rule.equalise == usual ? config.data_rate != 1000 : rule.equalise == first || rule.equalise == both;
    choice.lane.second_equaliser = rule.equalise == second || rule.equalise == both;
    choice.lane.media = media_code(rule.media, config.modes);

    const speed_clocking* const clocking = clocking_of(core, rule.id);
    if (!clocking) return choice;

    const size_t clock = config.ref_clock == PHYHUB_REFCLK_125;
    const bool own_pll = rule.multiplier[clock] != 0 && rule.lanes == lane_count;
    choice.multiplier = own_pll ? rule.multiplier[clock] : clocking->multiplier[clock];
    choice.osr_mode = clocking->osr_mode;
    return choice;
}

interface_rate speed_id_to_interface(const family& core, uint32_t id, uint32_t ref_clock, uint32_t pll_code) {
    const interface_rate nominal = nominal_interface(id);
    for (const std::span<const rate_exception> rates :
         {core.speed.rates, std::span<const rate_exception>(common_rates)}) {
        for (const rate_exception& rate : rates) {
            if (id >= rate.first_id && id <= rate.last_id && (rate.ref_clock == any || rate.ref_clock == ref_clock) &&
                (rate.pll_code == any || rate.pll_code == pll_code))
                return {nominal.type, rate.mbps};
        }
    }
    return nominal;
}

uint32_t vco_mhz(uint32_t ref_clock, uint32_t multiplier) {
    return multiplier * (ref_clock == PHYHUB_REFCLK_125 ? 12500 : 15625) / 100;
}

std::optional<phyhub_pll_override_t::setting> pll_override_lookup(const phyhub_pll_override_t& table, uint32_t lane,
                                                                  uint16_t key) {
    if (lane < table.by_lane.size() && table.by_lane[lane]) return table.by_lane[lane];
    for (size_t i = 0; i < table.keys.size(); ++i) {
        if (table.keys[i] == key) return table.by_key[i];
    }
    return {};
}

}
