// The records that the operations of a SerDes driver take as arguments or return. A record that is initialised with {}
// has its default values.
#pragma once
#include "port/serdes/access.h"
#include <array>
#include <optional>
#include <span>
#include <string>

constexpr size_t PHYHUB_MAX_LANES = 12;

// clang-format off
enum : uint32_t {
    PHYHUB_CORE_QSCE_PMD, PHYHUB_CORE_QSCF_PMD, PHYHUB_CORE_QSCE, PHYHUB_CORE_QSCF, PHYHUB_CORE_QSCF16,
    PHYHUB_CORE_KAVREL16_PMD, PHYHUB_CORE_NONE,
};
// clang-format on
// A flag of the handle. If it is set, phy_tx_set also sets driver_mode, the mode of the transmitter's output stage.
constexpr uint32_t PHYHUB_PHY_TX_DRIVER_MODE = 1 << 4;
constexpr uint32_t PHYHUB_PHY_PCS_BYPASSED = 1 << 16;

// Identifies a SerDes core, or one of its ports, in every call of the driver layer.
struct phyhub_phy_access_t {
    uint32_t mode = 0, flags = 0;
    phyhub_access_t access = {};
    uint32_t type = PHYHUB_CORE_NONE;
};

struct phyhub_core_info_t {
    uint32_t core_version = 0, serdes_id = 0, phy_id2 = 0, phy_id3 = 0;
    std::string name = {};
};

struct phyhub_lane_map_t {
    uint32_t count = 0;
    std::array<uint32_t, PHYHUB_MAX_LANES> rx = {}, tx = {};
};

// For phy_init, bit n inverts lane n of the port, or lane n of the core if the driver sets polarity_by_core_lane. For
// phy_polarity_set, 1 inverts all lanes of the port.
struct phyhub_polarity_t {
    uint32_t rx = 0, tx = 0;
};

enum : uint32_t { PHYHUB_POWER_OFF = 0, PHYHUB_POWER_ON = 1, PHYHUB_POWER_UNCHANGED = 3 };
struct phyhub_phy_power_t {
    uint32_t rx = 0, tx = 0;
};

// The settings of a transmitter. PHYHUB_TX_UNSET means that a setting isn't given. To set a tap to -1, use 0xFF,
// because only the low byte of a setting is written.
constexpr int16_t PHYHUB_TX_UNSET = -1;
struct phyhub_phy_tx_t {
    int16_t pre = PHYHUB_TX_UNSET, main = PHYHUB_TX_UNSET, post = PHYHUB_TX_UNSET, post2 = PHYHUB_TX_UNSET,
            post3 = PHYHUB_TX_UNSET, amplitude = PHYHUB_TX_UNSET, driver_mode = PHYHUB_TX_UNSET, pre2 = PHYHUB_TX_UNSET;
    uint32_t tap_mode = 1, signalling = 1;
};

// The types of interface. Many exist for three media: backplane (KR), copper cable (CR) and optical fibre (SR).
// clang-format off
enum : uint32_t {
    PHYHUB_IF_RAW  = 0, // without the PCS: the data rate is the line's bit rate
    PHYHUB_IF_SR   = 1,  PHYHUB_IF_SR4   = 2,  PHYHUB_IF_KX    = 3,  PHYHUB_IF_KR    = 5,  PHYHUB_IF_KR2   = 6,
    PHYHUB_IF_KR4  = 7,  PHYHUB_IF_CR    = 11, PHYHUB_IF_CR2   = 12, PHYHUB_IF_CR4   = 13, PHYHUB_IF_XFI   = 15,
    PHYHUB_IF_SFI  = 16, PHYHUB_IF_1000X = 19, PHYHUB_IF_SGMII = 20, PHYHUB_IF_XAUI  = 21, PHYHUB_IF_RXAUI = 22,
    PHYHUB_IF_X2   = 23, PHYHUB_IF_XLAUI = 24, PHYHUB_IF_XLAUI2 = 25, PHYHUB_IF_CAUI = 26, PHYHUB_IF_SR2   = 34,
    PHYHUB_IF_CAUI4 = 36,
    // Only the qsce core has the types that follow.
    PHYHUB_IF_KX4  = 4,  PHYHUB_IF_CX    = 8,  PHYHUB_IF_CX2   = 9,  PHYHUB_IF_CX4   = 10, PHYHUB_IF_CR10  = 14,
    PHYHUB_IF_SFP_CABLE = 17,                  PHYHUB_IF_XGMII = 18, PHYHUB_IF_LR    = 29, PHYHUB_IF_SR10  = 35,
};
// clang-format on
constexpr uint32_t PHYHUB_MODE_ALTERNATIVE = 0x1, PHYHUB_MODE_OVERSAMPLED = 0x2, PHYHUB_MODE_VARIANT = 0x4,
                   PHYHUB_MODE_OPTICAL = 0x10, PHYHUB_MODE_BACKPLANE = 0x200, PHYHUB_MODE_COPPER = 0x400,
                   PHYHUB_MODE_LANE_OPTION = 0x2000;
