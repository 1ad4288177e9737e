// The drivers for the SerDes cores. A driver is a table of operations, phyhub_driver_t. Each operation gets a `phy`,
// which remembers the first failure (lanes.h). So an operation returns the value that it has read, and not an error
// code. phyhub_call runs an operation and returns the error code.
#pragma once
#include "port/serdes/pmd/micro.h"
#include "port/serdes/records.h"
#include <functional>

struct phyhub_driver_t;

enum : uint32_t { PHYHUB_RESET_HOLD, PHYHUB_RESET_RELEASE, PHYHUB_RESET_PULSE };
struct phyhub_phy_reset_t {
    uint32_t rx = 0, tx = 0;
};

struct phyhub_phy_rx_t {
    struct parameter {
        uint32_t enable = 0;
        int32_t value = 0;
    };
    parameter vga = {};
    uint32_t dfe_count = 0;
    std::array<parameter, 14> dfe = {};
    parameter peaking = {}, peaking2 = {};
};

// clang-format off
enum : uint32_t {
    PHYHUB_TX_TRAFFIC_OFF, PHYHUB_TX_TRAFFIC_ON, PHYHUB_TX_RESET, PHYHUB_TX_SQUELCH_ON, PHYHUB_TX_SQUELCH_OFF,
    PHYHUB_TX_IDLE_ON, PHYHUB_TX_IDLE_OFF,
};
// clang-format on
enum : uint32_t { PHYHUB_RX_RESET, PHYHUB_RX_SQUELCH_ON, PHYHUB_RX_SQUELCH_OFF, PHYHUB_RX_HOLD };
enum : uint32_t { PHYHUB_LOOP_PCS = 0, PHYHUB_LOOP_PMD = 1, PHYHUB_LOOP_REMOTE_PMD = 3, PHYHUB_LOOP_REMOTE_PCS = 4 };
constexpr uint32_t PHYHUB_RX_OPTION = 0x10; // for phy_rx_pcs_option_set; bit 0 is the option's value

struct phyhub_clock_ctrl_t {
    uint32_t mode2 = 0, mode1 = 0, rx_clock = 0;
};

struct phyhub_autoneg_state_t {
    phyhub_autoneg_control_t control = {};
    uint32_t done = 0;
};

struct phyhub_autoneg_status_t {
    uint32_t enabled = 0, done = 0, data_rate = 0, type = 0;
};

// The state of an autonegotiation in which software exchanges the pages with the link partner, instead of the PCS. Page
// 0 is the base page.
struct phyhub_autoneg_pages_t {
    using page = std::array<uint16_t, 3>;
    std::array<page, 4> local = {}, received = {};
    uint32_t built = 0, local_count = 0, received_count = 0;
    uint32_t mode = 0; // if it is PHYHUB_AN_OUI, the base page offers no speeds
};

// A request to override one field of the PCS's speed configuration. If IS_MAIN isn't 0, the override takes effect
// immediately. Otherwise it is stored in one of four sets. Each set replaces the configuration of one speed id.
struct phyhub_pcs_userspeed_t {
    uint32_t is_main = 0, type = 0, value = 0, set = 0;
};
constexpr uint32_t PHYHUB_CLEAR_AN = 8; // the only status that phy_status_clear can clear

namespace serdes {

struct family;
struct pmd_only;

struct placement {
    uint32_t first, count;
};

// What an operation works on: a SerDes core or one of its ports. It contains the handle, the driver, and the records
// that describe the family of the core.
struct phy {
    const phyhub_phy_access_t& handle;
    const phyhub_driver_t& driver;
    const family& core;
    const pmd_family& pmd;
    lanes on;

    placement place() const;
    phy with_mask(uint32_t mask) const { return {handle, driver, core, pmd, on.with_mask(mask)}; }
    phy reporting_to(int& status) const { return {handle, driver, core, pmd, {on.access(), status}}; }
    phy lane(uint32_t number) const { return with_mask(1U << number); }
    phy first_lane() const { return lane(place().first); }
    phy all_lanes() const { return with_mask(0xF); }
};

template <class... Values> using setter = void (*)(const phy&, Values...);
template <class Value, class... Keys> using getter = Value (*)(const phy&, Keys...);

// Operations that succeed without doing anything.
template <class... Values> void ignored(const phy&, Values...) {}
template <class Value> Value nothing(const phy&) { return {}; }

}

