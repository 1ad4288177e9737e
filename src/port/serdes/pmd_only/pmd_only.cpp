#include "port/serdes/pmd_only/pmd_only.h"
#include "port/serdes/operations/pcs.h"

namespace serdes {
namespace {

const pmd_only& own(const phy& port) { return *port.driver.alone; }

// Reads the PHY ids from the registers 2 and 3. The addresses name no lane, because the PCS of these cores, which would
// select the lane, isn't used.
uint32_t phy_ids_of(const lanes& on) {
    uint32_t high = 0, low = 0;
    if (phyhub_bus_read(on.access(), 2, high) != 0 || phyhub_bus_read(on.access(), 3, low) != 0)
        on.fail(PHYHUB_E_IDENTIFY);
    return high << 16 | low;
}

void load_in_steps(const phy& core, const phyhub_core_init_config_t& config) {
    const micro_generation& micro = core.pmd.micro.generation;
    if (!(config.flags & PHYHUB_INIT_AFTER_LOAD)) {
        const bool stops = config.flags & PHYHUB_INIT_UNTIL_LOAD;
        if (!config.loader && (!stops || own(core).needs_loader_to_stop)) return core.on.fail(PHYHUB_E_PARAM);

        micro.ram_clear(core.on);
        micro.loader_begin(core.on, !stops);
        if (stops) return;
        loader_call(core, config);
    }
    micro.loader_end(core.on);
}

uint32_t running_lanes(const phy& port) {
    uint32_t mask = 0;
    for (const lanes& lane : port.on.each()) mask |= lane.get(port.pmd.lane_released) ? lane.mask() : 0;
    return mask;
}

void pll_follow(const phy& port, uint32_t flags, uint32_t type, const pll_rate& rate) {
    const phy first = port.first_lane();
    if (own(port).pll_get(first) == rate.pll_code) return;
    if (flags & PHYHUB_KEEP_PLL) {
        if (type != PHYHUB_IF_RAW || !own(port).raw_rate_does_with_pll) port.on.fail(PHYHUB_E_VALUE);
        return;
    }
    first.on.set(port.pmd.core_released, 0);
    own(port).pll_set(first, rate);
    first.on.set(port.pmd.core_released, 1);
}

}

bool pmd_model_fits(const phy& core) { return identity_get(core.pmd, core.on).model == core.pmd.model; }

bool pmd_only_identify(const phy& core, uint32_t phy_ids) {
    if (phy_ids != 0 || phy_ids_of(core.on) != 0) return false;

    int status = 0;
    const bool found = pmd_model_fits(core.reporting_to(status));
    if (status != 0) core.on.fail(PHYHUB_E_IDENTIFY);
    return found;
}

void pmd_only_wake(const phy& core, const phyhub_core_init_config_t& config, uint32_t core_status) {
    if (!(config.flags & PHYHUB_INIT_AFTER_LOAD)) core_reset_release(core.pmd, core.on, core_status);
}

bool pmd_only_load(const phy& core, const phyhub_core_init_config_t& config) {
    if (config.load_method == PHYHUB_LOAD_EXTERNAL) {
        load_in_steps(core, config);
    } else {
        firmware_load(core, config);
    }
    return !(config.flags & PHYHUB_INIT_UNTIL_LOAD);
}

// Connects the transmitters to the lanes in the order MAP.tx. The order of the receivers doesn't change: MAP.rx is
// ignored.
void pmd_only_lane_map_set(const phy& core, const phyhub_lane_map_t& map) {
    uint32_t nibbles = 0;
    for (uint32_t lane = 0; lane < 4; ++lane) nibbles |= (map.tx[lane] & 3) << 4 * lane;
    tx_lane_map_set(core.pmd, core.all_lanes().on, nibbles);
}

phyhub_lane_map_t pmd_only_lane_map_get(const phy& core) {
    const uint32_t nibbles = tx_lane_map_get(core.pmd, core.on);
    return {4, {0, 1, 2, 3}, {nibbles & 3, nibbles >> 4 & 3, nibbles >> 8 & 3, nibbles >> 12 & 3}};
}

void pmd_only_phy_init(const phy& port, const phyhub_phy_init_config_t& config) {
    const uint32_t shift = own(port).polarity_by_core_lane ? port.place().first : 0;
    pulse(port.on, port.pmd.lane_awake);
    pulse(port.on, port.pmd.lane_released);
    if (own(port).init_holds_lanes) port.on.set(port.pmd.lane_released, 0);
    lanes_init(port, {config.polarity.rx >> shift, config.polarity.tx >> shift}, config.tx);
    pmd_only_lane_option_set(port, config.lane_option); // also releases the lanes
}

void pmd_only_interface_set(const phy& port, uint32_t flags, const phyhub_phy_inf_config_t& config) {
    int refusal = 0;
    const pll_rate rate = speed_to_pll(port.pmd, {port.on.access(), refusal}, config.ref_clock, config.data_rate);
    if (refusal != 0) return port.on.fail(own(port).unknown_rate);

    const lanes running = own(port).releases_held_lanes ? port.on : port.on.with_mask(running_lanes(port));
    running.set(port.pmd.lane_released, 0);
    uc_lane_config lane = phy_firmware_lane_config_get(port);
    lane.an_from_pcs = lane.an_enabled = 0;
    lane.forced_speed = 1;
    own(port).lane_word_set(lane, config);

    pll_follow(port, flags, config.type, rate);
    lane_config_write(port, lane);
    osr_mode_set(port.pmd, port.on, rate.osr_mode);
    running.set(port.pmd.lane_released, 1);
}

phyhub_phy_inf_config_t pmd_only_interface(const phy& port, uint32_t ref_clock, uint32_t multiplier_tenths,
                                           uint32_t oversampling) {
    if (ref_clock > PHYHUB_REFCLK_125) port.on.fail(-1);
    return {PHYHUB_IF_RAW, vco_mhz(ref_clock, multiplier_tenths) / (10 * oversampling),
            oversampling == 2 ? PHYHUB_MODE_OVERSAMPLED : 0, ref_clock};
}

uint32_t first_vco_mhz(const phyhub_core_init_config_t& config) {
    return vco_mhz(config.interface.ref_clock, pll_code_to_divider(first_pll_code));
}

void pmd_only_start(const phy& core, const phyhub_core_init_config_t& config) {
    core.on.set(core.pmd.uc_active, 1);
    uc_reset_set(core.pmd, core.on, false);
    core.on.set(core.pmd.uc_hold, 1);
    core.on.wait(microcode_start_us);
    if (config.flags & PHYHUB_INIT_VERIFY) ucode_crc_verify(core.pmd, core.on, core.pmd.micro.image());
    core.on.set(core.pmd.uc_hold, 0);
}

phyhub_phy_inf_config_t pmd_only_interface_get(const phy& port, uint32_t ref_clock) {
    const uint32_t osr_mode = osr_mode_get(port.pmd, port.on), multiplier = pll_code_to_divider(pmd_only_pll_get(port));
    if (osr_mode > 2) port.on.fail(-1);
    return pmd_only_interface(port, ref_clock, 10 * (multiplier ? multiplier : PHYHUB_PLL_OF_25G), 1U << osr_mode);
}

void pmd_only_lane_word_set(uc_lane_config& lane, const phyhub_phy_inf_config_t& config) {
    lane.equaliser = 1; // only 1000 Mb/s needs no equaliser, and that isn't a line rate
    lane.second_equaliser = 0;
    lane.media = media_code(medium::as_asked, config.modes);
}

uint32_t pmd_only_pll_get(const phy& port) { return port.on.get(port.pmd.pll_code); }

// Sets those parameters of the receiver that are enabled in RX. While a parameter is set, the adaptation of the lanes
// is stopped. For a parameter that isn't enabled, the adaptation is resumed.
void pmd_only_rx_set(const phy& port, const phyhub_phy_rx_t& rx) {
    const auto write = [&](uint32_t selector, const phyhub_phy_rx_t::parameter& parameter) {
        uc_lane_stop_set(port.pmd, port.on, parameter.enable != 0);
        if (parameter.enable) rx_afe_set(port.pmd, port.on, selector, static_cast<int8_t>(parameter.value));
    };
    if (rx.dfe_count < 1 || rx.dfe_count > own(port).most_dfe_count) return port.on.fail(PHYHUB_E_VALUE);

    write(rx_vga, rx.vga);
    for (uint32_t tap = 0; tap < rx.dfe_count; ++tap) {
        if (tap >= own(port).dfe_taps && rx.dfe[tap].enable) return port.on.fail(PHYHUB_E_PARAM);
        write(rx_dfe1 + tap, rx.dfe[tap]);
    }
    write(rx_peaking, rx.peaking);
    write(rx_peaking2, rx.peaking2);
}

phyhub_phy_rx_t pmd_only_rx_get(const phy& port, bool) { return rx_values_read(port, own(port).dfe_taps); }

// Switches the receiver and the transmitter on or off. Both must get the same state, or one of them must be
// PHYHUB_POWER_UNCHANGED. Otherwise nothing changes.
void pmd_only_power_set(const phy& port, const phyhub_phy_power_t& power) {
    const auto [rx, tx] = power;
    const lanes& on = port.on;
    if (rx == tx && rx <= PHYHUB_POWER_ON)
        lane_power_set(port.pmd, on, rx == PHYHUB_POWER_ON ? lane_power::on : lane_power::off);
    if (rx == PHYHUB_POWER_UNCHANGED && tx <= PHYHUB_POWER_ON) on.set(port.pmd.tx_power_down, tx == PHYHUB_POWER_OFF);
    if (tx == PHYHUB_POWER_UNCHANGED && rx <= PHYHUB_POWER_ON) on.set(port.pmd.rx_power_down, rx == PHYHUB_POWER_OFF);
}

phyhub_phy_power_t pmd_only_power_get(const phy& port) {
    return {!port.on.get(port.pmd.rx_power_down), !port.on.get(port.pmd.tx_power_down)};
}

void pmd_only_tx_lane_control_set(const phy& port, uint32_t action) {
    if (action == PHYHUB_TX_SQUELCH_ON || action == PHYHUB_TX_SQUELCH_OFF)
        port.on.set(port.pmd.tx_disable, action == PHYHUB_TX_SQUELCH_ON);
    if (port.pmd.tx_idle && (action == PHYHUB_TX_IDLE_ON || action == PHYHUB_TX_IDLE_OFF))
        port.on.set(*port.pmd.tx_idle, action == PHYHUB_TX_IDLE_ON);
}

uint32_t pmd_only_tx_lane_control_get(const phy& port) {
    return port.on.get(port.pmd.tx_disable) ? PHYHUB_TX_SQUELCH_ON : PHYHUB_TX_SQUELCH_OFF;
}

void pmd_only_rx_lane_control_set(const phy& port, uint32_t action) {
    if (action == PHYHUB_RX_SQUELCH_ON || action == PHYHUB_RX_SQUELCH_OFF) phy_rx_lane_control_set(port, action);
}

void pmd_only_loopback_set(const phy& port, uint32_t type, bool enable) {
    if (type == PHYHUB_LOOP_REMOTE_PMD) return remote_loopback_set(port.pmd, port.on, enable);
    if (type != PHYHUB_LOOP_PMD) return;

    digital_loopback_set(port.pmd, port.on, enable);
    loopback_signal_set(port.pmd, port.on, enable);
}

uint32_t pmd_only_loopback_get(const phy& port, uint32_t type) {
    return type == PHYHUB_LOOP_PMD || type == PHYHUB_LOOP_REMOTE_PMD ? phy_loopback_get(port, type) : 0;
}

void pmd_only_lane_option_set(const phy& port, uint32_t training) {
    port.on.set(port.pmd.lane_released, 0);
    training_write(port.pmd, port.on, training != 0);
    port.on.set(port.pmd.lane_released, 1);
}

uint32_t pmd_only_locked_get(const phy& port) { return port.on.get(port.pmd.rx_locked); }
uint32_t pmd_only_signal_detect_get(const phy& port) { return port.on.get(port.pmd.signal); }

}
