// What the functions of one chip share of its port macro, and a MAC's flow control.
#pragma once
#include "chip/lm_device.h"
#include "port/serdes/records.h"
#include <bitset>

namespace port {

inline constexpr uint8_t most_ports = 4;

// Speeds are in Mb/s.
struct port_record {
    uint32_t lane_mask, speed; // by the port mode
    uint32_t speed_in_use = 0; // 0: negotiated, or not brought up
    uint32_t link_speed = 0;   // when it was last looked at; 0: down
    uint32_t interface_in_use = 0;
    bool high_speed = false; // it shares the PLL with ports at 25G
    phyhub_phy_init_config_t init = {};
    phyhub_phy_inf_config_t interface = {};
};

struct macro {
    uint32_t ownership = 0; // not 0: the tool has taken it over
    bool powered_up = false;
    std::optional<uint8_t> port_mode; // that the core runs with; none before it has started
    uint32_t core_type = PHYHUB_CORE_NONE;
    std::vector<port_record> ports;
    std::bitset<most_ports> by_firmware; // the ports that it set up last
    std::array<uint32_t, most_ports> emulation_setups{};
};
macro& macro_of(lm_device& device);

enum class pause_kind { pfc, link };
enum class direction { rx, tx };

}

void lm_set_ownership(lm_device& device, uint32_t ownership); // after 0, the next bring-up powers the macro up again

// Of the function's port. 0 or -1.
int lm_get_pause(lm_device& device, port::pause_kind kind, port::direction way, bool& on);
int lm_set_pause(lm_device& device, port::pause_kind kind, port::direction way, bool on);
