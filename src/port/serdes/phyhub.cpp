#include "port/serdes/phyhub.h"
#include "port/serdes/family.h"

namespace {

using slots = phyhub_driver_t;

// The number of values that some fields of the callers' records can have. Larger values are refused.
constexpr uint32_t access_modes = 3, interface_types = 46, clock_codes = 28, mode_codes = 9, load_methods = 4,
                   sgmii_speeds = 4;

constexpr phyhub_driver_t no_driver;

// The driver of each core type (PHYHUB_CORE_...).
constexpr const phyhub_driver_t* drivers[] = {&qsce_pmd_driver, &qscf_pmd_driver,   &qsce_driver, &qscf_driver,
                                              &qscf16_driver,   &qscf16_pmd_driver, &no_driver};

// Whether the bus has a name and the two callbacks that it needs.
bool phyhub_bus_validate(const phyhub_bus_t& bus) { return bus.name && bus.read && bus.write; }

bool phyhub_access_validate(const phyhub_access_t& access) { return access.bus && phyhub_bus_validate(*access.bus); }

bool phyhub_phy_access_validate(const phyhub_phy_access_t& handle) {
    return handle.mode < access_modes && phyhub_access_validate(handle.access) && handle.type < std::size(drivers);
}

bool phyhub_phy_inf_config_validate(const phyhub_phy_inf_config_t& config) {
    return config.type < interface_types && config.ref_clock < clock_codes && config.second_clock < clock_codes &&
           config.mode_code < mode_codes;
}

bool phyhub_core_init_config_validate(const phyhub_core_init_config_t& config) {
    return config.load_method < load_methods && config.option1 < 2 && config.option2 < 3 &&
           phyhub_phy_inf_config_validate(config.interface);
}

bool phyhub_phy_init_config_validate(const phyhub_phy_init_config_t& config) {
    return config.option1 < 3 && config.option2 < 6 && phyhub_phy_inf_config_validate(config.interface);
}

int folded(int result) { return result > 0 ? PHYHUB_E_FAIL : result; }

serdes::phy open(const phyhub_phy_access_t& handle, int& status) {
    const phyhub_driver_t& driver = *drivers[handle.type];
    return {handle, driver, *driver.family, driver.family->pmd, {handle.access, status}};
}

}

serdes::placement serdes::phy::place() const {
    placement found = {0, 1};
    if (on.ok()) on.fail(phyhub_util_lane_config_get(on.access(), found.first, found.count));
    return found;
}

const phyhub_driver_t* phyhub_driver_of(const phyhub_phy_access_t& handle) {
    return phyhub_phy_access_validate(handle) ? drivers[handle.type] : nullptr;
}

int phyhub_run_locked(const phyhub_phy_access_t& handle, const std::function<void(const serdes::phy&)>& operation) {
    const phyhub_bus_t& bus = *handle.access.bus;
    const bool locks = bus.lock_take && bus.lock_give;
    int status = locks ? bus.lock_take(handle.access.user) : 0;
    if (status != 0) return folded(status);

    operation(open(handle, status));
    const int given = locks ? bus.lock_give(handle.access.user) : 0;
    return folded(given != 0 ? given : status);
}

int phyhub_core_probe(const phyhub_access_t& access, uint32_t& type, uint32_t& identified) {
    identified = 0;
    if (!phyhub_access_validate(access)) return PHYHUB_E_PARAM;

    for (phyhub_phy_access_t core = {.access = access, .type = 0}; core.type < std::size(drivers); ++core.type) {
        const auto identify = drivers[core.type]->core_identify;
        int status = 0;
        if (!identify || !identify(open(core, status), 0) || status != 0) continue;

        type = core.type;
        identified = 1;
        break;
    }
    return 0;
}

int phyhub_core_info_get(const phyhub_phy_access_t& core, phyhub_core_info_t& info) {
    info = {};
    return phyhub_get(core, &slots::core_info_get, info);
}

