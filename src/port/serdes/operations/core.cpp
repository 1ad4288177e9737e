#include "port/serdes/operations/operations.h"
#include "port/serdes/operations/pcs.h"
#include "port/serdes/phyhub.h"
#include <algorithm>
#include <bit>

namespace serdes {
namespace {

constexpr uint32_t our_phy_ids = 0x600D8770;

bool is_of_family(const phy& core, uint32_t phy_ids) {
    const lanes& on = core.on;
    if (phy_ids == 0) {
        phy_ids = on.get(reg::phy_id2) << 16;
        phy_ids |= on.get(reg::phy_id3);
    }
    return phy_ids == our_phy_ids && std::ranges::count(core.core.models, on.get(reg::model)) > 0 &&
           on.get(reg::technology) == core.core.technology;
}

// The part of the core's word that is the driver's business.
uc_core_config carried(const family& core, const uc_core_config& config) {
    uc_core_config part = {.core_cfg_from_pcs = config.core_cfg_from_pcs, .vco_code = config.vco_code};
    part.*core.core_option = config.*core.core_option;
    return part;
}

bool writes_disabled(const lanes& on) {
    uint32_t disabled = 0;
    if (on.ok()) on.fail(phyhub_bus_write_disabled(on.access(), disabled));
    return disabled != 0;
}

void load_externally(const phy& core, const phyhub_core_init_config_t& config) {
    if (!config.loader) return core.on.fail(PHYHUB_E_PARAM);

    phyhub_phy_access_t handle = core.handle;
    handle.access = core.on.access();
    uc_ram_clear(core.on);
    ext_ucode_load_begin(core.on, false);
    if (core.on.ok()) core.on.fail(config.loader(handle, core.pmd.micro.image().bytes));
    ext_ucode_load_end(core.on);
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
    const bool found =
        is_of_family({core.handle, core.driver, core.core, core.pmd, {core.on.access(), status}}, phy_ids);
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

void firmware_load(const phy& core, const phyhub_core_init_config_t& config) {
    switch (config.load_method) {
    case PHYHUB_LOAD_NONE: return;
    case PHYHUB_LOAD_INTERNAL: return ucode_load(core.pmd, core.on, core.pmd.micro.image().bytes);
    case PHYHUB_LOAD_EXTERNAL: return load_externally(core, config);
    default: return core.on.fail(PHYHUB_E_VALUE);
    }
}

// Through lane 0, since the handle of a core names no lane.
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

void phy_firmware_lane_config_set(const phy& port, const uc_lane_config& config) {
    port.on.set(port.pmd.lane_released, 0);
    lane_config_write(port, config);
    port.on.set(port.pmd.lane_released, 1);
    pulse(port.on, reg::speed_runs);
}

uc_lane_config phy_firmware_lane_config_get(const phy& port) {
    return uc_lane_config_get(port.pmd, port.first_lane().on);
}

void phy_init(const phy& port, const phyhub_phy_init_config_t& config) {
    const lanes& on = port.on;
    const uint32_t first = port.place().first;
    pulse(on, reg::pmd_lane_resets);
    on.set(port.pmd.lane_released, 1);
    for (const lanes& lane : on.each()) {
        const uint32_t i = static_cast<uint32_t>(std::countr_zero(lane.mask())) - first;
        if (i >= config.tx.size()) return on.fail(PHYHUB_E_PARAM);

        const phy one = port.with_mask(lane.mask());
        phy_polarity_set(one, {config.polarity.rx >> i & 1, config.polarity.tx >> i & 1});
        port.driver.phy_tx_set(one, config.tx[i]);
    }
    lane_config_write(port, {});

    if (port.handle.flags & PHYHUB_PHY_PCS_BYPASSED) pcs_bypass(port);
    port_mode_update(on);
    pulse(on, reg::rx_released);
    on.set({{reg::tx_released, 1}, {reg::tx_enabled, 1}});
    if (is_model_21(on)) on.set({{pcs(0xC056, 4), 1}, {pcs(0xC053, 5), 1}, {pcs(0xC13E), 1}});
    for (const auto& [field, value] : port.core.after_phy_init) on.set(field, value);
}

uint32_t phy_link_status_get(const phy& port) {
    const bool up = port.on.get(reg::link_up);
    return !port.on.get(reg::link_fault) && up;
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