// The operations of a driver. Each member is called a slot. If a slot is empty, the driver doesn't have this operation.
// clang-format off
struct phyhub_driver_t {
    template <class... T> using set = serdes::setter<T...>;
    template <class V, class... K> using get = serdes::getter<V, K...>;
    using u32 = uint32_t;

    const serdes::family* family = nullptr;
    const serdes::pmd_only* alone = nullptr; // only in drivers that don't use the PCS

    get<bool, u32>                             core_identify = {}; // argument: the PHY ids, or 0 to read them
    get<phyhub_core_info_t>                    core_info_get = {};
    set<const phyhub_lane_map_t&>              core_lane_map_set = {};
    get<phyhub_lane_map_t>                     core_lane_map_get = {};
    get<std::array<u32, 2>>                    core_firmware_info_get = {}; // the microcode's version and CRC
    set<u32>                                   core_reset_set = {}, core_reset_get = {};
    set<const phyhub_core_init_config_t&, u32> core_init = {};
    set<const serdes::uc_core_config&>         phy_firmware_core_config_set = {};
    get<serdes::uc_core_config>                phy_firmware_core_config_get = {};
    set<const serdes::uc_lane_config&>         phy_firmware_lane_config_set = {};
    get<serdes::uc_lane_config>                phy_firmware_lane_config_get = {};

    set<const phyhub_phy_init_config_t&>       phy_init = {};
    set<u32, const phyhub_phy_inf_config_t&>   phy_interface_config_set = {};
    get<phyhub_phy_inf_config_t, u32>          phy_interface_config_get = {}; // argument: the reference clock
    get<u32>                                   phy_pll_multiplier_get = {}, phy_link_status_get = {};
    set<bool, u32>                             phy_osr_mode_set = {};
    get<u32>                                   phy_osr_mode_get = {};
    get<u32, u32>                              phy_reg_read = {};
    set<u32, u32>                              phy_reg_write = {};

    set<const phyhub_polarity_t&>              phy_polarity_set = {};
    get<phyhub_polarity_t>                     phy_polarity_get = {};
    set<const phyhub_phy_tx_t&>                phy_tx_set = {};
    get<phyhub_phy_tx_t>                       phy_tx_get = {};
    get<phyhub_phy_tx_t, u32>                  phy_media_type_tx_get = {};
    set<uint8_t>                               phy_tx_option_set = {};
    set<bool, int32_t>                         phy_tx_pi_freq_override_set = {};
    get<int32_t>                               phy_tx_pi_freq_override_get = {}, phy_rx_ppm_get = {};
    set<const phyhub_phy_rx_t&>                phy_rx_set = {};
    get<phyhub_phy_rx_t, bool>                 phy_rx_get = {}; // argument: whether to resume adaptation
    set<>                                      phy_rx_restart = {}, phy_rx_adaptation_resume = {};
    get<u32>                                   phy_rx_pmd_locked_get = {}, phy_rx_signal_detect_get = {};
    get<u32, u32>                              phy_eye_margin_est_get = {}; // side: 0 left, 1 right, 2 upper, 3 lower
    set<const phyhub_phy_reset_t&>             phy_reset_set = {};
    get<phyhub_phy_reset_t>                    phy_reset_get = {};
    set<const phyhub_phy_power_t&>             phy_power_set = {};
    get<phyhub_phy_power_t>                    phy_power_get = {};
    set<u32>                                   phy_tx_lane_control_set = {}, phy_rx_lane_control_set = {};
    get<u32>                                   phy_tx_lane_control_get = {}, phy_rx_lane_control_get = {};
    set<u32, bool>                             phy_loopback_set = {};
    get<u32, u32>                              phy_loopback_get = {};

