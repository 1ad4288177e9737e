#include "adapter/parts/external_phy.h"
#include "adapter/chip.h"
#include "adapter/parts/module.h"
#include "adapter/parts/port_macro.h"
#include "adapter/serdes/core.h"
#include <utility>

namespace adapter {

namespace {

constexpr uint32_t at(uint8_t device, uint32_t number) { return uint32_t{device} << 16 | number; }
constexpr uint32_t mii(uint32_t number) { return at(PortMacro::clause22, number); }
constexpr uint32_t own(uint32_t number) { return at(ExternalPhy::serdes_device, number); }

constexpr uint32_t pma_control = at(1, 0), pma_type = at(1, 7), an_control = at(7, 0), an_offer = at(7, 0x11);
constexpr uint32_t cl37_control = at(7, 0xFFE0), module_pins = at(1, 0xC80E);
constexpr uint32_t wire_control = at(1, 0x8000), wire_count = at(1, 0x8002), wire_address = at(1, 0x8003);
constexpr uint32_t wire_buffer = at(1, 0x8004), wire_device = at(1, 0x8005);
constexpr uint32_t memory_command = at(1, 0xA817), address_low = at(1, 0xA819), address_high = at(1, 0xA81A);
constexpr uint32_t data_low = at(1, 0xA81B), data_high = at(1, 0xA81C);

constexpr uint16_t resetting = 0x8000, autoneg = 0x1000, restart = 0x200; // in a control register
constexpr uint16_t wire_complete = 4, wire_failed = 0xC, module_powered = 0x10;
constexpr uint16_t type_1g = 0xD, type_10g = 8, type_backplane = 0xB;

// How long things take, in microseconds.
constexpr uint64_t reset_time = 2000, boot_time = 30'000, command_time = 100, xaui_busy = 6000, xaui_ready = 12'000;

// Bits of a set of speeds, and each of them as the status registers tell it.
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

uint32_t forced_by(uint32_t control) { return control & 0x2000 ? at_100m : control & 0x40 ? at_1g : at_10m; }

}

bool ExternalPhy::has_passed(moment since, uint64_t us) { return since && chip.clock.now() >= *since + 1000 * us; }

void ExternalPhy::fetch_from_module(uint32_t page, uint32_t buffer) {
    std::vector<uint8_t> bytes(registers[wire_count] & 0xFF);
    const bool answered = chip.own<Module>().read(page, registers[wire_address], bytes);
    registers[wire_control] = answered ? wire_complete : wire_failed;
    for (const uint8_t byte : bytes) registers[at(1, buffer++)] = byte;
}

// A QP4xx's processor puts its version into its first word when it is asked to.
void ExternalPhy::run_memory_command(uint16_t command) {
    constexpr uint16_t put = 9, get = 10;
    const uint32_t address = uint32_t{registers[address_high]} << 16 | registers[address_low];
    commanded = chip.clock.now();
    if (command == put) version_asked = address == 0xC2000014 && registers[data_high] == 0x300;
    if (command != get || address != 0xC2000000 || !version_asked) return;

    registers[data_high] = 0x0001;
    registers[data_low] = 0x0203;
}

uint32_t ExternalPhy::optical_speeds() {
    const bool negotiates_1g = restarted && has(cl37_control, autoneg);
    if (kind == qp11) return when(powered && has(at(1, 0xCA0A), 0x8288) && has(at(1, 0xCA09), 0x100), at_10g);
    if (kind == qp12) {
        if (!powered || !has_passed(reset, boot_time)) return 0;
        return negotiates_1g ? when(has(an_offer, 0x20), at_1g) : when(has(at(1, 0xC808), 0x400), at_10g);
    }
    const bool runs = kind == qp21 ? registers[at(1, 0xCA10)] == 0x188 && registers[at(1, 0xCA85)] == 0
                                   : registers[module_pins] == module_powered && registers[at(1, 9)] == 0;
    if (!runs || !chip.own<Module>().read(Module::identity_address, 0, {})) return 0;
    if (negotiates_1g || registers[pma_type] == type_1g) return at_1g;
    return when(kind == qp21 || registers[pma_type] == type_10g, at_10g);
}

uint32_t ExternalPhy::backplane_speeds() {
    if (!restarted || !has(an_control, autoneg)) return when(registers[pma_type] == type_backplane, at_10g);
    return when(has(an_offer, 0x80), at_10g) | when(has(at(7, 0x8329), 1), at_2500m) | when(has(an_offer, 0x20), at_1g);
}

uint32_t ExternalPhy::gigabit_speeds() {
    constexpr uint32_t power_down = 0x800, crossover_when_forced = 0x8207;
    if (has(mii(0), power_down)) return 0;
    if (!has(mii(0), autoneg)) return when(has(mii(0x18), crossover_when_forced), forced_by(registers[mii(0)]));
    return when(restarted.has_value(), when(registers[mii(9)] & 0x300, at_1g) |
                                           when(registers[mii(4)] & 0x180, at_100m) |
                                           when(registers[mii(4)] & 0x60, at_10m));
}

uint32_t ExternalPhy::serdes_speeds() {
    constexpr uint32_t asserted_resets = 0xA5A8, sgmii = 8;
    if (chip.registers.stored(asserted_resets) != 0) return 0;
    if ((registers[own(0x8308)] & 0x1F) == 0x14) return at_10g;
    if (!restarted) return when(has(own(0x8300), sgmii), forced_by(registers[own(0xFFE0)]));
    if (!has(own(0), autoneg)) return at_1g | when(has(own(0x8329), 1), at_2500m);
    return when(has(own(0x11), 0x40), at_10g) | when(has(own(0x11), 0x20), at_1g);
}

uint32_t ExternalPhy::loomcore_speeds() {
    constexpr uint32_t held = 0xC000, receiver_stopped = 0x8000, xfi = 5, sfi = 9, auto_detect = 0x10;
    if (registers[at(3, 0x8345)] & held || has(at(3, 0x821E), receiver_stopped)) return 0;
    if (const uint32_t forced = registers[at(3, 0x8308)] & 0x1F; forced == xfi || forced == sfi) return at_10g;
    if (!has(at(3, 0x8300), auto_detect)) return backplane_speeds();
    return has(at(3, 0xFFE0), autoneg) ? at_1g | at_100m | at_10m : forced_by(registers[at(3, 0xFFE0)]);
}

uint32_t ExternalPhy::speeds() {
    switch (kind) {
    case qp31: return when(powered && out_of_reset, backplane_speeds());
    case sfx7101: return when(powered && restarted, at_10g);
    case qp4xx: return 0; // nobody asks
    case qg51se: return gigabit_speeds();
    case serdes: return serdes_speeds();
    case loomcore: return loomcore_speeds();
    default: return optical_speeds();
    }
}

// The bit of its speed; 0: there is none.
uint32_t ExternalPhy::link() {
    const uint32_t* const most = chip.faults.find(fault::partner);
    const uint32_t possible = when(!chip.faults.find(fault::unplugged), speeds());
    for (const Speed& speed : all_speeds) {
        if (possible & speed.bit && (!most || speed.mbps <= *most)) return speed.bit;
    }
    return 0;
}

// A QP31 of the first revision shows a link below 10G only when its XAUI side has followed.
uint32_t ExternalPhy::link_by_speed() {
    const uint32_t up = link();
    const bool is_late = kind == qp31 && registers[at(1, 0xC801)] == 0 && up & (at_1g | at_2500m);
    if (is_late && !has_passed(restarted, xaui_ready)) return has_passed(restarted, xaui_busy) ? 0x6000 : 0xE000;
    return when(up == at_10g, 4) | when(up == at_2500m, 2) | when(up == at_1g, 1);
}

// What a register shows beside the bits that are stored.
uint32_t ExternalPhy::status(uint32_t reg) {
    const uint32_t up = link(), lane = registers[own(0xFFDE)] & 3;
    const Speed& speed = fastest(up);
    switch (reg) {
    case at(1, 1): return when(up, 4);
    case at(1, 0xA): return when(up, 1);
    case at(1, 0xC809): return when(up, 0x200);
    case at(3, 0x20): return when(up == at_10g, 1);
    case at(7, 0x8304): return when(up == at_1g, 2);
    case at(1, 0xC820): return link_by_speed();
    case at(1, 0xC841): return when(has_passed(restarted, xaui_ready), 0x8000);
    case at(1, 0xCA19): return when(kind == qp12 && has_passed(reset, boot_time), 1);
    case at(1, 0xA818): return when(has_passed(commanded, command_time), 1);
    case module_pins: return when(registers[reg] == module_powered, 0x100);
    case mii(0x19): return when(up, (has(mii(0), 0x100) ? speed.copper_full : speed.copper_half) << 8 | 4);
    case own(0x812B): return when(up, speed.serdes_code << 8 | 0xC);
    case at(3, 0x81D1): return when(up, 1u << lane);
    case at(3, 0x81D2):
    case at(3, 0x81D3): return when(reg == at(3, 0x81D2 + lane / 2), speed.serdes_code << 8 * (lane % 2));
    default: return 0;
    }
}

uint16_t& ExternalPhy::stored(uint8_t device, uint16_t number) { return registers[at(device, number)]; }

uint16_t ExternalPhy::read(uint8_t device, uint16_t number) {
    const uint32_t reg = at(device, number);
    uint16_t& value = registers[reg];
    if ((reg == pma_control || reg == mii(0)) && has_passed(reset, reset_time)) value &= resetting - 1;
    if (reg == wire_control && value == wire_complete) return std::exchange(value, 0); // idle from then on
    return static_cast<uint16_t>(value | status(reg));
}

void ExternalPhy::write(uint8_t device, uint16_t number, uint16_t value) {
    constexpr uint16_t qp21_fetch = 0x2C0F, qp21_buffer = 0xC820, qp22_fetch = 0x8002;
    const uint32_t reg = at(device, number);
    registers[reg] = value;
    if ((reg == pma_control || reg == mii(0)) && value & resetting) reset = chip.clock.now();
    if ((number == 0 || number == 0xFFE0) && value & restart) restarted = chip.clock.now();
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
