#include "external_phy.h"
#include "adapter/chip.h"
#include "adapter/parts/cable.h"
#include "adapter/parts/module.h"
#include "adapter/parts/phy_registers.h"
#include <utility>

namespace adapter {

namespace {

using namespace phy;

constexpr uint32_t own(uint32_t number) { return at(ExternalPhy::serdes_device, number); }

// Registers by which a driver sets up the PHY.
constexpr uint32_t pma_type = pma(7), transmitter_disable = pma(9), pcs_options = pma(0xC808),
                   module_pins = pma(0xC80E);
constexpr uint32_t processor_control = pma(0xCA10), boot_control = pma(0xCA85), lane_address = own(0xFFDE);
constexpr uint32_t mii_control = mii(0), mii_offer = mii(4), mii_1g_offer = mii(9), auxiliary = mii(0x18);
constexpr uint32_t wire_control = pma(0x8000), wire_count = pma(0x8002), wire_address = pma(0x8003);
constexpr uint32_t wire_buffer = pma(0x8004), wire_device = pma(0x8005);

// More registers by which a driver sets up the PHY. Their MDIO device depends on the kind of PHY, so these constants
// are only the register's number within its device.
constexpr uint32_t cl73_control = 0, cl73_offer = 0x11, fiber_control = 0x8300, forced_speed = 0x8308;
constexpr uint32_t offer_2500m = 0x8329, combo_control = 0xFFE0;
constexpr uint32_t an_control = an(cl73_control), an_offer = an(cl73_offer);

// Registers that report the PHY's state.
constexpr uint32_t pma_status = pma(1), signal_detect = pma(0xA), chip_revision = pma(0xC801);
constexpr uint32_t optical_status = pma(0xC809), speed_status = pma(0xC820), xaui_status = pma(0xC841);
constexpr uint32_t firmware_version = pma(0xCA19), pcs_status = pcs(0x20), cl37_status = an(0x8304);
constexpr uint32_t mii_summary = mii(0x19), general_status = own(0x812B);
constexpr uint32_t lane_links = pcs(0x81D1), lane_speeds = pcs(0x81D2); // for each lane, one bit and one byte

constexpr uint16_t offers_1g = 0x20, offers_10g_kx4 = 0x40, offers_10g_kr = 0x80, speed_code = 0x1F;
constexpr uint16_t wire_complete = 4, wire_failed = 0xC, module_powered = 0x10;
constexpr uint16_t type_1g = 0xD, type_10g = 8, type_backplane = 0xB;

// How many microseconds the PHY needs for a reset, for starting, for a command, and to prepare its XAUI side.
constexpr uint64_t reset_time = 2000, boot_time = 30'000, command_time = 100, xaui_busy = 6000, xaui_ready = 12'000;

// Each speed has a bit, so that a number can hold a set of speeds. The table `all_speeds` has the codes by which the
// status registers report a speed.
enum : uint32_t { at_10m = 1, at_100m = 2, at_1g = 4, at_2500m = 8, at_10g = 16 };
// clang-format off
constexpr struct Speed {
    uint32_t bit, mbps, serdes_code, copper_half, copper_full;
} all_speeds[] = {
    {at_10g, 10000, 0xF, 0, 0}, {at_2500m, 2500, 3, 0, 0}, {at_1g, 1000, 2, 6, 7}, {at_100m, 100, 1, 3, 5},
    {at_10m, 10, 0, 1, 2},
};
// clang-format on

constexpr uint32_t when(bool condition, uint32_t bits) { return condition ? bits : 0; }

const Speed& fastest(uint32_t speeds) {
    const Speed* speed = all_speeds;
    while (!(speeds & speed->bit) && speed->bit != at_10m) ++speed;
    return *speed;
}

uint32_t forced_by(uint32_t control) {
    constexpr uint32_t forces_100m = 0x2000, forces_1g = 0x40;
    return control & forces_100m ? at_100m : control & forces_1g ? at_1g : at_10m;
}

}

bool ExternalPhy::has_passed(Moment since, uint64_t us) { return since && chip.clock.now() >= *since + 1000 * us; }

void ExternalPhy::fetch_from_module(uint32_t page, uint32_t buffer) {
    std::vector<uint8_t> bytes(registers[wire_count] & 0xFF);
    const bool answered = chip.own<Module>().read(page, registers[wire_address], bytes);
    registers[wire_control] = answered ? wire_complete : wire_failed;
    for (const uint8_t byte : bytes) registers[pma(buffer++)] = byte;
}

// Carries out a command by which the driver accesses the memory of the PHY's processor. Only one use of such commands
// is simulated: the driver of a QP4xx first asks for the version of the PHY's firmware, and then reads the version from
// the first word of the memory.
void ExternalPhy::run_memory_command(uint16_t command) {
    constexpr uint32_t first_word = 0xC2000000, command_word = 0xC2000014, tell_version = 0x300;
    const uint32_t address = uint32_t{registers[address_high]} << 16 | registers[address_low];
    commanded = chip.clock.now();
    if (command == put_word) version_asked = address == command_word && registers[data_high] == tell_version;
    if (command != get_word || address != first_word || !version_asked) return;

    registers[data_high] = 0x0001;
    registers[data_low] = 0x0203;
}

uint32_t ExternalPhy::optical_speeds() {
    constexpr uint32_t qp11_first_setup = pma(0xCA0A), qp11_second_setup = pma(0xCA09);
    constexpr uint32_t qp12_at_10g = 0x400, qp21_released = 0x188;

    const bool negotiates_1g = restarted && has(cl37_control, autoneg);
    if (kind == qp11) return when(powered && has(qp11_first_setup, 0x8288) && has(qp11_second_setup, 0x100), at_10g);
    if (kind == qp12) {
        if (!powered || !has_passed(reset, boot_time)) return 0;
        return negotiates_1g ? when(has(an_offer, offers_1g), at_1g) : when(has(pcs_options, qp12_at_10g), at_10g);
    }
    const bool runs = kind == qp21 ? registers[processor_control] == qp21_released && registers[boot_control] == 0
                                   : registers[module_pins] == module_powered && registers[transmitter_disable] == 0;
    if (!runs || !chip.own<Module>().read(Module::identity_address, 0, {})) return 0;
    if (negotiates_1g || registers[pma_type] == type_1g) return at_1g;
    return when(kind == qp21 || registers[pma_type] == type_10g, at_10g);
}

uint32_t ExternalPhy::backplane_speeds() {
    if (!restarted || !has(an_control, autoneg)) return when(registers[pma_type] == type_backplane, at_10g);
    return when(has(an_offer, offers_10g_kr), at_10g) | when(has(an(offer_2500m), 1), at_2500m) |
           when(has(an_offer, offers_1g), at_1g);
}

uint32_t ExternalPhy::gigabit_speeds() {
    constexpr uint32_t power_down = 0x800, crossover_when_forced = 0x8207;
    constexpr uint32_t any_1g = 0x300, any_100m = 0x180, any_10m = 0x60; // for full and half duplex
    if (has(mii_control, power_down)) return 0;
    if (!has(mii_control, autoneg))
        return when(has(auxiliary, crossover_when_forced), forced_by(registers[mii_control]));
    if (!restarted) return 0;

    return when(registers[mii_1g_offer] & any_1g, at_1g) | when(registers[mii_offer] & any_100m, at_100m) |
           when(registers[mii_offer] & any_10m, at_10m);
}

uint32_t ExternalPhy::serdes_speeds() {
    constexpr uint32_t asserted_resets = 0xA5A8, sgmii = 8, forced_10g = 0x14;
    if (chip.registers.stored(asserted_resets) != 0) return 0;
    if ((registers[own(forced_speed)] & speed_code) == forced_10g) return at_10g;
    if (!restarted) return when(has(own(fiber_control), sgmii), forced_by(registers[own(combo_control)]));
    if (!has(own(cl73_control), autoneg)) return at_1g | when(has(own(offer_2500m), 1), at_2500m);
    return when(has(own(cl73_offer), offers_10g_kx4), at_10g) | when(has(own(cl73_offer), offers_1g), at_1g);
}

uint32_t ExternalPhy::loomcore_speeds() {
    constexpr uint32_t lane_reset = pcs(0x8345), held = 0xC000, receiver_control = pcs(0x821E), stopped = 0x8000;
    constexpr uint32_t xfi = 5, sfi = 9, auto_detect = 0x10;
    if (registers[lane_reset] & held || has(receiver_control, stopped)) return 0;

    const uint32_t forced = registers[pcs(forced_speed)] & speed_code, control = registers[pcs(combo_control)];
    if (forced == xfi || forced == sfi) return at_10g;
    if (!has(pcs(fiber_control), auto_detect)) return backplane_speeds();
    return control & autoneg ? at_1g | at_100m | at_10m : forced_by(control);
}

uint32_t ExternalPhy::speeds() {
    switch (kind) {
    case qp31: return when(powered && out_of_reset, backplane_speeds());
    case sfx7101: return when(powered && restarted, at_10g);
    case qp4xx: return 0; // the drivers of a QP4xx never read its link
    case qg51se: return gigabit_speeds();
    case serdes: return serdes_speeds();
    case loomcore: return loomcore_speeds();
    default: return optical_speeds();
    }
}

// Returns the bit that stands for the link's speed, or 0 if there is no link.
uint32_t ExternalPhy::link() {
    const uint32_t own_speeds = speeds();
    for (const Speed& speed : all_speeds) {
        if (own_speeds & speed.bit && line_carries(chip.faults, speed.mbps)) return speed.bit;
    }
    return 0;
}

// Returns the bits by which a register reports the link's speed. A QP31 of the first revision reports a link below 10
// Gbit/s late, because its XAUI side, which leads to the MAC, must be ready first.
uint32_t ExternalPhy::link_by_speed() {
    constexpr uint32_t xaui_waits = 0xE000, xaui_follows = 0x6000;
    const uint32_t up = link();
    const bool is_late = kind == qp31 && registers[chip_revision] == 0 && up & (at_1g | at_2500m);
    if (is_late && !has_passed(restarted, xaui_ready))
        return has_passed(restarted, xaui_busy) ? xaui_follows : xaui_waits;
    return when(up == at_10g, 4) | when(up == at_2500m, 2) | when(up == at_1g, 1);
}

// Returns the status bits that the PHY computes for a register. read() adds these bits to the value that is stored in
// the register.
uint32_t ExternalPhy::status(uint32_t reg) {
    const uint32_t up = link(), lane = registers[lane_address] & 3;
    const Speed& speed = fastest(up);
    switch (reg) {
    case pma_status: return when(up, 4);
    case signal_detect: return when(up, 1);
    case optical_status: return when(up, 0x200);
    case pcs_status: return when(up == at_10g, 1);
    case cl37_status: return when(up == at_1g, 2);
    case speed_status: return link_by_speed();
    case xaui_status: return when(has_passed(restarted, xaui_ready), 0x8000);
    case firmware_version: return when(kind == qp12 && has_passed(reset, boot_time), 1);
    case memory_status: return when(has_passed(commanded, command_time), 1);
    case module_pins: return when(registers[reg] == module_powered, 0x100);
    case mii_summary: return when(up, (has(mii_control, 0x100) ? speed.copper_full : speed.copper_half) << 8 | 4);
    case general_status: return when(up, speed.serdes_code << 8 | 0xC);
    case lane_links: return when(up, 1u << lane);
    case lane_speeds:
    case lane_speeds + 1: return when(reg == lane_speeds + lane / 2, speed.serdes_code << 8 * (lane % 2));
    default: return 0;
    }
}

uint16_t& ExternalPhy::stored(uint8_t device, uint16_t number) { return registers[at(device, number)]; }

uint16_t ExternalPhy::read(uint8_t device, uint16_t number) {
    const uint32_t reg = at(device, number);
    uint16_t& value = registers[reg];
    if ((reg == pma_control || reg == mii_control) && has_passed(reset, reset_time)) value &= resetting - 1;
    // After the driver has read that the transfer is complete, the register reads as 0, which means idle.
    if (reg == wire_control && value == wire_complete) return std::exchange(value, 0);
    return static_cast<uint16_t>(value | status(reg));
}

void ExternalPhy::write(uint8_t device, uint16_t number, uint16_t value) {
    constexpr uint16_t qp21_fetch = 0x2C0F, qp21_buffer = 0xC820, qp22_fetch = 0x8002;
    const uint32_t reg = at(device, number);
    registers[reg] = value;
    if ((reg == pma_control || reg == mii_control) && value & resetting) reset = chip.clock.now();
    if ((number == cl73_control || number == combo_control) && value & restart) restarted = chip.clock.now();
    if (reg == memory_command) run_memory_command(value);
    if (reg != wire_control) return;

    if (kind == qp21 && value == qp21_fetch) fetch_from_module(registers[wire_count] >> 8u, qp21_buffer);
    if (kind == qp22 && value == qp22_fetch) fetch_from_module(registers[wire_device] >> 8u, registers[wire_buffer]);
}

void ExternalPhy::drive(uint32_t pin, bool level) {
    constexpr uint32_t reset_pin = 1, power_pin = 2;
    if (pin == reset_pin) out_of_reset = level;
    if (pin == power_pin) powered = level;
}

}