    set<u32>                                   phy_fec_enable_set = {}, phy_rx_pcs_option_set = {};
    get<u32, u32>                              phy_fec_enable_get = {}, phy_rx_pcs_option_get = {};
    set<u32>                                   phy_pcs_codec_set = {}, phy_pcs_mode_select_set = {};
    get<u32>                                   phy_pcs_codec_get = {}, phy_pcs_mode_select_get = {};
    set<u32>                                   phy_lane_option_set = {}, phy_rx_pcs_option2_set = {};
    get<u32>                                   phy_lane_option_get = {}, phy_rx_pcs_option2_get = {};
    get<u32>                                   phy_lane_option_status_get = {};
    set<const phyhub_clock_ctrl_t&>            phy_clock_ctrl_set = {};
    get<phyhub_clock_ctrl_t>                   phy_clock_ctrl_get = {};
    set<const phyhub_pcs_userspeed_t&>         phy_pcs_userspeed_set = {};
    set<u32>                                   phy_status_clear = {}, phy_pcs_lane_mode_set = {};
    get<u32>                                   phy_pcs_lane_mode_get = {};

    set<const phyhub_autoneg_oui_t&>           phy_autoneg_oui_set = {};
    get<phyhub_autoneg_oui_t>                  phy_autoneg_oui_get = {};
    set<const phyhub_autoneg_ability_t&>       phy_autoneg_ability_set = {};
    get<phyhub_autoneg_ability_t>              phy_autoneg_ability_get = {}, phy_autoneg_remote_ability_get = {};
    set<const phyhub_autoneg_control_t&>       phy_autoneg_set = {};
    get<phyhub_autoneg_state_t>                phy_autoneg_get = {};
    get<phyhub_autoneg_status_t>               phy_autoneg_status_get = {};
    set<bool>                                  phy_autoneg_sw_mode_set = {};
    set<const phyhub_autoneg_ability_t&, phyhub_autoneg_pages_t&> phy_autoneg_sw_base_page_build = {};
    set<phyhub_autoneg_pages_t&>               phy_autoneg_sw_start = {}, phy_autoneg_sw_page_exchange = {};
    get<std::array<uint8_t, 4>>                phy_autoneg_sw_status_get = {};
};
// clang-format on

extern const phyhub_driver_t qsce_driver, qscf_driver, qscf16_driver;
extern const phyhub_driver_t qsce_pmd_driver, qscf_pmd_driver, qscf16_pmd_driver;

// Returns the driver of a core, or null if the handle is invalid.
const phyhub_driver_t* phyhub_driver_of(const phyhub_phy_access_t& handle);
// Runs an operation while the bus is locked. Returns 0 or a PHYHUB_E code.
int phyhub_run_locked(const phyhub_phy_access_t& handle, const std::function<void(const serdes::phy&)>& operation);

// Runs one operation of the handle's driver. Returns 0 or a PHYHUB_E code. An example:
//   phyhub_call(port, &phyhub_driver_t::phy_loopback_set, PHYHUB_LOOP_PCS, true)
template <class Slot, class... Args>
int phyhub_call(const phyhub_phy_access_t& handle, Slot phyhub_driver_t::*slot, Args&&... args) {
    const phyhub_driver_t* const driver = phyhub_driver_of(handle);
    if (!driver) return PHYHUB_E_PARAM;
    if (!(driver->*slot)) return PHYHUB_E_UNAVAILABLE;
    return phyhub_run_locked(handle, [&](const serdes::phy& port) { (driver->*slot)(port, args...); });
}

// Runs one operation that returns a value, and stores this value in VALUE. If the operation fails, VALUE doesn't
// change. Returns 0 or a PHYHUB_E code.
template <class Value, class Slot, class... Keys>
int phyhub_get(const phyhub_phy_access_t& handle, Slot phyhub_driver_t::*slot, Value& value, Keys... keys) {
    const phyhub_driver_t* const driver = phyhub_driver_of(handle);
    if (!driver) return PHYHUB_E_PARAM;
    if (!(driver->*slot)) return PHYHUB_E_UNAVAILABLE;
    return phyhub_run_locked(handle, [&](const serdes::phy& port) {
        const Value read = (driver->*slot)(port, keys...);
        if (port.on.ok()) value = read;
    });
}
