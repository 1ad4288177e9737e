// Sets the speed id, the PLL and the lanes' configuration of a qsce core for a requested interface.
#include "port/serdes/qsce/qsce.h"
#include <algorithm>

namespace serdes {
namespace {

using namespace qsce_id;

constexpr uint32_t gang_mbps = 100000, wide_gang_mbps = 120000, slow_multiplier = 40;

// A rule can apply only to interfaces with certain properties, which the column `needs` lists. These are the
// properties. The first three are modes of the interface.
constexpr uint32_t encoded = PHYHUB_MODE_ALTERNATIVE, variant = PHYHUB_MODE_VARIANT, fibre = PHYHUB_MODE_OPTICAL;
constexpr uint32_t slow_pll = 1U << 30, two_lanes = 1U << 31;

constexpr uint64_t any = UINT64_MAX;
constexpr uint64_t KR = 1ULL << PHYHUB_IF_KR, KR4 = 1ULL << PHYHUB_IF_KR4, CR4 = 1ULL << PHYHUB_IF_CR4,
                   KR2_CR2 = 1ULL << PHYHUB_IF_KR2 | 1ULL << PHYHUB_IF_CR2,
                   XFI_SFI = 1ULL << PHYHUB_IF_XFI | 1ULL << PHYHUB_IF_SFI, XGMII = 1ULL << PHYHUB_IF_XGMII,
                   XAUI = 1ULL << PHYHUB_IF_XAUI, RXAUI = 1ULL << PHYHUB_IF_RXAUI, X2 = 1ULL << PHYHUB_IF_X2,
                   XLAUI = 1ULL << PHYHUB_IF_XLAUI;

constexpr bool trains = true;
constexpr std::nullopt_t usual = std::nullopt;

// A rule that chooses the speed id for a requested interface. The first rule that fits the request is used.
struct rule {
    uint32_t mbps;
    uint64_t types;
    uint32_t needs;
    uint8_t id;
    bool can_train = false;
    std::optional<bool> equaliser = {};
    std::optional<uint32_t> media = {};
};

// clang-format off
constexpr rule rules[] = {
  // Mb/s    types    needs      id         can_train, equaliser, media
    {    10, any,     slow_pll,  slow_10m},
    {    10, any,     0,         x1_10m},
    {   100, any,     slow_pll,  slow_100m},
    {   100, any,     0,         x1_100m},
    {  1000, any,     slow_pll,  slow_1g},
    {  1000, any,     0,         x1_1g},
    {  2500, any,     slow_pll,  slow_2g5},
    {  2500, any,     0,         x1_2g5},
    {  5000, RXAUI,   variant,   x2_10g},
    {  5000, RXAUI,   0,         rxaui_10g},
    {  5000, any,     slow_pll,  slow_5g},
    {  5000, any,     0,         x1_5g},
    { 10000, XAUI,    0,         kx4_10g},
    { 10000, RXAUI,   variant,   x2_10g},
    { 10000, RXAUI,   0,         rxaui_10g},
    { 10000, X2,      0,         x2_10g},
    { 10000, XGMII,   0,         kx4_10g,   trains},
    { 10000, XFI_SFI, 0,         kr_10g,    trains, false},
    { 10000, KR,      0,         kr_10g,    trains, true},
    { 10000, any,     fibre,     kr_10g,    trains, false},
    { 10000, any,     0,         kr_10g,    trains},
    { 10500, any,     0,         x4_10g5},
    { 11000, any,     encoded,   xfi_11g,   trains},
    { 11000, any,     0,         kr_10g,    trains},
    { 12000, RXAUI,   0,         none},
    { 12000, XFI_SFI, 0,         kr_10g,    trains, false},
    { 12000, any,     0,         kr_10g,    trains},
    { 13000, RXAUI,   0,         x2_13g},
    { 13000, any,     0,         x4_13g},
    { 15000, any,     0,         x4_15g},
    { 15750, any,     encoded,   x2_15g75},
    { 16000, any,     0,         x4_16g},
    { 20000, KR2_CR2, 0,         kr2_20g,   trains},
    { 20000, RXAUI,   0,         x2_20g,    trains},
    { 20000, any,     variant,   x4_20g},
    { 20000, any,     0,         cx4_20g},
    { 21000, RXAUI,   0,         x2_20g},
    { 21000, KR2_CR2, 0,         kr2_21g},
    { 21000, any,     0,         cx4_21g},
    { 25000, any,     two_lanes, kr2_20g,   trains},
    { 25000, any,     0,         kr4_25g45},
    { 25450, any,     0,         kr4_25g45},
    { 30000, any,     0,         x4_31g5},
    { 32000, any,     0,         x4_31g5},
    { 40000, XLAUI,   0,         kr4_40g,   trains, false, media_backplane},
    { 40000, any,     fibre,     kr4_40g,   trains, false, media_optical},
    { 40000, CR4,     0,         kr4_40g,   trains, usual, media_cable},
    { 40000, XGMII,   0,         x4_40g,    trains},
    { 40000, ~KR4,    encoded,   x4_40g,    trains},
    { 40000, any,     0,         kr4_40g,   trains, usual, media_backplane},
    { 42000, KR4,     encoded,   kr4_42g,   trains},
    { 42000, CR4,     encoded,   kr4_42g,   trains, usual, media_cable},
    { 42000, XGMII,   0,         x4_40g,    trains},
    { 42000, any,     encoded,   x4_40g,    trains},
    { 42000, any,     0,         kr4_42g,   trains},
    { 48000, any,     0,         kr4_40g,   trains, false, media_backplane},
    {100000, any,     0,         gang_100g, trains},
    {106000, any,     0,         gang_106g, trains},
    {107000, any,     0,         gang_106g, trains},
    {120000, any,     0,         gang_120g, trains},
    {127000, any,     0,         gang_127g, trains},
};
constexpr rule other_rates = {0, any, 0, x1_10m};

// For these data rates, `pll_mode` replaces the PLL setting of the speed id, which can be the id of a slower rate.
constexpr struct {
    uint32_t mbps, needs;
    uint8_t pll_mode[2]; // for the reference clocks of 156.25 and 125 MHz
} faster_plls[] = {
    { 11000, 0,         {qsce_pll_70, qsce_pll_87p5}},
    { 21000, two_lanes, {qsce_pll_70, qsce_pll_87p5}},
    { 42000, 0,         {qsce_pll_70, qsce_pll_87p5}},
    {106000, 0,         {qsce_pll_70, qsce_pll_87p5}},
    {127000, 0,         {qsce_pll_70, qsce_pll_87p5}},
    { 12000, 0,         {qsce_pll_80, qsce_pll_100}},
    { 25000, two_lanes, {qsce_pll_80, qsce_pll_100}},
    { 48000, 0,         {qsce_pll_80, qsce_pll_100}},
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

// Whether the request is for RXAUI at 5G, which uses the speed id of 10G with an oversampling ratio of 2.
bool is_half_rxaui(const phyhub_phy_inf_config_t& config) {
    return config.data_rate == 5000 && config.type == PHYHUB_IF_RXAUI;
}

clocking raw_clocking(const phy& port, const phyhub_phy_inf_config_t& config) {
    int refusal = 0;
    const pll_rate rate = speed_to_pll(port.pmd, {port.on.access(), refusal}, config.ref_clock, config.data_rate);
    const std::optional<uint32_t> pll_mode = qsce_pmd_pll_div_to_mode_code(rate.pll_code);
    if (refusal != 0 || !pll_mode) port.on.fail(PHYHUB_E_VALUE);
    return {pll_mode.value_or(qsce_no_pll), rate.osr_mode};
}

clocking pcs_clocking(const phyhub_phy_inf_config_t& config, uint32_t traits, const qsce_speed_entry_t& entry) {
    const uint32_t osr_mode = is_half_rxaui(config) ? qsce_osr_twice : entry.osr_mode;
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
    if (!config.pll_override) return own;

    const auto given = pll_override_lookup(*config.pll_override, port.place().first, id);
    if (!given) return own;
    return {given->pll_code, given->has_osr_mode() ? given->osr_mode : uint32_t{entry.osr_mode}};
}

uint32_t media_of(const phyhub_phy_inf_config_t& config) {
    switch (config.type) {
    case PHYHUB_IF_XFI:
    case PHYHUB_IF_SGMII: return media_backplane;
    case PHYHUB_IF_SFP_CABLE: return media_cable;
    case PHYHUB_IF_SR:
    case PHYHUB_IF_SFI:
    case PHYHUB_IF_1000X:
    case PHYHUB_IF_LR: return media_optical;
    default: return media_code(medium::as_asked, config.modes);
    }
}

// Whether the port runs without scrambling. The caller's flags take precedence over the default of the speed id.
bool is_unscrambled(uint32_t flags, const qsce_speed_entry_t& entry) {
    return !(flags & QSCE_SET_SCRAMBLED) && (flags & QSCE_SET_UNSCRAMBLED || entry.unscrambled);
}

uc_lane_config lane_word(const phy& port, uint32_t flags, const phyhub_phy_inf_config_t& config, const rule& chosen) {
    const qsce_speed_entry_t& entry = qsce_speed_entry_of(chosen.id);
    uc_lane_config lane = phy_firmware_lane_config_get(port);
    lane.an_from_pcs = lane.an_enabled = lane.option8 = 0;
    lane.forced_speed = 1;
    lane.media = chosen.media.value_or(media_of(config));
    lane.option7 = is_unscrambled(flags, entry);
    lane.equaliser = chosen.equaliser.value_or(entry.equalises || lane.equaliser);
    return lane;
}

void codec_set(const lanes& on, bool is_encoded) {
    constexpr uint16_t rx_codec_bits = 0x3200;
    const uint32_t codec = is_encoded ? 0xFFFF : 0;
    on.set(reg::tx_codec, codec);
    on.modify(reg::rx_codec, rx_codec_bits, codec);
}

void scramblers_set(const lanes& on, uint32_t flags, const qsce_speed_entry_t& entry) {
    const bool scrambled = flags & QSCE_SET_SCRAMBLED;
    for (const qsce_field scrambler : {qsce_tx_scrambler, qsce_rx_scrambler}) {
        if (scrambled || is_unscrambled(flags, entry)) {
            qsce_pcs_field_override_set(on, scrambler, scrambled);
        } else {
            qsce_pcs_field_override_clear(on, scrambler);
        }
    }
}

void pcs_prepare(const phy& port, uint32_t flags, const phyhub_phy_inf_config_t& config, const rule& chosen) {
    constexpr uint32_t half_rxaui_credit_period = 4;
    port_mode_update(port.on);
    if (chosen.needs & slow_pll && chosen.id != slow_5g) port.first_lane().on.set(qsce_reg::pll_is_66, 0);
    if (is_half_rxaui(config)) qsce_pcs_field_override_set(port.on, qsce_credit_period, half_rxaui_credit_period);
    codec_set(port.on, config.modes & encoded);
    scramblers_set(port.on, flags, qsce_speed_entry_of(chosen.id));
}

void pll_follow(const phy& port, uint32_t flags, uint32_t pll_mode, uint32_t ref_clock) {
    const lanes on = port.first_lane().on;
    const std::optional<uint32_t> divider = qsce_pll_mode_to_div(pll_mode, ref_clock);
    if (!divider) return on.fail(PHYHUB_E_VALUE);
    if (qsce_pcs_pll_mode_get(on) == pll_mode) return;
    if (flags & PHYHUB_KEEP_PLL) return on.fail(PHYHUB_E_VALUE);

    port.all_lanes().on.set(reg::speed_runs, 0); // a change of the PLL stops the other ports too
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
    pcs_prepare(port, flags, config, chosen);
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

    const bool swapped = flags & QSCE_SET_GANG_SWAPPED;
    on.set(qsce_reg::gang_width, config.data_rate >= wide_gang_mbps ? 2 : config.data_rate >= gang_mbps ? 1 : 0);
    if (config.modes & QSCE_MODE_CORE_B) return on.set(qsce_reg::gang_role, swapped ? 1 : 2);
    if (config.modes & QSCE_MODE_CORE_C) return on.set(qsce_reg::gang_role, swapped ? 2 : 1);
    if (config.modes & QSCE_MODE_CORE_A) on.set(qsce_reg::gang_role, 0);
}

void gang_speed_start(const phy& port, const phyhub_phy_inf_config_t& config) {
    const rule& chosen = find_rule(config, 0);
    speed_start(port, &chosen == &other_rates ? uint8_t{none} : chosen.id);
}

void gang_media_set(const phy& core, const phyhub_phy_inf_config_t& config) {
    core.on.set({{reg::speed_runs, 0}, {core.pmd.lane_released, 0}});
    uc_lane_config lane = phy_firmware_lane_config_get(core);
    lane.media = config.modes & fibre ? media_optical : config.type == PHYHUB_IF_CR10 ? media_cable : media_backplane;
    lane_config_write(core, lane);
    core.on.set(core.pmd.lane_released, 1);
}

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
