// The steps between a port's configuration and its link. Those with a result answer 0, or -1 after a trace.
#pragma once
#include "port/link/config.h"
#include "port/macro.h"
#include "port/pm_intf.h"
#include "port/serdes/phyhub.h"

namespace port {

inline constexpr uint32_t trace_detail = 0xFFFFFF04;
inline constexpr uint32_t speed_of_port_mode = 0xFFFFFFFF;

// One bring-up, or one look at the link, for one function.
class job {
public:
    explicit job(lm_device& function) : device(function), accesses(function) {}

    bool ok() const { return accesses.ok(); } // the command block and the MII controller have answered so far
    // Traces and answers -1. Once the accesses have failed, which was said, the rest only follows from that.
    int fail(host::trace_point code, const char* format, ...) const __attribute__((format(printf, 3, 4)));

    bool has_port() const { return shared.port_mode && config.port_idx < shared.ports.size(); }
    port_record& own() { return shared.ports[config.port_idx]; }
    bool behind_10gbase_t() const { return is_10gbase_t(lm_hw_pm_get_phy_type(config)); }

    // The port macro's registers. After a failure they read 0.
    uint64_t read(pm_register reg);
    void write(pm_register reg, uint64_t value) { pm_intf_mac_reg_write(device, reg, value); }
    uint64_t modify(pm_register reg, uint64_t mask, uint64_t value); // answers what it wrote

    // The SerDes core: through its driver, or straight over the bus.
    phyhub_phy_access_t handle(uint32_t lane_mask) const;
    phyhub_phy_access_t own_lanes() { return handle(own().lane_mask); }
    uint32_t read_pcs(uint16_t reg); // of the function's port
    uint32_t read_core(uint32_t address);
    void write_core(uint32_t address, uint32_t value);

    lm_device& device;
    macro& shared = macro_of(device);
    lm_pm_port_config_t config = lm_fill_pm_port_config(device);
    bool core_failed = false; // it isn't tried twice in one job

private:
    sequence accesses;
};

inline constexpr uint32_t main0_setup = 0x9000, single_port_mode = 8; // a SerDes register, and a bit of it
inline constexpr uint16_t pcs_speed_control = 0xC050;
inline constexpr uint32_t refclk_strap = 0x4010138;

}

// power_up.cpp: the macro as a whole.
int lm_hw_pm_init_lcpll(port::job& at);
int lm_hw_pm_init(port::job& at); // lays the ports out and starts the core, unless that port mode is there already
bool lm_hw_pm_has_high_speed_port(port::job& at);

// port.cpp: the function's port.
int lm_hw_pm_config_port(port::job& at);
phyhub_phy_inf_config_t pmm_speed_to_interface_config_get(const port::job& at, uint32_t speed);
uint32_t lm_hw_pm_get_link_status(port::job& at);         // its speed, 0: down. Keeps the LEDs up to date.
int lm_hw_pm_power_set(port::job& at, bool on);           // of its lanes
void lm_hw_pm_set_port_gpios(port::job& at, bool enable); // its module's power and laser
void lm_hw_pm_drive_gpio_a(port::job& at, bool enable);   // the power alone; an external PHY has its reset there

// autoneg.cpp. A pause word has our asymmetric and symmetric bits, then the partner's.
int lm_hw_pm_autoneg_set(port::job& at);
void lm_hw_pm_autoneg_ability_set(port::job& at);
uint8_t lm_hw_pm_get_pause_mode(const port::job& at); // our half of the pause word
uint8_t lm_hw_pm_ext_phy_cap(port::job& at);          // the pause_way that results

// mac.cpp
void lm_hw_pm_config_mac(port::job& at, uint32_t speed);   // or speed_of_port_mode
void lm_hw_pm_follow_speed(port::job& at, uint32_t speed); // of a link that has come up since, and nothing else
void lm_hw_pm_open_loop(port::job& at);
void lm_init_port_emulation(port::job& at);

// routing.cpp
void lm_hw_pm_config_port_regs(port::job& at);
int lm_hw_pm_config_port_map(port::job& at);
void lm_hw_pm_disable_port(port::job& at);
void lm_hw_pm_set_link_led(port::job& at, bool link);

// phy_firmware.cpp and external_phy.cpp
int lm_hw_pm_ext_phy_fw_download(port::job& at);
void lm_hw_pm_ext_phy_config_an(port::job& at);
uint8_t lm_hw_pm_ext_phy_an_pause(port::job& at);
bool lm_hw_pm_ext_phy_speed_match(port::job& at); // PHY and SerDes run at the same speed already
uint32_t lm_hw_pm_ext_phy_link_status(port::job& at);
void lm_hw_pm_gphy_init(port::job& at);