enum : uint32_t { PHYHUB_REFCLK_156 = 0, PHYHUB_REFCLK_125 = 1 };
// A flag for phyhub_phy_interface_config_set: don't change the PLL, because other ports of the core may use it. Most
// drivers then refuse a speed that needs another setting of the PLL.
constexpr uint32_t PHYHUB_KEEP_PLL = 1;

// PLL settings and oversampling modes that replace those that a driver would choose for a speed. BY_LANE has a setting
// for the port that begins at this lane. BY_KEY has a setting for each of the KEYS: on a qsce core, a key is a speed
// id; on a Qscf core, the key 0 stands for all speeds. If both have a setting, that of BY_LANE is used.
struct phyhub_pll_override_t {
    struct setting {
        uint16_t pll_code = 0, osr_mode = 0xFFFF;

        bool has_osr_mode() const { return osr_mode < 0x8000; } // if false, the speed's own mode is used
    };
    std::array<uint16_t, 4> keys = {0xFFFF, 0xFFFF, 0xFFFF, 0xFFFF};
    std::array<setting, 4> by_key = {};
    std::array<std::optional<setting>, 4> by_lane = {};
};

constexpr uint16_t PHYHUB_PLL_OF_25G = 165; // the PLL's multiplier for 25G; slower ports of the core can use it too

struct phyhub_phy_inf_config_t {
    uint32_t type = 0, data_rate = 0, modes = 0; // the data rate is in Mb/s
    uint32_t ref_clock = 0, second_clock = 0;
    // If the port shares its PLL with faster or slower ports, this is the PLL's multiplier: PHYHUB_PLL_OF_25G, or 40 on
    // a qsce core. Otherwise it is 0.
    uint16_t pll_multiplier = 0;
    const phyhub_pll_override_t* pll_override = nullptr;
    uint32_t mode_code = 0;
};

// clang-format off
enum : uint32_t {
    PHYHUB_AN_CL73 = 1, PHYHUB_AN_CL73_NEXT_PAGES = 3, PHYHUB_AN_VENDOR = 5, PHYHUB_AN_CL73_AND_OUI = 9,
    PHYHUB_AN_OUI = 10,
    PHYHUB_AN_CL37 = 2, PHYHUB_AN_CL37_NEXT_PAGES = 4, PHYHUB_AN_SGMII = 6, PHYHUB_AN_CL37_FAST_PLL = 7,
    PHYHUB_AN_CL37_SGMII = 8,
};
// clang-format on
constexpr uint32_t PHYHUB_AN_WHOLE_CORE = 0x1, PHYHUB_AN_TRAINING_OFF = 0x4, PHYHUB_AN_OPTION = 0x10,
                   PHYHUB_AN_OPTION2 = 0x20;
struct phyhub_autoneg_control_t {
    uint32_t mode = 0, lanes = 0, flags = 0, enable = 0;
};

