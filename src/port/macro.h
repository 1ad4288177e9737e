// The state of the port macro, which all PCI functions of a chip share, and the flow control of a MAC. The port macro
// is the block of the chip that has the MACs and the serial transceivers (SerDes) of all ports.
#pragma once
#include "chip/lm_device.h"
#include "port/serdes/records.h"
#include <bitset>

namespace port {

inline constexpr uint8_t most_ports = 4;

// Speeds are in Mb/s.
struct port_record {
    uint32_t lane_mask, speed; // as the port mode gives them
    uint32_t speed_in_use = 0; // speed that the tool has set; 0 if the speed is negotiated, or if the port isn't up yet
    uint32_t link_speed = 0;   // at the last check, or 0 if the link was down
    uint32_t interface_in_use = 0;
    bool high_speed = false; // the port uses the PLL setting of the 25G ports
    phyhub_phy_init_config_t init = {};
    phyhub_phy_inf_config_t interface = {};
};

struct macro {
    uint32_t ownership = 0; // not 0 if the tool controls the port macro
    bool powered_up = false;
    std::optional<uint8_t> port_mode; // the mode that the SerDes core runs in, if it has started
    uint32_t core_type = PHYHUB_CORE_NONE;
    std::vector<port_record> ports;
    std::bitset<most_ports> by_firmware; // the ports that were last set up by the firmware
};
macro& macro_of(lm_device& device);

enum class pause_kind { pfc, link };
enum class direction { rx, tx };

}

// Stores whether the tool controls the port macro. An OWNERSHIP of 0 means that it doesn't. In that case, the next
// bring-up of a port powers up the port macro again.
void lm_set_ownership(lm_device& device, uint32_t ownership);

// Read or switch one kind of flow control for one direction of the PCI function's port. Both functions return 0, or -1
// if the MAC's register can't be accessed.
int lm_get_pause(lm_device& device, port::pause_kind kind, port::direction way, bool& on);
int lm_set_pause(lm_device& device, port::pause_kind kind, port::direction way, bool on);
