// A PHY on its port, as every routine of the library takes it: phy.ops.link_reset({phy, params}).
#pragma once
#include "port/vlink/lm_phy.h"
#include "port/vlink/records.h"
#include "port/vlink/steps.h"
#include <initializer_list>

namespace vlink {

struct handle {
    vlink_phy_t& phy;
    vlink_params_t& params;

    // An access that fails is traced, and reads 0. Sequences go on.
    uint32_t read(reg at) const;
    uint32_t read_latched(reg at) const; // twice: the first read tells the past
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

    // Words of the firmware's shared memory, by their place for port 0.
    uint32_t hardware_address(uint32_t place) const { return of_port(params.shmem_base + place, 400); }
    uint32_t hardware_word(uint32_t place) const { return grc(hardware_address(place)); }
    uint32_t interface_word() const { return hardware_word(400); }
    bool wants_kam() const { return interface_word() & 1 << 20; } // of clause 37, on a backplane
    uint32_t feature_word(uint32_t place) const { return grc(of_port(params.shmem_base + place, 116)); }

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

// BITS where the condition holds.
constexpr uint32_t when(bool condition, uint32_t bits) { return condition ? bits : 0; }
constexpr bool has_all(uint32_t value, uint32_t bits) { return (value & bits) == bits; }

}

// The EMAC's MDIO controller. They answer done or timed_out.
vlink::result vlink_mdio45_read(vlink::handle on, uint8_t device, uint16_t number, uint16_t& value);
vlink::result vlink_mdio45_write(vlink::handle on, uint8_t device, uint16_t number, uint16_t value);
vlink::result vlink_mdio22_read(vlink::handle on, uint16_t number, uint16_t& value);
vlink::result vlink_mdio22_write(vlink::handle on, uint16_t number, uint16_t value);
void vlink_emac_mdio_mode_set(vlink::handle on); // clause 45

uint32_t vlink_grc_bits_set(lm_device& device, uint32_t address, uint32_t bits); // both answer what they wrote
uint32_t vlink_grc_bits_clear(lm_device& device, uint32_t address, uint32_t bits);
void vlink_pin_set(vlink::handle on, uint32_t configuration, bool level); // 0: none; 1 to 8: GPIO; 9 to 40: EPIO

uint32_t vlink_lane_of_port(vlink::handle on);
vlink::result vlink_aer_select(vlink::handle on);
uint32_t vlink_wait_reset_done(vlink::handle on); // the milliseconds that it took; 1000: it never ended
