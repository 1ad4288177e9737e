// The steps that bring up a port, from its configuration to its link. The functions that return an int return 0, or
// trace an error and return -1.
#pragma once
#include "port/link/config.h"
#include "port/macro.h"
#include "port/pm_intf.h"
#include "port/serdes/phyhub.h"

namespace port {

inline constexpr uint32_t trace_detail = 0xFFFFFF04;
inline constexpr uint32_t speed_of_port_mode = 0xFFFFFFFF;

// One bring-up of a function's port, or one check of its link.
class job {
public:
    explicit job(lm_device& function) : device(function), accesses(function) {}

    bool ok() const { return accesses.ok(); } // whether the chip has responded to all accesses so far
    // Traces an error message and returns -1. If an access has failed before, the message is left out, because that
    // failure was traced and is the cause.
    int fail(host::trace_point code, const char* format, ...) const __attribute__((format(printf, 3, 4)));

    bool has_port() const { return shared.port_mode && config.port_idx < shared.ports.size(); }
    port_record& own() { return shared.ports[config.port_idx]; }
    bool behind_10gbase_t() const { return is_10gbase_t(lm_hw_pm_get_phy_type(config)); }

    // Read or write a register of the port macro. After a failure, reads return 0.
    uint64_t read(pm_register reg);
    void write(pm_register reg, uint64_t value) { pm_intf_mac_reg_write(device, reg, value); }
    uint64_t modify(pm_register reg, uint64_t mask, uint64_t value); // returns what it has written

    // Access to the SerDes core. handle and own_lanes return the handle that the functions of the SerDes driver take.
    // read_core and write_core access the core's registers directly, without the driver.
    phyhub_phy_access_t handle(uint32_t lane_mask) const;
    phyhub_phy_access_t own_lanes() { return handle(own().lane_mask); }
    uint32_t read_pcs(uint16_t reg); // reads a register of the port's PCS (physical coding sublayer)
    uint32_t read_core(uint32_t address);
    void write_core(uint32_t address, uint32_t value);

    lm_device& device;
    macro& shared = macro_of(device);
    lm_pm_port_config_t config = lm_fill_pm_port_config(device);
    bool core_failed = false; // the SerDes core didn't start, and this job doesn't try again

private:
    sequence accesses;
};

// A register of the SerDes core, and its bit that switches on the mode with a single port.
inline constexpr uint32_t main0_setup = 0x9000, single_port_mode = 8;
inline constexpr uint16_t pcs_speed_control = 0xC050;
inline constexpr uint32_t refclk_strap = 0x4010138;

}

// power_up.cpp: the whole port macro.
int lm_hw_pm_init_lcpll(port::job& at);
// Defines the ports and starts the SerDes core, unless the core already runs in the right port mode.
int lm_hw_pm_init(port::job& at);
bool lm_hw_pm_has_high_speed_port(port::job& at);

// port.cpp: the lanes of the PCI function's port, and the pins of its module.
int lm_hw_pm_config_port(port::job& at);
phyhub_phy_inf_config_t pmm_speed_to_interface_config_get(const port::job& at, uint32_t speed);
// Returns the link's speed, or 0 if the link is down. Also updates the LEDs.
uint32_t lm_hw_pm_get_link_status(port::job& at);
int lm_hw_pm_power_set(port::job& at, bool on);           // switches the port's lanes on or off
void lm_hw_pm_set_port_gpios(port::job& at, bool enable); // switches the power and the laser of the port's module
// Switches only the module's power. If the port has an external PHY, the same pin is the PHY's reset.
void lm_hw_pm_drive_gpio_a(port::job& at, bool enable);

// autoneg.cpp: autonegotiation. A "pause word" has four bits, from the highest to the lowest: our asymmetric and our
// symmetric pause bit, and the link partner's asymmetric and symmetric pause bit.
int lm_hw_pm_autoneg_set(port::job& at);
void lm_hw_pm_autoneg_ability_set(port::job& at);
uint8_t lm_hw_pm_get_pause_mode(const port::job& at); // our two bits of the pause word
uint8_t lm_hw_pm_ext_phy_cap(port::job& at);          // the flow control, negotiated or forced, as a pause_way

// mac.cpp: the port's MAC.
void lm_hw_pm_config_mac(port::job& at, uint32_t speed); // SPEED can be speed_of_port_mode
// Sets only the MAC's speed. This is for a link that has come up after the bring-up.
void lm_hw_pm_follow_speed(port::job& at, uint32_t speed);
// Ends the loopback in the MAC.
void lm_hw_pm_open_loop(port::job& at);
void lm_init_port_emulation(port::job& at);

// routing.cpp: the connection of the ports to the rest of the chip, and their LEDs.
void lm_hw_pm_config_port_regs(port::job& at);
int lm_hw_pm_config_port_map(port::job& at);
void lm_hw_pm_disable_port(port::job& at);
void lm_hw_pm_set_link_led(port::job& at, bool link);

// phy_firmware.cpp and external_phy.cpp: PHYs outside the chip.
int lm_hw_pm_ext_phy_fw_download(port::job& at);
void lm_hw_pm_ext_phy_config_an(port::job& at);
uint8_t lm_hw_pm_ext_phy_an_pause(port::job& at);
bool lm_hw_pm_ext_phy_speed_match(port::job& at); // whether PHY and SerDes run at the same speed
uint32_t lm_hw_pm_ext_phy_link_status(port::job& at);
void lm_hw_pm_gphy_init(port::job& at);