// The speeds that a port can offer in autonegotiation, on a backplane (K) or on a copper cable (C). PHYHUB_CAN_... are
// bits of `speeds`, PHYHUB_NEXT_... are bits of `more_speeds`.
// clang-format off
enum : uint32_t {
    PHYHUB_CAN_1G      = 0x01,   PHYHUB_CAN_10G     = 0x04,
    PHYHUB_CAN_40G_K   = 0x08,   PHYHUB_CAN_40G_C   = 0x10,
    PHYHUB_CAN_100G_K  = 0x80,   PHYHUB_CAN_100G_C  = 0x40,
    PHYHUB_CAN_25G_K   = 0x1400, PHYHUB_CAN_25G_C   = 0x2800, // each includes the variant for short lines
    PHYHUB_CAN_25G_FULL = 0xC00, PHYHUB_CAN_25G_SHORT = 0x3000, // the same speeds, divided by variant
    PHYHUB_NEXT_50G_K  = 0x10,   PHYHUB_NEXT_50G_C  = 0x20,
    PHYHUB_NEXT_25G_K  = 0x400,  PHYHUB_NEXT_25G_C  = 0x800,
};
// clang-format on
constexpr uint32_t PHYHUB_AN_FEC_ABLE = 1, PHYHUB_AN_FEC_BASE_R = 2, PHYHUB_AN_FEC_RS = 4;
constexpr uint32_t PHYHUB_AN_PAUSE = 0x40, PHYHUB_AN_ASYMMETRIC_PAUSE = 0x80, PHYHUB_AN_PAUSE_SHIFT = 6;
struct phyhub_autoneg_ability_t {
    uint32_t speeds = 0, more_speeds = 0; // offered in the base page, offered in next pages
    uint32_t cl37_speeds = 0;
    uint32_t fec = 0;
    uint32_t keep_training = 0, high_flag = 0;
    uint32_t flags = 0; // PHYHUB_AN_PAUSE and PHYHUB_AN_ASYMMETRIC_PAUSE; a qsce core reports one more flag
    uint32_t sgmii_speed = 0, master_lane = 0;
};

struct phyhub_autoneg_oui_t {
    uint32_t oui = 0;
    std::array<uint16_t, 6> flags = {};
};

// The argument of phyhub_phy_fec_enable_set is 1 to switch forward error correction (FEC) on, or 0 to switch it off.
// Add one of these values for RS FEC; without them, BASE-R FEC is meant.
constexpr uint32_t PHYHUB_FEC_RS = 1 << 16, PHYHUB_FEC_RS_25G = 1 << 20;

struct phyhub_lane_mask_cfg_t {
    uint32_t enable = 0, value = 15, flag = 0;
};

enum : uint32_t { PHYHUB_LOAD_NONE, PHYHUB_LOAD_INTERNAL, PHYHUB_LOAD_EXTERNAL };
// Flags of core_init for a core whose PCS isn't used. If the caller loads the microcode itself, it calls core_init
// twice: with PHYHUB_INIT_UNTIL_LOAD before it loads the microcode, and with PHYHUB_INIT_AFTER_LOAD afterwards.
constexpr uint32_t PHYHUB_INIT_UNTIL_LOAD = 1 << 0, PHYHUB_INIT_AFTER_LOAD = 1 << 1;
constexpr uint32_t PHYHUB_INIT_VERIFY = 1 << 2, PHYHUB_INIT_PASS1_ONLY = 1 << 3, PHYHUB_INIT_PASS2_ONLY = 1 << 4,
                   PHYHUB_INIT_PLL_OPTION = 1 << 12, PHYHUB_INIT_HIGH_SPEED = 1 << 13;
struct phyhub_core_init_config_t {
    phyhub_lane_map_t lane_map = {};
    phyhub_polarity_t polarity = {};
    uint32_t load_method = PHYHUB_LOAD_INTERNAL;
    int (*loader)(const phyhub_phy_access_t& core, std::span<const uint8_t> image) = nullptr;
    std::array<uint32_t, 4> firmware_config = {};
    phyhub_phy_inf_config_t interface = {};
    uint32_t flags = 0, option1 = 0, option2 = 0;
    phyhub_lane_mask_cfg_t lane_clock = {};
};

struct phyhub_phy_init_config_t {
    phyhub_polarity_t polarity = {};
    std::array<phyhub_phy_tx_t, PHYHUB_MAX_LANES> tx = {}; // one for each lane of the port
    uint32_t lane_option = 0, option1 = 0, option2 = 0;
    phyhub_phy_inf_config_t interface = {};
    std::array<phyhub_phy_tx_t, PHYHUB_MAX_LANES> second_tx = {};
};
