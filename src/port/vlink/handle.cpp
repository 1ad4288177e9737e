#include "port/vlink/handle.h"

using namespace vlink;

namespace {

constexpr uint32_t epio_levels = 0x800C4, epio_outputs = 0x800C8;

struct strap {
    uint32_t override_register, pin_register;
};
constexpr strap four_lanes = {0xA720, 0xA750}, port_swap = {0xA734, 0xA754};
constexpr strap path_swap = {0xA738, 0xA75C}, pair_swap = {0xA72C, 0xA758};

uint32_t level_of(handle on, strap of) {
    const uint32_t overridden = on.grc(of.override_register);
    return (overridden & 1 ? overridden >> 1 : on.grc(of.pin_register)) & 1;
}

uint8_t device_of(handle on, reg at) { return at.device == reg::own_device ? on.phy.device : at.device; }

}

uint32_t handle::read(reg at) const {
    uint16_t value = 0;
    if (at.device == reg::clause22) {
        vlink_mdio22_read(*this, at.number, value);
    } else {
        vlink_mdio45_read(*this, device_of(*this, at), at.number, value);
    }
    return value;
}

uint32_t handle::read_latched(reg at) const {
    read(at);
    return read(at);
}

result handle::write(reg at, uint32_t value) const {
    const auto word = static_cast<uint16_t>(value);
    if (at.device == reg::clause22) return vlink_mdio22_write(*this, at.number, word);
    return vlink_mdio45_write(*this, device_of(*this, at), at.number, word);
}

void handle::play(std::span<const step> steps) const {
    for (const step& next : steps) {
        switch (next.does) {
        case step::writes: write(next.at, next.value); break;
        case step::changes: change(next.at, next.mask, next.value); break;
        case step::reads: read(next.at); break;
        case step::waits: lm_phy_delay(next.value); break;
        case step::traces: trace("%s", next.text); break;
        case step::drives: lm_phy_gpio_write(device(), next.at.number, next.value); break;
        case step::awaits_reset: vlink_wait_reset_done(*this); break;
        case step::selects_lane: vlink_aer_select(*this); break;
        }
    }
}

handle::polled handle::poll(reg at, bool (*is_there)(uint32_t), chip::patience wait) const {
    uint32_t value = 0;
    for (uint32_t waits = 0; waits < wait.polls; ++waits) {
        value = read(at);
        if (is_there(value)) return {true, value, waits};
        lm_phy_delay(wait.us);
    }
    return {false, value, wait.polls};
}

void handle::trace(const char* format, ...) const {
    va_list arguments;
    va_start(arguments, format);
    lm_phy_trace(device(), format, arguments);
    va_end(arguments);
}

uint32_t vlink_grc_bits_set(lm_device& device, uint32_t address, uint32_t bits) {
    const uint32_t value = lm_reg_rd(device, address) | bits;
    lm_phy_reg_wr(device, address, value);
    return value;
}

uint32_t vlink_grc_bits_clear(lm_device& device, uint32_t address, uint32_t bits) {
    const uint32_t value = lm_reg_rd(device, address) & ~bits;
    lm_phy_reg_wr(device, address, value);
    return value;
}

void vlink_pin_set(handle on, uint32_t configuration, bool level) {
    constexpr uint32_t first_epio = 9, epio_pins = 32;
    if (configuration == 0) return;
    if (configuration < first_epio) return lm_phy_gpio_write(on.device(), (configuration - 1) & 3, level);

    const uint32_t pin = configuration - first_epio;
    if (pin >= epio_pins) return on.trace("Invalid EPIO pin %d to set\n", pin);
    on.trace("Setting EPIO pin %d to %d\n", pin, level);
    (level ? vlink_grc_bits_set : vlink_grc_bits_clear)(on.device(), epio_levels, 1u << pin);
    vlink_grc_bits_set(on.device(), epio_outputs, 1u << pin);
}

uint32_t vlink_lane_of_port(handle on) {
    const uint32_t path = on.device().port_num;
    if (!level_of(on, four_lanes)) return 2 * (path ^ level_of(on, pair_swap));
    return 2 * (on.params.port ^ level_of(on, port_swap)) + (path ^ level_of(on, path_swap));
}

result vlink_aer_select(handle on) {
    constexpr uint32_t lane_pair = 0x200;
    const uint32_t lane = vlink_lane_of_port(on);
    return on.write(lane_address, on.has(two_lanes) ? lane_pair | lane >> 1 : lane);
}

uint32_t vlink_wait_reset_done(handle on) {
    const reg at = on.phy.type == EXT_PHY_TYPE_CVNQG51SE ? mii(0) : pma_control;
    const auto seen = on.poll(at, [](uint32_t value) { return !(value & control::reset); }, {1000, 1000});
    on.trace("control reg 0x%x (after %d ms)\n", seen.value, seen.waits);
    return seen.waits;
}
