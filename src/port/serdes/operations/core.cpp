#include "port/serdes/operations/operations.h"
#include "port/serdes/operations/pcs.h"
#include "port/serdes/phyhub.h"
#include <algorithm>
#include <bit>

namespace serdes {
namespace {

constexpr uint32_t our_phy_ids = 0x600D8770;
constexpr step model_21_defaults[] = {{pcs(0xC056, 4), 1}, {pcs(0xC053, 5), 1}, {pcs(0xC13E), 1}};

bool is_of_family(const phy& core, uint32_t phy_ids) {
    const lanes& on = core.on;
    if (phy_ids == 0) {
        phy_ids = on.get(reg::phy_id2) << 16;
        phy_ids |= on.get(reg::phy_id3);
    }
    return phy_ids == our_phy_ids && std::ranges::count(core.core.models, on.get(reg::model)) > 0 &&
           on.get(reg::technology) == core.core.technology;
}

// Returns a copy of CONFIG that has only the fields that the driver may change.
uc_core_config carried(const family& core, const uc_core_config& config) {
    uc_core_config part = {.core_cfg_from_pcs = config.core_cfg_from_pcs, .vco_code = config.vco_code};
    if (core.core_option) part.*core.core_option = config.*core.core_option;
    return part;
}

void load_externally(const phy& core, const phyhub_core_init_config_t& config) {
    if (!config.loader) return core.on.fail(PHYHUB_E_PARAM);

    const micro_generation& micro = core.pmd.micro.generation;
    const std::optional<bits> gate = core.core.layout.loader_gate;
    micro.ram_clear(core.on);
    if (gate) core.on.set(*gate, 1);
    micro.loader_begin(core.on, false);
    loader_call(core, config);
    micro.loader_end(core.on);
    if (gate) core.on.set(*gate, 0);
}

void pcs_bypass(const phy& port) {
    const bits bypassed = pcs_bypassed(port.on);
    const uint16_t mask = 0x8000 | bypassed.mask();
    port.on.set(port.pmd.pcs_bypass, 1);
    port.on.modify(bypassed, mask, mask);
}

}

bool core_identify(const phy& core, uint32_t phy_ids) {
    int status = 0;
    const bool found = is_of_family(core.reporting_to(status), phy_ids);
    if (status != 0) core.on.fail(PHYHUB_E_IDENTIFY);
    return found;
}

phyhub_core_info_t core_info_get(const phy& core) {
    const uint32_t id = core.on.get(reg::serdes_id);
    return {core.core.version(id), id, core.on.get(reg::phy_id2), core.on.get(reg::phy_id3),
            phyhub_core_version_name(core.core.name, id)};
}

void core_reset_get(const phy& core, uint32_t mode) {
    if (mode != 0) core.on.fail(PHYHUB_E_VALUE);
}

bool runs_pass1(const phyhub_core_init_config_t& config) {
    return config.flags & PHYHUB_INIT_PASS1_ONLY || !(config.flags & PHYHUB_INIT_PASS2_ONLY);
}

bool runs_pass2(const phyhub_core_init_config_t& config) { return !(config.flags & PHYHUB_INIT_PASS1_ONLY); }

bool lane_map_check(const phy& core, const phyhub_lane_map_t& map) {
    bool valid = map.count == 4;
    for (size_t i = 0; i < 4; ++i) valid = valid && map.rx[i] < 4 && map.tx[i] < 4;
    if (!valid) core.on.fail(PHYHUB_E_VALUE);
    return valid;
}

// Both the PCS and the PMD can connect their lanes in another order. The PCS uses the order MAP.rx for both directions.
// So the PMD's receivers get the inverse of MAP.rx, and its transmitters get an order that makes up for the difference
// between MAP.rx and MAP.tx. An example:
// - MAP.rx is {1, 2, 3, 0}, and MAP.tx is {0, 1, 2, 3}.
// - The PCS gets {1, 2, 3, 0}.
// - The PMD's receivers get {3, 0, 1, 2}, and its transmitters get {1, 2, 3, 0}.
void core_lane_map_set(const phy& core, const phyhub_lane_map_t& map) {
    if (!lane_map_check(core, map)) return;

    std::array<uint32_t, 4> tx = {};
    uint32_t from_rx = 0, from_tx = 0;
    for (uint32_t i = 0; i < 4; ++i) {
        tx[map.rx[i]] = map.tx[i];
        from_rx |= i << 4 * map.rx[i];
    }
    for (uint32_t i = 0; i < 4; ++i) from_tx |= i << 4 * tx[i];

    const lanes on = core.on.lane(0);
    if (!(core.handle.flags & PHYHUB_PHY_PCS_BYPASSED)) {
        if (is_model_21(on)) lane_swap_set(on, reg::tx_lane_swap, map.rx);
        lane_swap_set(on, rx_lane_swap_of(on), map.rx);
        rx_lane_map_set(core.pmd, on, from_rx);
    }
    tx_lane_map_set(core.pmd, on, from_tx);
}

phyhub_lane_map_t core_lane_map_get(const phy& core) {
    const lanes on = core.on.lane(0);
    phyhub_lane_map_t map = {.count = 4, .rx = lane_swap_get(on, rx_lane_swap_of(on))};
    const uint32_t from_tx = tx_lane_map_get(core.pmd, on);
    for (uint32_t i = 0; i < 4; ++i) {
        for (uint32_t lane = 0; lane < 4; ++lane) {
            if ((from_tx >> 4 * lane & 3) == map.rx[i]) map.tx[i] = lane;
        }
    }
    return map;
}

bool writes_disabled(const lanes& on) {
    uint32_t disabled = 0;
    if (on.ok()) on.fail(phyhub_bus_write_disabled(on.access(), disabled));
    return disabled != 0;
}

void loader_call(const phy& core, const phyhub_core_init_config_t& config) {
    if (!config.loader) return core.on.fail(PHYHUB_E_PARAM);

    phyhub_phy_access_t handle = core.handle;
    handle.access = core.on.access();
    if (core.on.ok()) core.on.fail(config.loader(handle, core.pmd.micro.image().bytes));
}

// Whether the core already runs microcode that can be kept. With PHYHUB_LOAD_NONE, something other than the driver has
// loaded the microcode. The driver doesn't know the right CRC then, so it doesn't check the CRC.
bool firmware_keep(const phy& core, const phyhub_core_init_config_t& config) {
    int status = 0;
    const lanes on(core.on.access(), status);
    uc_ready_wait(core.pmd, on, uc_start_ms);
    if (config.load_method != PHYHUB_LOAD_NONE) ucode_crc_verify(core.pmd, on, core.pmd.micro.image());
    if (status != 0) uc_reset_set(core.pmd, core.on, true);
    return status == 0;
}

void firmware_load(const phy& core, const phyhub_core_init_config_t& config) {
    switch (config.load_method) {
    case PHYHUB_LOAD_NONE: return;
    case PHYHUB_LOAD_INTERNAL: return ucode_load(core.pmd, core.on, core.pmd.micro.image().bytes);
    case PHYHUB_LOAD_EXTERNAL: return load_externally(core, config);
    default: return core.on.fail(PHYHUB_E_VALUE);
    }
}

// Uses lane 0, because the handle of a core doesn't select a lane.
void phy_firmware_core_config_set(const phy& port, const uc_core_config& config) {
    const lanes on = port.on.lane(0);
    const bool running = on.get(port.pmd.core_released);
    if (running) on.set(port.pmd.core_released, 0);
    uc_core_config_set(port.pmd, on, carried(port.core, config));
    if (running) on.set(port.pmd.core_released, 1);
}

uc_core_config phy_firmware_core_config_get(const phy& port) {
    return carried(port.core, uc_core_config_get(port.pmd, port.on.lane(0)));
}

void lane_config_write(const phy& port, const uc_lane_config& config) {
    uc_lane_config written = config;
    written.option10 = 0;
    for (const lanes& lane : port.on.each()) {
        if (writes_disabled(lane)) continue;

        const bool running = lane.get(port.pmd.lane_released);
        if (running) lane.set(port.pmd.lane_released, 0);
        uc_lane_config_set(port.pmd, lane, written);
        if (running) lane.set(port.pmd.lane_released, 1);
    }
}

void lane_config_apply(const phy& port, const uc_lane_config& config) {
    port.on.set(port.pmd.lane_released, 0);
    lane_config_write(port, config);
    port.on.set(port.pmd.lane_released, 1);
}

void phy_firmware_lane_config_set(const phy& port, const uc_lane_config& config) {
    lane_config_apply(port, config);
    pulse(port.on, reg::speed_runs);
}

uc_lane_config phy_firmware_lane_config_get(const phy& port) {
    return uc_lane_config_get(port.pmd, port.first_lane().on);
}

void lanes_init(const phy& port, const phyhub_polarity_t& polarity, std::span<const phyhub_phy_tx_t> tx) {
    const uint32_t first = port.place().first;
    for (const lanes& lane : port.on.each()) {
        const uint32_t i = static_cast<uint32_t>(std::countr_zero(lane.mask())) - first;
        if (i >= tx.size()) return port.on.fail(PHYHUB_E_PARAM);

        const phy one = port.with_mask(lane.mask());
        phy_polarity_set(one, {polarity.rx >> i & 1, polarity.tx >> i & 1});
        port.driver.phy_tx_set(one, tx[i]);
    }
}

void phy_init(const phy& port, const phyhub_phy_init_config_t& config) {
    const lanes& on = port.on;
    pulse(on, reg::pmd_lane_resets);
    on.set(port.pmd.lane_released, 1);
    lanes_init(port, config.polarity, config.tx);
    if (port.core.phy_init_clears_lanes) lane_config_write(port, {});

    if (port.handle.flags & PHYHUB_PHY_PCS_BYPASSED) pcs_bypass(port);
    port_mode_update(on);
    pulse(on, reg::rx_released);
    tx_lane_ctrl_set(on, tx_action::start);
    if (is_model_21(on)) on.set(model_21_defaults);
    on.set(port.core.after_phy_init);
}

uint32_t phy_link_status_get(const phy& port) {
    const bool up = port.on.get(port.core.layout.link_up);
    return !port.on.get(port.core.layout.link_fault) && up;
}

uint32_t phy_reg_read(const phy& port, uint32_t address) {
    uint32_t value = 0;
    port.on.fail(phyhub_reg_read(port.on.access(), address, value));
    return value;
}

void phy_reg_write(const phy& port, uint32_t address, uint32_t value) {
    port.on.fail(phyhub_reg_write(port.on.access(), address, value));
}

}
