// The records of the library for external PHYs: a PHY, the settings that are requested for a port's link, and the
// link's state.
#pragma once
#include <array>
#include <cstdint>
#include <span>

struct lm_device;
struct vlink_vars_t;

// clang-format off
enum vlink_phy_type : uint32_t {
    EXT_PHY_TYPE_DIRECT    = 0x0000, // the port's own SerDes
    EXT_PHY_TYPE_CVNQP31   = 0x0300,
    EXT_PHY_TYPE_CVNQP11   = 0x0400,
    EXT_PHY_TYPE_CVNQP12   = 0x0500,
    EXT_PHY_TYPE_CVNQP21   = 0x0600,
    EXT_PHY_TYPE_CVNQP41   = 0x0700,
    EXT_PHY_TYPE_SFX7101   = 0x0800,
    EXT_PHY_TYPE_CVNQP22   = 0x0900,
    EXT_PHY_TYPE_CVNQP423  = 0x0B00,
    EXT_PHY_TYPE_CVNQP433  = 0x0D00,
    EXT_PHY_TYPE_CVNQG51SE = 0x0E00,
    EXT_PHY_TYPE_QP22_KIN  = 0x0F00, // treated as a QP22
    EXT_PHY_TYPE_CVNQP434  = 0x1100,
    EXT_PHY_TYPE_NONE      = 0xFF00,
};

namespace port {

enum duplex : uint16_t { duplex_full = 1, duplex_half = 2 };
enum flow_control : uint16_t { flow_auto = 0, flow_tx = 0x100, flow_rx = 0x200, flow_both = 0x300, flow_none = 0x400 };

}

namespace vlink {

using enum port::duplex;
using enum port::flow_control;

enum phy_flag : uint16_t {
    drives_leds     = 0x0002, // a QP22 whose pins serve LEDs, not the module's power
    two_lanes       = 0x0010,
    module_rejected = 0x0080,
    extra_read      = 0x0100, // after each access by clause 45, one more register of the PHY is read
    in_extra_read   = 0x0200,
    marks_access    = 0x0400, // each access by clause 45 sets a bit in the MDIO controller's status register
    has_eee         = 0x2000,
    forces_clause45 = 0x8000,
};
enum media : uint32_t {
    media_unknown, media_optical, media_cable = 3, media_1g = 5, media_kr = 0xF0, media_absent = 0xFF,
};
enum capability : uint32_t {
    can_10m = 3 << 16, can_100m = 3 << 18, can_1g = 1 << 20, can_2500m = 1 << 21, can_10g = 1 << 22, can_20g = 1 << 23,
};
enum feature : uint32_t {
    own_preemphasis = 1, verifies_single = 4, verifies_any = 8, automatic_eee = 0x200, may_stop_transmitter = 0x400,
};
enum loopback : uint8_t { loopback_none = 0, loopback_xgxs = 3, loopback_external = 5 };
enum port_flag : uint8_t { loomcore_set_up = 1, sgmii_mode = 2 };

// Bits of link_status.
namespace status {
inline constexpr uint32_t up = 1, speed = 0x1E, an_enabled = 0x20, an_complete = 0x40, parallel_detection = 0x80;
inline constexpr uint32_t partner_1g = 0x200, partner_1g_half = 0x400, partner_100t4 = 0x800, partner_100m = 0x1000;
inline constexpr uint32_t partner_100m_half = 0x2000, partner_10m = 0x4000, partner_10m_half = 0x8000;
inline constexpr uint32_t partner_symmetric = 0x40000, partner_asymmetric = 0x80000;
inline constexpr uint32_t partner_2500m = 0x200000, partner_10g = 0x800000;
}
// clang-format on

enum result : uint8_t { done = 0, failed = 1, timed_out = 2, no_cage = 122 };

inline constexpr uint32_t action_init = 3; // the only action for which a phy_specific_func does something

struct handle;
using config_init_op = result(handle, vlink_vars_t&);
// Returns 1 if the link is up. The port's own SerDes is an exception: see operations.h.
using read_status_op = uint8_t(handle, vlink_vars_t&);
using plain_op = void(handle);
// Writes the version as a text into ROOM. Afterwards, ROOM begins behind this text.
using format_op = result(uint32_t version, std::span<char>& room);
using led_op = void(handle, uint8_t mode);
using action_op = void(handle, uint32_t action);

// The operations of a PHY. An operation that the PHY doesn't have is null.
struct operations {
    config_init_op* config_init;
    read_status_op* read_status;
    plain_op *link_reset, *config_loopback;
    format_op* format_fw_ver;
    plain_op* hw_reset;
    led_op* set_link_led;
    action_op* phy_specific_func;
};

}

struct vlink_phy_t {
    uint32_t type = EXT_PHY_TYPE_NONE;
    uint8_t address = 0, device = 0; // on the MDIO bus; `device` holds the registers of an internal SerDes
    uint16_t flags = 0;
    std::array<uint16_t, 4> rx_preemphasis{}, tx_preemphasis{};
    uint32_t mdio_base = 0; // of the EMAC whose MDIO controller reaches the PHY
    uint32_t supported = 0, media_type = 0;
    uint32_t version_address = 0; // where the version of the PHY's firmware is stored, or 0 for nowhere
    uint16_t req_flow_ctrl = 0, req_line_speed = 0;
    uint32_t speed_cap_mask = 0;
    uint16_t req_duplex = 0;
    vlink::operations ops{};
};

struct vlink_params_t {
    uint8_t port = 0, loopback_mode = 0;
    std::array<uint8_t, 6> mac_addr{};
    // Index 1 is for the second external PHY, index 0 for the other PHYs. Speeds are in Mbit/s, and 0 means
    // autonegotiation.
    std::array<uint16_t, 2> req_duplex{}, req_flow_ctrl{}, req_line_speed{};
    uint32_t shmem_base = 0, shmem2_base = 0;
    uint32_t lane_config = 0, feature_flags = 0;
    std::array<vlink_phy_t, 3> phys{}; // the internal PHY first
    uint8_t num_phys = 0;
    uint32_t eee_mode = 0, multi_phy_config = 0;
    lm_device* device = nullptr;
    // If the requested flow control is flow_auto, this one is offered to the partner, or used if nothing is negotiated.
    uint16_t forced_flow_ctrl = 0;
};

// The state of a port's link. Before config_init is called, line_speed is the speed to set, and ieee_fc is the flow
// control that an internal SerDes shall offer.
struct vlink_vars_t {
    uint8_t phy_flags = 0;
    bool link_up = false, phy_link_up = false;
    uint16_t line_speed = 0, duplex = 0, flow_ctrl = 0, ieee_fc = 0;
    uint32_t link_status = 0, eee_status = 0;
    bool fault = false;
    uint8_t link_checks = 0;
};
