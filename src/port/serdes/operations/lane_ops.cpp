#include "port/serdes/operations/operations.h"
#include "port/serdes/operations/pcs.h"
#include <algorithm>

namespace serdes {
namespace {

// The PMD's numbers for the modes of the transmitter's output stage, indexed by the driver's number. The table also
// translates back, because it is its own inverse.
constexpr int16_t driver_modes[] = {0, 3, 2, 1};

bool on_every_lane(const lanes& on, bits flag) {
    return std::ranges::all_of(on.each(), [&](const lanes& lane) { return lane.get(flag) != 0; });
}

void rx_write(const phy& port, const lanes& lane, const phyhub_phy_rx_t& rx) {
    const auto write = [&](uint32_t selector, const phyhub_phy_rx_t::parameter& parameter) {
        rx_afe_set(port.pmd, lane, selector, static_cast<int8_t>(parameter.value));
    };
    if (!lane_stopped_get(port.pmd, lane)) uc_lane_stop_set(port.pmd, lane, true);
    write(rx_vga, rx.vga);
    for (uint32_t tap = 0; tap < rx.dfe_count; ++tap) write(rx_dfe1 + tap, rx.dfe[tap]);
    write(rx_peaking, rx.peaking);
    write(rx_peaking2, rx.peaking2);
}

void pcs_loopback_set(const phy& port, bool enable) {
    const pcs_layout& layout = port.core.layout;
    const lanes& on = port.on;
    const lanes first = port.first_lane().on;
    const auto looped = static_cast<uint16_t>((on.mask() & 0xF) << layout.loopback_lanes.low);

    if (layout.loopback_restarts_speed) first.set(reg::speed_runs, 0);
    first.modify(layout.loopback_lanes, looped, enable ? looped : 0);
    on.modify(reg::pmd_overrides, layout.loopback_overrides, enable ? layout.loopback_overrides : 0);
    on.set(reg::pmd_looped, enable);
    if (layout.loopback_restarts_speed) return first.set(reg::speed_runs, 1);
    pulse(on, reg::rx_released);
}

void pmd_loopback_set(const phy& port, bool enable) {
    port.on.set(port.pmd.tx_disable, enable);
    digital_loopback_set(port.pmd, port.on, enable);
    loopback_signal_set(port.pmd, port.on, enable);
    pulse(port.on, reg::rx_released);
}

}

// Whether the lane is squelched, which means cut off from the line. The digital loopback sets the same bit, so the
// result is false during such a loopback.
bool is_squelched(const phy& port, bits squelch) {
    return port.on.get(squelch) && !port.on.get(port.pmd.digital_loopback);
}

void phy_polarity_set(const phy& port, const phyhub_polarity_t& polarity) {
    polarity_set(port.pmd, port.on, polarity.tx, polarity.rx);
}

phyhub_polarity_t phy_polarity_get(const phy& port) {
    return {port.on.get(port.pmd.rx_invert), port.on.get(port.pmd.tx_invert)};
}

void tx_values_write(const phy& port, const phyhub_phy_tx_t& tx, uint32_t last_selector) {
    for (uint32_t selector = tx_pre; selector <= last_selector; ++selector) {
        const int16_t value = tx.*tx_values[selector];
        if (value != PHYHUB_TX_UNSET) tx_afe_set(port.pmd, port.on, selector, static_cast<int8_t>(value));
    }
}

phyhub_phy_tx_t tx_values_read(const phy& port) {
    phyhub_phy_tx_t tx;
    for (uint32_t selector = 0; selector < port.pmd.tx.size(); ++selector)
        tx.*tx_values[selector] = tx_afe_get(port.pmd, port.on, selector);
    return tx;
}

void phy_tx_set(const phy& port, const phyhub_phy_tx_t& tx) {
    tx_values_write(port, tx, tx_amplitude);
    if (tx.driver_mode == PHYHUB_TX_UNSET || !(port.handle.flags & PHYHUB_PHY_TX_DRIVER_MODE)) return;

    const auto mode = static_cast<uint8_t>(tx.driver_mode);
    if (mode >= std::size(driver_modes)) return port.on.fail(PHYHUB_E_PARAM);
    tx_afe_set(port.pmd, port.on, tx_driver_mode, static_cast<int8_t>(driver_modes[mode]));
}

phyhub_phy_tx_t phy_tx_get(const phy& port) {
    phyhub_phy_tx_t tx = tx_values_read(port);
    tx.driver_mode = driver_modes[tx.driver_mode & 3];
    return tx;
}

phyhub_phy_tx_t phy_media_type_tx_get(const phy& port, uint32_t) { return port.core.media_tx; }

void phy_tx_pi_freq_override_set(const phy& port, bool enable, int32_t value) {
    tx_pi_override_set(port.pmd, port.on, enable, value);
}

int32_t phy_tx_pi_freq_override_get(const phy& port) { return tx_pi_override_get(port.pmd, port.on); }

void phy_rx_set(const phy& port, const phyhub_phy_rx_t& rx) {
    if (rx.dfe_count < 1 || rx.dfe_count > port.core.dfe_taps) return port.on.fail(PHYHUB_E_VALUE);
    for (const lanes& lane : port.on.each()) rx_write(port, lane, rx);
}

phyhub_phy_rx_t rx_values_read(const phy& port, uint32_t dfe_taps) {
    const auto read = [&](uint32_t selector) {
        return phyhub_phy_rx_t::parameter{1, rx_afe_get(port.pmd, port.on, selector)};
    };
    phyhub_phy_rx_t rx = {.vga = read(rx_vga), .dfe_count = dfe_taps};
    for (uint32_t tap = 0; tap < rx.dfe_count; ++tap) rx.dfe[tap] = read(rx_dfe1 + tap);
    rx.peaking = read(rx_peaking);
    rx.peaking2 = read(rx_peaking2);
    return rx;
}

phyhub_phy_rx_t phy_rx_get(const phy& port, bool) { return rx_values_read(port, port.core.dfe_taps); }

void phy_rx_restart(const phy& port) { port.on.set(port.pmd.rx_restart, 1); }

void phy_rx_adaptation_resume(const phy& port) {
    for (const lanes& lane : port.on.each()) {
        if (lane_stopped_get(port.pmd, lane)) uc_lane_stop_set(port.pmd, lane, false);
    }
}

int32_t phy_rx_ppm_get(const phy& port) { return rx_ppm_get(port.pmd, port.first_lane().on); }
uint32_t phy_rx_pmd_locked_get(const phy& port) { return on_every_lane(port.on, reg::pmd_locked); }
uint32_t phy_rx_signal_detect_get(const phy& port) { return on_every_lane(port.on, port.pmd.signal); }

uint32_t phy_eye_margin_est_get(const phy& port, uint32_t side) {
    const auto margins = eye_margin_get(port.pmd, port.first_lane().on);
    return side < margins.size() ? margins[side] : 0;
}

void reset_apply(const lanes& on, bits released, uint32_t direction) {
    if (direction == PHYHUB_RESET_HOLD || direction == PHYHUB_RESET_PULSE) on.set(released, 0);
    if (direction == PHYHUB_RESET_PULSE) on.wait(10);
    if (direction == PHYHUB_RESET_RELEASE || direction == PHYHUB_RESET_PULSE) on.set(released, 1);
}

// Switches the receiver and the transmitter on or off. Both must get the same state, or one of them must be
// PHYHUB_POWER_UNCHANGED. Otherwise nothing changes.
void phy_power_set(const phy& port, const phyhub_phy_power_t& power) {
    const auto [rx, tx] = power;
    if (rx <= PHYHUB_POWER_ON && (tx == rx || tx == PHYHUB_POWER_UNCHANGED))
        rx_squelch_set(port.pmd, port.on, rx == PHYHUB_POWER_OFF);
    if (tx <= PHYHUB_POWER_ON && (rx == tx || rx == PHYHUB_POWER_UNCHANGED))
        port.on.set(port.pmd.tx_disable, tx == PHYHUB_POWER_OFF);
    const std::optional<bits> power_down = port.core.layout.pmd_power_down;
    if (power_down && rx == PHYHUB_POWER_ON && tx == PHYHUB_POWER_ON) port.on.set(*power_down, 0);
}

phyhub_phy_power_t phy_power_get(const phy& port) {
    const uint32_t on = !is_squelched(port, port.pmd.rx_forced);
    return {on, on};
}

void phy_tx_lane_control_set(const phy& port, uint32_t action) {
    const lanes& on = port.on;
    switch (action) {
    case PHYHUB_TX_TRAFFIC_OFF: return tx_lane_ctrl_set(on, tx_action::traffic_off);
    case PHYHUB_TX_TRAFFIC_ON: return tx_lane_ctrl_set(on, tx_action::traffic_on);
    case PHYHUB_TX_RESET: return tx_lane_ctrl_set(on, tx_action::reset);
    case PHYHUB_TX_SQUELCH_ON:
    case PHYHUB_TX_SQUELCH_OFF: return on.set(port.pmd.tx_disable, action == PHYHUB_TX_SQUELCH_ON);
    case PHYHUB_TX_IDLE_ON:
    case PHYHUB_TX_IDLE_OFF:
        if (!port.pmd.tx_idle) return;
        if (phy_firmware_lane_config_get(port).an_from_pcs) return on.fail(PHYHUB_E_UNAVAILABLE);
        return on.set(*port.pmd.tx_idle, action == PHYHUB_TX_IDLE_ON);
    }
}

uint32_t phy_tx_lane_control_get(const phy& port) {
    if (is_squelched(port, port.pmd.tx_disable)) return PHYHUB_TX_SQUELCH_ON;
    if (!port.on.get(reg::tx_released)) return PHYHUB_TX_RESET;
    return port.on.get(reg::tx_enabled) ? PHYHUB_TX_TRAFFIC_ON : PHYHUB_TX_TRAFFIC_OFF;
}

void phy_rx_lane_control_set(const phy& port, uint32_t action) {
    switch (action) {
    case PHYHUB_RX_RESET: return pulse(port.on, reg::rx_released);
    case PHYHUB_RX_SQUELCH_ON:
    case PHYHUB_RX_SQUELCH_OFF: return rx_squelch_set(port.pmd, port.on, action == PHYHUB_RX_SQUELCH_ON);
    case PHYHUB_RX_HOLD: return port.on.set(reg::rx_released, 0);
    }
}

uint32_t phy_rx_lane_control_get(const phy& port) {
    if (is_squelched(port, port.pmd.rx_forced)) return PHYHUB_RX_SQUELCH_ON;
    return port.on.get(reg::rx_released) ? PHYHUB_RX_SQUELCH_OFF : PHYHUB_RX_RESET;
}

void phy_loopback_set(const phy& port, uint32_t type, bool enable) {
    // A loopback isn't started while training is on, because a lane can't train with itself.
    if (type <= PHYHUB_LOOP_PMD && enable && port.on.get(port.pmd.training)) return;

    switch (type) {
    case PHYHUB_LOOP_PCS: return pcs_loopback_set(port, enable);
    case PHYHUB_LOOP_PMD: return pmd_loopback_set(port, enable);
    case PHYHUB_LOOP_REMOTE_PMD: return remote_loopback_set(port.pmd, port.on, enable);
    case PHYHUB_LOOP_REMOTE_PCS: return port.on.fail(PHYHUB_E_VALUE);
    }
}

uint32_t phy_loopback_get(const phy& port, uint32_t type) {
    switch (type) {
    case PHYHUB_LOOP_PCS: return port.on.get(port.core.layout.loopback_lanes) >> port.place().first & 1;
    case PHYHUB_LOOP_PMD: return port.on.get(port.pmd.digital_loopback);
    case PHYHUB_LOOP_REMOTE_PMD: return port.on.get(port.pmd.remote_loopback);
    case PHYHUB_LOOP_REMOTE_PCS: port.on.fail(PHYHUB_E_VALUE);
    }
    return 0;
}

}
