// A handle combines a PHY with the port that it belongs to. Most functions of this library take such a handle as their
// first argument, for example phy.ops.link_reset({phy, params}).
#pragma once
#include "port/vlink/lm_phy.h"
#include "port/vlink/records.h"
#include "port/vlink/steps.h"
#include <initializer_list>

namespace vlink {

// The place of a 32-bit word in the memory that the firmware shares with drivers. For port 0, the word is at OFFSET.
// For each further port, the word is STRIDE bytes later.
struct shared_word {
    uint32_t offset, stride;
};

// clang-format off
namespace shared {
inline constexpr shared_word switch_pins   = {44, 0};    // pins of the switch before the modules' two-wire bus
inline constexpr shared_word tx_power      = {108, 400};
inline constexpr shared_word module_pins   = {112, 400}; // pins for the module's transmitter and power
inline constexpr shared_word port_pins     = {116, 400}; // pin of the QG51SE, and the levels for switch_pins
inline constexpr shared_word sfi_driver    = {128, 400};
inline constexpr shared_word media_types   = {156, 400}; // a byte for each PHY
inline constexpr shared_word net_interface = {400, 400};
inline constexpr shared_word module_policy = {856, 116};
inline constexpr shared_word eee_timer     = {904, 116};
}
// clang-format on

struct handle {
    vlink_phy_t& phy;
    vlink_params_t& params;

    // Read and write the PHY's registers. If an access fails, the tool only traces the failure, and a read returns 0.
    // The accesses after it are still carried out.
    uint32_t read(reg at) const;
    uint32_t read_latched(reg at) const; // reads twice, because the first value may be old
    result write(reg at, uint32_t value) const;
    result change(reg at, uint32_t cleared, uint32_t set) const { return write(at, (read(at) & ~cleared) | set); }
    result set(reg at, uint32_t bits) const { return change(at, 0, bits); }
    result clear(reg at, uint32_t bits) const { return change(at, bits, 0); }

    void play(std::span<const step> steps) const;
    void play(std::initializer_list<step> steps) const { play(std::span(steps)); }

    struct polled {
        bool arrived;
        uint32_t value, waits;
    };
    polled poll(reg at, bool (*is_there)(uint32_t value), chip::patience wait) const;

    lm_device& device() const { return *params.device; }
    uint32_t grc(uint32_t address) const { return lm_reg_rd(device(), address); }
    void set_grc(uint32_t address, uint32_t value) const { lm_phy_reg_wr(device(), address, value); }
    uint32_t of_port(uint32_t address, uint32_t stride = 4) const { return address + stride * params.port; }
    void trace(const char* format, ...) const __attribute__((format(printf, 2, 3)));

    uint32_t address_of(shared_word word) const { return of_port(params.shmem_base + word.offset, word.stride); }
    uint32_t read(shared_word word) const { return grc(address_of(word)); }

    bool has(phy_flag flag) const { return phy.flags & flag; }
    bool has(feature flag) const { return params.feature_flags & flag; }
    bool can(uint32_t speeds) const { return phy.speed_cap_mask & speeds; }
    bool is_automatic() const { return phy.req_line_speed == 0; }
    bool is_full_duplex() const { return phy.req_duplex == duplex_full; }
    bool wants(uint32_t mbps, capability speed) const {
        return is_automatic() ? can(speed) : phy.req_line_speed == mbps;
    }
    bool is_only_phy() const { return params.num_phys == 1; }
    bool has_two_external() const { return params.num_phys == 3; }
};

// Returns BITS if the condition holds, and 0 if not.
constexpr uint32_t when(bool condition, uint32_t bits) { return condition ? bits : 0; }
constexpr bool has_all(uint32_t value, uint32_t bits) { return (value & bits) == bits; }

}

// Read and write registers by the MDIO controller of the port's Ethernet MAC (EMAC). The functions return `done` or
// `timed_out`.
vlink::result vlink_mdio45_read(vlink::handle on, uint8_t device, uint16_t number, uint16_t& value);
vlink::result vlink_mdio45_write(vlink::handle on, uint8_t device, uint16_t number, uint16_t value);
vlink::result vlink_mdio22_read(vlink::handle on, uint16_t number, uint16_t& value);
vlink::result vlink_mdio22_write(vlink::handle on, uint16_t number, uint16_t value);
void vlink_emac_mdio_mode_set(vlink::handle on); // sets the controller to clause 45

// Set or clear some bits of a chip register. Both functions return the register's new value.
uint32_t vlink_grc_bits_set(lm_device& device, uint32_t address, uint32_t bits);
uint32_t vlink_grc_bits_clear(lm_device& device, uint32_t address, uint32_t bits);
// Sets a pin to LEVEL. The pin is chosen by CONFIGURATION: 0 means that there is no pin to set, 1 to 8 are GPIO pins,
// and 9 to 40 are the pins of a second group, called EPIO.
void vlink_pin_set(vlink::handle on, uint32_t configuration, bool level);

uint32_t vlink_lane_of_port(vlink::handle on);
vlink::result vlink_aer_select(vlink::handle on);
// Waits until the PHY's reset has ended. Returns the milliseconds that it took, or 1000 if the reset hasn't ended.
uint32_t vlink_wait_reset_done(vlink::handle on);
