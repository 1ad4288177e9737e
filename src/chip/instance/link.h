// The state of the link as it was last reported, and the codes for its medium and its speed.
#pragma once
#include <cstdint>

struct lm_device;

namespace chip {

// A "medium word" says how a port is connected: a medium_code in bits 0-7, a speed_code in bits 8-15, and half duplex
// in bit 16.
enum medium_code : uint8_t {
    medium_utp = 2,
    medium_fiber = 3,
    xmac_loopback = 0x08,
    pa_loopback = 0x0A,
    external_loopback = 0xF6,
    external_phy_loopback = 0xF7,
    xgxs_loopback = 0xF9,
    emac_loopback = 0xFC,
    phy_loopback = 0xFD,
    mac_loopback = 0xFE,
};
enum speed_code : uint8_t {
    speed_autoneg = 0,
    speed_10m,
    speed_100m,
    speed_1g,
    speed_2500m,
    speed_10g = 6,
    speed_20g = 0x0C,
    speed_25g,
    speed_40g,
    speed_50g,
    speed_100g,
    speed_200g,
    speed_hardware_default = 0xFF,
};
inline constexpr uint32_t half_duplex = 1 << 16;

inline constexpr uint32_t link_up = 7, link_down = 8;

struct reported_link {
    uint32_t link_state = 0; // 0 until the first report
    uint32_t link_speed = 0; // a medium word, which contains the speed
    uint32_t changes = 0;    // how often the link has come up or gone down
};

}

// Stores the link's new state. STATE is link_up or link_down. MEDIUM contains the medium and the speed, in the form of
// a medium word (see the top of this file).
void mm_indicate_link(lm_device& device, uint32_t state, uint32_t medium);
