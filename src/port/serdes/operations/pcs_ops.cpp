#include "port/serdes/operations/operations.h"
#include "port/serdes/operations/pcs.h"

namespace serdes {
namespace {

// clang-format off
constexpr bits rx_base_r_fec = pcs(0xC130, 1);
// Only cores of model 20 have these two fields.
constexpr bits core_tx_rs    = pcs(0x9202, 0),      core_rx_rs        = pcs(0x9223, 0);
constexpr bits base_r_runs   = pcs(0xC078, 1),      core_rs_runs      = pcs(0xC078, 3);
constexpr bits running_rs    = pcs(0xC078, 7, 5);
constexpr bits rx_clock      = pcs(0xC13D),         core_mode_select  = pcs(0x9003, 10, 9);
// clang-format on
constexpr uint16_t clock_modes1 = 0x9001, clock_modes2 = 0x9002;

// Values of the RS FEC fields, by the port's number of lanes.
constexpr uint32_t rs_on_one = 2, rs_on_two = 3, rs_on_four = 4;
constexpr int other_fec_runs = -1; // error code: the FEC to be switched off isn't the one in use

void rs_fields_set(const lanes& on, uint32_t value) {
    on.set(reg::tx_rs_fec, value);
    on.set(reg::rx_rs_fec, value);
}

void rs_fec_set(const phy& port, bool enable) {
    const lanes& on = port.on;
    const uint32_t count = port.place().count;
    if (!is_model_21(on)) {
        if (count <= 2) return on.fail(PHYHUB_E_UNAVAILABLE);
        return on.set({{core_tx_rs, enable}, {core_rx_rs, enable}});
    }
    if (!enable && on.get(reg::tx_rs_fec) == rs_fec_25g) return on.fail(other_fec_runs);

    if (count == 1 && on.get(reg::final_speed_id) == id_25g_rs) on.set(reg::speed_id, id_25g);
    rs_fields_set(on, !enable ? 0 : count == 4 ? rs_on_four : count == 2 ? rs_on_two : rs_on_one);
}

// Switches the RS FEC of 25G on or off. 25G with this FEC has a speed id of its own.
void rs_fec_25g_set(const phy& port, bool enable) {
    const lanes& on = port.on;
    if (!is_model_21(on)) return on.fail(PHYHUB_E_UNAVAILABLE);
    if (port.place().count != 1) return on.fail(port.core.fec.wide_25g_refusal);
    if (!enable && on.get(reg::tx_rs_fec) != rs_fec_25g) return on.fail(other_fec_runs);

    const speed_id from = enable ? id_25g : id_25g_rs, to = enable ? id_25g_rs : id_25g;
    if (on.get(reg::final_speed_id) == from) on.set(reg::speed_id, to);
    rs_fields_set(on, enable ? rs_fec_25g : 0);
}

void fec_switch(const phy& port, uint32_t word, bool enable) {
    if (word & PHYHUB_FEC_RS) return rs_fec_set(port, enable);
    if (word & PHYHUB_FEC_RS_25G) return rs_fec_25g_set(port, enable);
    port.on.set({{reg::tx_base_r_fec, enable}, {rx_base_r_fec, enable}});
}

// Returns the kind of RS FEC that is running, PHYHUB_FEC_RS or PHYHUB_FEC_RS_25G, or 0 if no RS FEC is running. This
// works only on model 21.
uint32_t running_rs_kind(const phy& port) {
    const lanes& on = port.on;
    const uint32_t running = on.get(running_rs);
    if (running == rs_on_one && on.get(reg::revision) == port.core.fec.ambiguous_revision) {
        const uint32_t id = on.get(reg::final_speed_id);
        if (id == id_25g_rs_cable || id == id_25g_rs) return PHYHUB_FEC_RS_25G;
    }
    if (running == rs_fec_25g) return PHYHUB_FEC_RS_25G;
    return running != 0 && running <= rs_on_four ? PHYHUB_FEC_RS : 0;
}

uint32_t physical_lane(const phy& port) {
    const uint32_t first = port.place().first;
    if (first < 4) return lane_swap_get(port.on.lane(0), rx_lane_swap_of(port.on))[first];

    port.on.fail(PHYHUB_E_PARAM);
    return 0;
}

bits clock_mode(uint16_t modes, uint32_t lane) {
    return pcs(modes, static_cast<uint8_t>(2 * lane + 1), static_cast<uint8_t>(2 * lane));
}

}

bits clock_mode_of(const phy& port, uint16_t modes) { return clock_mode(modes, physical_lane(port)); }

// Bits 0 and 1 of WORD hold a number: 1 switches FEC on, and 0 switches it off. With 2 or 3, the port is only
// restarted.
void phy_fec_enable_set(const phy& port, uint32_t word) {
    const uint32_t value = word & 3;
    if (value <= 1) fec_switch(port, word, value == 1);
    speed_restart_if_running(port);
}

uint32_t phy_fec_enable_get(const phy& port, uint32_t word) {
    const uint32_t kind = word & PHYHUB_FEC_RS ? PHYHUB_FEC_RS : word & PHYHUB_FEC_RS_25G;
    if (kind == 0) return port.on.get(base_r_runs);
    if (is_model_21(port.on)) return running_rs_kind(port) == kind;

    if (kind == PHYHUB_FEC_RS_25G) port.on.fail(PHYHUB_E_UNAVAILABLE);
    return port.on.get(core_rs_runs);
}

void phy_pcs_codec_set(const phy& port, uint32_t mode) {
    constexpr struct { uint16_t rx, tx; } codecs[] = {{0x2200, 6}, {0x3200, 7}, {0x3000, 3}};
    const auto& codec = codecs[mode < std::size(codecs) ? mode : 0];
    port.on.modify(reg::rx_codec, 0x3200, codec.rx);
    port.on.set(reg::tx_codec, codec.tx);
}

uint32_t phy_pcs_codec_get(const phy& port) {
    const uint32_t codec = port.on.get(reg::tx_codec);
    return !(codec & 1) ? 0 : codec & 4 ? 1 : 2;
}

void phy_pcs_mode_select_set(const phy& port, uint32_t mode) {
    if (mode > 1) return;
    if (is_model_21(port.on)) return port.on.set(reg::mode_select, mode);
    port.on.set(core_mode_select, mode ? 0 : 2);
}

uint32_t phy_pcs_mode_select_get(const phy& port) {
    return is_model_21(port.on) ? port.on.get(reg::mode_select) : port.on.get(core_mode_select) == 0;
}

void phy_rx_pcs_option_set(const phy& port, uint32_t word) {
    if (!(word & PHYHUB_RX_OPTION)) return port.on.fail(PHYHUB_E_UNAVAILABLE);
    port.on.set(port.core.layout.rx_option, word);
}

uint32_t phy_rx_pcs_option_get(const phy& port, uint32_t word) {
    if (!(word & PHYHUB_RX_OPTION)) port.on.fail(PHYHUB_E_UNAVAILABLE);
    return PHYHUB_RX_OPTION | port.on.get(port.core.layout.rx_option);
}

// Switches training on or off. Training tunes the equaliser, so it is refused if the lane doesn't use its equaliser.
void phy_lane_option_set(const phy& port, uint32_t training) {
    if (!phy_firmware_lane_config_get(port).equaliser) return port.on.fail(PHYHUB_E_VALUE);
    pcs_training_set(port, training != 0);
}

uint32_t phy_lane_option_get(const phy& port) { return port.on.get(port.pmd.training); }
uint32_t phy_lane_option_status_get(const phy& port) { return port.on.get(port.pmd.trained); }

void phy_clock_ctrl_set(const phy& port, const phyhub_clock_ctrl_t& clocks) {
    const uint32_t lane = physical_lane(port);
    const lanes on = port.on.lane(lane);
    on.set(clock_mode(clock_modes2, lane), clocks.mode2);
    on.set(clock_mode(clock_modes1, lane), clocks.mode1);
    on.set(rx_clock, clocks.rx_clock);
}

phyhub_clock_ctrl_t phy_clock_ctrl_get(const phy& port) {
    const uint32_t lane = physical_lane(port);
    const lanes on = port.on.lane(lane);
    return {on.get(clock_mode(clock_modes2, lane)), on.get(clock_mode(clock_modes1, lane)), on.get(rx_clock)};
}

}