int phyhub_core_init(const phyhub_phy_access_t& core, const phyhub_core_init_config_t& config, uint32_t core_status,
                     int* own_code) {
    const phyhub_driver_t* const driver = phyhub_driver_of(core);
    if (!driver || !phyhub_core_init_config_validate(config)) return PHYHUB_E_PARAM;
    if (!driver->core_init) return PHYHUB_E_UNAVAILABLE;
    return phyhub_run_locked(core, [&](const serdes::phy& opened) {
        driver->core_init(opened, config, core_status);
        if (own_code) *own_code = opened.on.status();
    });
}

int phyhub_phy_init(const phyhub_phy_access_t& port, const phyhub_phy_init_config_t& config) {
    if (!phyhub_phy_init_config_validate(config)) return PHYHUB_E_PARAM;
    return phyhub_call(port, &slots::phy_init, config);
}

int phyhub_phy_interface_config_set(const phyhub_phy_access_t& port, uint32_t flags,
                                    const phyhub_phy_inf_config_t& config) {
    if (!phyhub_phy_inf_config_validate(config)) return PHYHUB_E_PARAM;
    return phyhub_call(port, &slots::phy_interface_config_set, flags, config);
}

int phyhub_phy_interface_config_get(const phyhub_phy_access_t& port, uint32_t ref_clock,
                                    phyhub_phy_inf_config_t& config) {
    if (ref_clock >= clock_codes) return PHYHUB_E_PARAM;
    config = {};
    return phyhub_get(port, &slots::phy_interface_config_get, config, ref_clock);
}

int phyhub_phy_autoneg_oui_set(const phyhub_phy_access_t& port, const phyhub_autoneg_oui_t& oui) {
    return phyhub_call(port, &slots::phy_autoneg_oui_set, oui);
}

int phyhub_phy_autoneg_ability_set(const phyhub_phy_access_t& port, const phyhub_autoneg_ability_t& ability) {
    if (ability.sgmii_speed >= sgmii_speeds) return PHYHUB_E_PARAM;
    return phyhub_call(port, &slots::phy_autoneg_ability_set, ability);
}

int phyhub_phy_autoneg_set(const phyhub_phy_access_t& port, const phyhub_autoneg_control_t& control) {
    if (control.mode > PHYHUB_AN_OUI || control.enable > 1) return PHYHUB_E_PARAM;
    return phyhub_call(port, &slots::phy_autoneg_set, control);
}

int phyhub_phy_lane_option_set(const phyhub_phy_access_t& port, uint32_t training) {
    return phyhub_call(port, &slots::phy_lane_option_set, training);
}

int phyhub_phy_fec_enable_set(const phyhub_phy_access_t& port, uint32_t fec_word) {
    return phyhub_call(port, &slots::phy_fec_enable_set, fec_word);
}

int phyhub_phy_power_set(const phyhub_phy_access_t& port, const phyhub_phy_power_t& power) {
    if (power.rx > PHYHUB_POWER_UNCHANGED || power.tx > PHYHUB_POWER_UNCHANGED) return PHYHUB_E_PARAM;
    return phyhub_call(port, &slots::phy_power_set, power);
}

int phyhub_phy_link_status_get(const phyhub_phy_access_t& port, uint32_t& link) {
    return phyhub_get(port, &slots::phy_link_status_get, link);
}

int phyhub_phy_reg_read(const phyhub_phy_access_t& port, uint32_t address, uint32_t& value) {
    return phyhub_get(port, &slots::phy_reg_read, value, address);
}

int phyhub_phy_reg_write(const phyhub_phy_access_t& port, uint32_t address, uint32_t value) {
    return phyhub_call(port, &slots::phy_reg_write, address, value);
}

int phyhub_osr_mode_to_os(int32_t mode, uint32_t& whole, uint32_t& thousandths) {
    constexpr uint32_t ratios[] = {1000, 2000, 3000, 3300, 4000, 5000, 7500, 8000, 8250, 10000, 16500, 20625};
    if (mode >= std::ssize(ratios)) return PHYHUB_E_PARAM;
    if (mode < 0) return -1;

    whole = ratios[mode] / 1000;
    thousandths = ratios[mode] % 1000;
    return 0;
}

std::string phyhub_core_version_name(const char* name, uint32_t serdes_id) {
    return std::string(name) + "ABCD"[serdes_id >> 14 & 3] + '7';
}
