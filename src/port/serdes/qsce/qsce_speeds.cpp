// From a requested interface to the speed id, the PLL and the lanes' word of a qsce core.
#include "port/serdes/qsce/qsce.h"
#include <algorithm>

namespace serdes {
namespace {

constexpr uint32_t gang_mbps = 100000, slow_multiplier = 40;

// What a rule can ask of a request: modes of its interface, and these.
constexpr uint32_t encoded = PHYHUB_MODE_ALTERNATIVE, variant = PHYHUB_MODE_VARIANT, fibre = PHYHUB_MODE_OPTICAL;
constexpr uint32_t slow_pll = 1U << 30, two_lanes = 1U << 31;

constexpr uint64_t any = UINT64_MAX;
constexpr uint64_t KR = 1ULL << PHYHUB_IF_KR, KR4 = 1ULL << PHYHUB_IF_KR4, CR4 = 1ULL << PHYHUB_IF_CR4,
                   KR2_CR2 = 1ULL << PHYHUB_IF_KR2 | 1ULL << PHYHUB_IF_CR2,
                   XFI_SFI = 1ULL << PHYHUB_IF_XFI | 1ULL << PHYHUB_IF_SFI, XGMII = 1ULL << PHYHUB_IF_XGMII,
                   XAUI = 1ULL << PHYHUB_IF_XAUI, RXAUI = 1ULL << PHYHUB_IF_RXAUI, X2 = 1ULL << PHYHUB_IF_X2,
                   XLAUI = 1ULL << PHYHUB_IF_XLAUI;

enum : uint8_t { backplane_media, cable_media, optical_media };
constexpr bool trains = true;
constexpr std::nullopt_t usual = std::nullopt;

// The first that fits counts.
struct rule {
    uint32_t mbps;
    uint64_t types;
    uint32_t needs;
    uint8_t id;
    bool can_train = false;
    std::optional<bool> equaliser = {};
    std::optional<uint8_t> media = {};
};

// clang-format off
constexpr rule rules[] = {
    {    10, any,     slow_pll,   1}, {  10, any, 0, 53},
    {   100, any,     slow_pll,   2}, { 100, any, 0, 54},
    {  1000, any,     slow_pll,   3}, {1000, any, 0, 55},
    {  2500, any,     slow_pll,   6}, {2500, any, 0, 56},
    {  5000, RXAUI,   variant,   16},
    {  5000, RXAUI,   0,         15},
    {  5000, any,     slow_pll,   7}, {5000, any, 0, 49},
    { 10000, XAUI,    0,          9},
    { 10000, RXAUI,   variant,   16},
    { 10000, RXAUI,   0,         15},
    { 10000, X2,      0,         16},
    { 10000, XGMII,   0,          9, trains},
    { 10000, XFI_SFI, 0,         28, trains, false},
    { 10000, KR,      0,         28, trains, true},
    { 10000, any,     fibre,     28, trains, false},
    { 10000, any,     0,         28, trains},
    { 10500, any,     0,         50},
    { 11000, any,     encoded,   29, trains},
    { 11000, any,     0,         28, trains},
    { 12000, RXAUI,   0,          0},
    { 12000, XFI_SFI, 0,         28, trains, false},
    { 12000, any,     0,         28, trains},
    { 13000, RXAUI,   0,         20},
    { 13000, any,     0,         11},
    { 15000, any,     0,         12},
    { 15750, any,     encoded,   22},
    { 16000, any,     0,         13},
    { 20000, KR2_CR2, 0,         30, trains},
    { 20000, RXAUI,   0,         26, trains},
    { 20000, any,     variant,   17},
    { 20000, any,     0,         14},
    { 21000, RXAUI,   0,         26},
    { 21000, KR2_CR2, 0,         32},
    { 21000, any,     0,         19},
    { 25000, any,     two_lanes, 30, trains},
    { 25000, any,     0,         21},
    { 25450, any,     0,         21},
    { 30000, any,     0,         23},
    { 32000, any,     0,         23},
    { 40000, XLAUI,   0,         33, trains, false, backplane_media},
    { 40000, any,     fibre,     33, trains, false, optical_media},
    { 40000, CR4,     0,         33, trains, usual, cable_media},
    { 40000, XGMII,   0,         27, trains},
    { 40000, ~KR4,    encoded,   27, trains},
    { 40000, any,     0,         33, trains, usual, backplane_media},
    { 42000, KR4,     encoded,   35, trains},
    { 42000, CR4,     encoded,   35, trains, usual, cable_media},
    { 42000, XGMII,   0,         27, trains},
    { 42000, any,     encoded,   27, trains},
    { 42000, any,     0,         35, trains},
    { 48000, any,     0,         33, trains, false, backplane_media},
    {100000, any,     0,         36, trains},
    {106000, any,     0,         37, trains},
    {107000, any,     0,         37, trains},
    {120000, any,     0,         38, trains},
    {127000, any,     0,         39, trains},
};
constexpr rule other_rates = {0, any, 0, 53};

constexpr uint8_t no_pll = 18;

// The first row also has id 0, so that the zeros that fill the others' lists don't count.
constexpr qsce_speed_entry_t entries[] = {
    {{0, 1, 2, 3},                 5, { 2,  5},     false, true},
    {{5},                          8, {10, 16},     false, true},
    {{6},                          1, { 2,  5},     false, true},
    {{7, 16},                      0, { 2,  5},     true,  false},
    {{9},                          1, { 2,  5},     false, false},
    {{11},                         1, { 6, no_pll}, false, true},
    {{12},                         1, { 8, no_pll}, false, true},
    {{13},                         1, { 9, 13},     false, true},
    {{14, 15},                     0, { 2,  5},     false, true},
    {{17},                         0, { 2,  5},     true,  true},
    {{18, 19, 20, 21},             0, { 3, no_pll}, true,  false},
    {{22, 23, 24},                 0, { 6, no_pll}, true,  false},
    {{26, 27, 28, 30, 33, 36, 38}, 0, {10, 16},     true,  false},
    {{29, 32, 35, 37, 39},         0, {12, 17},     true,  false},
    {{49},                         1, {10, 16},     false, false},
    {{50},                         1, { 3,  3},     false, false},
    {{53, 54, 55},                 8, {10, 16},     false, false},
    {{56},                         3, {10, 16},     false, false},
};

// Rates that run the id of a slower one from a faster PLL.
constexpr struct {
    uint32_t mbps, needs;
    uint8_t pll_mode[2];
} faster_plls[] = {
    {11000, 0, {12, 17}}, {21000, two_lanes, {12, 17}}, {42000, 0, {12, 17}}, {106000, 0, {12, 17}}, {127000, 0, {12, 17}},
    {12000, 0, {13, 15}}, {25000, two_lanes, {13, 15}}, {48000, 0, {13, 15}},
};
// clang-format on

struct clocking {
    uint32_t pll_mode, osr_mode;
};

uint32_t traits_of(const phyhub_phy_inf_config_t& config, uint32_t lane_count) {
    return (config.modes & (encoded | variant | fibre)) | (config.pll_multiplier == slow_multiplier ? slow_pll : 0) |
           (lane_count == 2 ? two_lanes : 0);
}

const rule& find_rule(const phyhub_phy_inf_config_t& config, uint32_t traits) {
    const rule* const found = std::ranges::find_if(rules, [&](const rule& row) {
        return row.mbps == config.data_rate && row.types >> config.type & 1 && (traits & row.needs) == row.needs;
    });
    return found == std::end(rules) ? other_rates : *found;
}

// The id of 10G, oversampled.
bool is_half_rxaui(const phyhub_phy_inf_config_t& config) {
    return config.data_rate == 5000 && config.type == PHYHUB_IF_RXAUI;
}

clocking raw_clocking(const phy& port, const phyhub_phy_inf_config_t& config) {
    int refusal = 0;
    const pll_rate rate = speed_to_pll(port.pmd, {port.on.access(), refusal}, config.ref_clock, config.data_rate);
    const std::optional<uint32_t> pll_mode = qsce_pmd_pll_div_to_mode_code(rate.pll_code);
    if (refusal != 0 || !pll_mode) port.on.fail(PHYHUB_E_VALUE);
    return {pll_mode.value_or(no_pll), rate.osr_mode};
}

clocking pcs_clocking(const phyhub_phy_inf_config_t& config, uint32_t traits, const qsce_speed_entry_t& entry) {
    const uint32_t osr_mode = is_half_rxaui(config) ? 1 : entry.osr_mode;
    for (const auto& row : faster_plls) {
        if (row.mbps == config.data_rate && (traits & row.needs) == row.needs && config.ref_clock <= PHYHUB_REFCLK_125)
            return {row.pll_mode[config.ref_clock], osr_mode};
    }
    return {entry.pll_mode[config.ref_clock == PHYHUB_REFCLK_125], osr_mode};
}

clocking choose_clocking(const phy& port, const phyhub_phy_inf_config_t& config, uint32_t traits, uint8_t id) {
    const qsce_speed_entry_t& entry = qsce_speed_entry_of(id);
    const clocking own =
        config.type == PHYHUB_IF_RAW ? raw_clocking(port, config) : pcs_clocking(config, traits, entry);
    const auto given = config.pll_override ? pll_override_lookup(*config.pll_override, port.place().first, id) : usual;
    if (!given) return own;
    return {given->pll_code, given->osr_mode < 0x8000 ? given->osr_mode : uint32_t{entry.osr_mode}};
}

uint32_t media_of(const phyhub_phy_inf_config_t& config) {
    switch (config.type) {
    case PHYHUB_IF_XFI:
    case PHYHUB_IF_SGMII: return backplane_media;
    case PHYHUB_IF_SFP_CABLE: return cable_media;
    case PHYHUB_IF_SR:
    case PHYHUB_IF_SFI:
    case PHYHUB_IF_1000X:
    case PHYHUB_IF_LR: return optical_media;
    default: return media_code(medium::as_asked, config.modes);
    }
}

// The caller's word wins over the speed's.
bool is_unscrambled(uint32_t flags, const qsce_speed_entry_t& entry) {
    return !(flags & QSCE_SET_SCRAMBLED) && (flags & QSCE_SET_UNSCRAMBLED || entry.unscrambled);
}

uc_lane_config lane_word(const phy& port, uint32_t flags, const phyhub_phy_inf_config_t& config, const rule& chosen) {
    const qsce_speed_entry_t& entry = qsce_speed_entry_of(chosen.id);
    uc_lane_config lane = phy_firmware_lane_config_get(port);
    lane.an_from_pcs = lane.an_enabled = lane.option8 = 0;
    lane.forced_speed = 1;
    lane.media = chosen.media ? *chosen.media : media_of(config);
    lane.option7 = is_unscrambled(flags, entry);
    lane.equaliser = chosen.equaliser.value_or(entry.equalises || lane.equaliser);
    return lane;
}

void coding_set(const phy& port, uint32_t flags, const phyhub_phy_inf_config_t& config, const rule& chosen) {
    constexpr uint16_t rx_codec_bits = 0x3200;
    const lanes& on = port.on;
    if (chosen.needs & slow_pll && chosen.mbps <= 2500) port.first_lane().on.set(qsce_reg::pll_is_66, 0);
    if (is_half_rxaui(config)) qsce_pcs_field_override_set(on, qsce_credit_period, 4);

    const uint32_t codec = config.modes & encoded ? 0xFFFF : 0;
    on.set(reg::tx_codec, codec);
    on.modify(reg::rx_codec, rx_codec_bits, codec);

    const bool forced = flags & QSCE_SET_SCRAMBLED || is_unscrambled(flags, qsce_speed_entry_of(chosen.id));
    for (const qsce_field scrambler : {qsce_tx_scrambler, qsce_rx_scrambler}) {
        if (forced) {
            qsce_pcs_field_override_set(on, scrambler, (flags & QSCE_SET_SCRAMBLED) != 0);
        } else {
            qsce_pcs_field_override_clear(on, scrambler);
        }
    }
}

void pll_follow(const phy& port, uint32_t flags, uint32_t pll_mode, uint32_t ref_clock) {
    const lanes on = port.first_lane().on;
    const std::optional<uint32_t> divider = qsce_pll_mode_to_div(pll_mode, ref_clock);
    if (!divider) return on.fail(PHYHUB_E_VALUE);
    if (qsce_pcs_pll_mode_get(on) == pll_mode) return;
    if (flags & PHYHUB_KEEP_PLL) return on.fail(PHYHUB_E_VALUE);

    port.all_lanes().on.set(reg::speed_runs, 0); // the other ports lose their clock too
    on.set({{port.pmd.core_released, 0}, {qsce_uc_released, 1}});
    qsce_pmd_pll_div_set(on, *divider);
    pll_change_announce(port);
    uc_core_config_set(port.pmd, on, {.vco_mhz = qsce_pll_mode_to_vco(pll_mode, ref_clock)});
    on.set(port.pmd.core_released, 1);
}

void configure(const phy& port, uint32_t flags, const phyhub_phy_inf_config_t& config) {
    const lanes& on = port.on;
    const bool has_pcs = config.type != PHYHUB_IF_RAW;
    const uint32_t traits = traits_of(config, port.place().count);
    const rule& chosen = find_rule(config, traits);
    const clocking clocks = choose_clocking(port, config, traits, chosen.id);

    on.set({{reg::speed_runs, 0}, {port.pmd.lane_released, 0}});
    if (has_pcs) on.set(port.pmd.pcs_bypass, 0);
    training_write(port.pmd, on, false);
    const uc_lane_config lane = lane_word(port, flags, config, chosen);
    port_mode_update(on);
    coding_set(port, flags, config, chosen);
    osr_mode_set(port.pmd, on, clocks.osr_mode);
    pll_follow(port, flags, clocks.pll_mode, config.ref_clock);

    if (chosen.can_train && flags & QSCE_SET_TRAINING) training_write(port.pmd, on, true);
    if (has_pcs && flags & QSCE_SET_NO_RESTART) {
        on.set(reg::speed_id, chosen.id);
    } else if (has_pcs) {
        speed_start(port, chosen.id);
    }
    lane_config_write(port, lane);
    on.set(port.pmd.lane_released, 1);
}

void gang_leave(const lanes& on) { on.set({{qsce_reg::gang_width, 0}, {qsce_reg::gang_role, 0}}); }

void gang_set(const lanes& on, uint32_t flags, const phyhub_phy_inf_config_t& config) {
    if (!(config.modes & QSCE_MODE_GANGED)) return gang_leave(on);

    const uint32_t swapped = (flags & QSCE_SET_GANG_SWAPPED) != 0;
    on.set(qsce_reg::gang_width, config.data_rate >= 120000 ? 2 : config.data_rate >= gang_mbps);
    if (config.modes & QSCE_MODE_CORE_B) return on.set(qsce_reg::gang_role, 2 - swapped);
    if (config.modes & QSCE_MODE_CORE_C) return on.set(qsce_reg::gang_role, 1 + swapped);
    if (config.modes & QSCE_MODE_CORE_A) on.set(qsce_reg::gang_role, 0);
}

void gang_speed_start(const phy& port, const phyhub_phy_inf_config_t& config) {
    const rule& chosen = find_rule(config, 0);
    speed_start(port, chosen.mbps != 0 ? chosen.id : 0);
}

void gang_media_set(const phy& core, const phyhub_phy_inf_config_t& config) {
    core.on.set({{reg::speed_runs, 0}, {core.pmd.lane_released, 0}});
    uc_lane_config lane = phy_firmware_lane_config_get(core);
    lane.media = config.modes & fibre ? optical_media : config.type == PHYHUB_IF_CR10 ? cable_media : backplane_media;
    lane_config_write(core, lane);
    core.on.set(core.pmd.lane_released, 1);
}

}

const qsce_speed_entry_t& qsce_speed_entry_of(uint8_t id) {
    const auto* const found =
        std::ranges::find_if(entries, [id](const auto& entry) { return std::ranges::count(entry.ids, id) > 0; });
    return found == std::end(entries) ? entries[0] : *found;
}

void qsce_phy_interface_config_set(const phy& port, uint32_t flags, const phyhub_phy_inf_config_t& config) {
    if (flags & QSCE_SET_GANG) return gang_set(port.on, flags, config);
    if (flags & (QSCE_SET_SPEED_ONLY | QSCE_SET_MEDIA_ONLY) && config.data_rate < gang_mbps) return;
    if (flags & QSCE_SET_SPEED_ONLY) return gang_speed_start(port, config);
    if (flags & QSCE_SET_MEDIA_ONLY) return gang_media_set(port.all_lanes(), config);
    if (!(flags & QSCE_SET_UNGANGED)) return configure(port, flags, config);

    port.on.set(reg::speed_runs, 0);
    gang_leave(port.on);
}

}
