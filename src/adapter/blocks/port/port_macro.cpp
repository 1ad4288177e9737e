// How the host accesses the port macro: through its command block, and through the MII controllers for external PHYs.
#include "adapter/parts/port_macro.h"
#include "adapter/chip.h"
#include "formats/bits.h"
#include <utility>

namespace adapter {

namespace {

constexpr uint32_t arbiter = 0x250000, command = 0x250004, status = 0x250008;
constexpr uint32_t address_word = 0x25000C, data_in = 0x250010, data_out = 0x250014;
constexpr uint32_t request = 2, withdraw = 0x200, granted = 0x20000, done = 2;
constexpr uint32_t mdio_command = 0x1001, memory_command = 1;
constexpr uint32_t reset_register = 1 << 25 | 0x214 << 8, reset_all = 24;
// A MAC is looped back if all bits of mac_looped are set in mac_control, and mac_in_reset isn't. The bits of mac_looped
// switch on the loopback, sending and receiving.
constexpr uint32_t mac_control = 0x600, mac_looped = 0x7, mac_in_reset = 0x40;

constexpr uint32_t mii_command = 0x4010220, mii_control = 0x4010228;
constexpr uint32_t mii_start = 1 << 29, mii_clause45 = 8, phy_bus = 7;
constexpr uint32_t emac_command = 0x40500AC, emac_mode = 0x40500B4, emac_clause45 = 1u << 31;

// The command block. A command doesn't say whether it reads or writes: that depends on the data register which the host
// uses next. The host should first ask the arbiter for access. But the block also works without that, because the
// arbiter only keeps several users from disturbing each other.
class CommandBlock {
public:
    explicit CommandBlock(Chip& chip) : bus(chip.registers), macro(chip.own<PortMacro>()), ports(chip.ports) {}

    void select(uint32_t word) {
        address = word;
        written = taken = 0;
        const uint32_t what = bus.stored(command);
        const bool of_core = what == mdio_command && address >> 26 <= 1;
        target = of_core ? core : what & memory_command ? memory : registers;
    }

    void write(uint32_t word) {
        const uint32_t place = written++;
        switch (target) {
        case registers: return write_register(place % 2, word);
        case core: return write_request(place % 4, word);
        case memory: memories[{address, place}] = word;
        }
    }

    uint32_t read() {
        const uint32_t place = taken++;
        if (target == core) return place % 4 == 1 ? reply : 0;
        if (target == memory) return memories[{address, place}];
        return static_cast<uint32_t>(macro.registers[address] >> 32 * (place % 2));
    }

private:
    // A register has 64 bits. It changes when the host has written the second half.
    void write_register(uint32_t half, uint32_t word) {
        words[half] = word;
        if (half == 0) return;

        macro.registers[address] = uint64_t{words[1]} << 32 | words[0];
        if (address == reset_register && words[0] == reset_all) reset();
        if (const uint8_t port = address & 0xFF; address >> 8 == mac_control && port < ports.size())
            ports[port].mac_looped = (words[0] & (mac_looped | mac_in_reset)) == mac_looped;
        macro.written();
    }

    void reset() {
        macro.core.reset();
        macro.reset_phys();
        for (Port& port : ports) {
            port.firmware_speeds = 0;
            port.phy_looped = false;
        }
    }

    void write_request(uint32_t place, uint32_t word) {
        words[place] = word;
        if (place < 3) return;

        constexpr formats::field lanes{16, 3}, phy{19, 5}, pll{24, 2}, device{27, 5}, value{48, 16}, writes{64, 1};
        const auto of = [&](formats::field where) { return static_cast<uint8_t>(formats::get(words, where)); };
        const PortMacro::CoreAddress at = {of(phy), of(device), of(pll), of(lanes), static_cast<uint16_t>(words[0])};
        if (!of(writes)) {
            reply = macro.core.read(at);
            return;
        }
        macro.core.write(at, static_cast<uint16_t>(formats::get(words, value)));
        macro.written();
    }

    Bus& bus;
    PortMacro& macro;
    std::array<Port, 4>& ports;
    enum { registers, core, memory } target = registers;
    uint32_t address = 0, written = 0, taken = 0, words[4] = {}, reply = 0;
    std::map<std::pair<uint32_t, uint32_t>, uint32_t> memories; // by address word, and number of the 32-bit word
};

// The two MII controllers, which access the same PHYs. Each access is complete immediately. The controller in the EMAC
// shows the result in its register at the first read. The port macro's controller shows the result only when its
// register is read a second time.
class MiiControllers {
public:
    explicit MiiControllers(Chip& chip) : bus(chip.registers), macro(chip.own<PortMacro>()) {}

    void run(uint32_t cycle) {
        const uint32_t control = bus.stored(mii_control);
        bus.stored(mii_command) = cycle & ~mii_start;
        result = carry_out(cycle, {.clause45 = (control & mii_clause45) != 0, .connected = control >> 12 == phy_bus});
    }
    uint32_t read() { return std::exchange(bus.stored(mii_command), result); }

    uint32_t run_in_emac(uint32_t cycle) {
        const bool clause45 = bus.stored(emac_mode) & emac_clause45;
        return carry_out(cycle, {.clause45 = clause45, .read = clause45 ? 3u : 2u});
    }

private:
    struct Mode {
        bool clause45, connected = true;
        uint32_t read = 2; // the code of a read
    };

    uint32_t carry_out(uint32_t cycle, Mode mode) {
        enum { set_address, write };
        if (!(cycle & mii_start)) return cycle;

        const uint32_t operation = cycle >> 26 & 3;
        const uint8_t address = cycle >> 21 & 31, part = cycle >> 16 & 31;
        const auto phy = mode.connected ? macro.phys.find(address) : macro.phys.end();
        auto data = static_cast<uint16_t>(cycle);

        uint16_t& chosen = chosen_register[address][part];
        const uint8_t device = mode.clause45 ? part : PortMacro::clause22;
        const uint16_t reg = mode.clause45 ? chosen : part;
        if (operation == set_address && mode.clause45) chosen = data;
        if (operation == write && phy != macro.phys.end()) {
            phy->second.write(device, reg, data);
            macro.written();
        }
        if (operation == mode.read) data = phy != macro.phys.end() ? phy->second.read(device, reg) : 0xFFFF;
        return (cycle & ~mii_start & 0xFFFF0000) | data;
    }

    Bus& bus;
    PortMacro& macro;
    uint32_t result = 0;
    uint16_t chosen_register[32][32] = {}; // by PHY and MDIO device
};

}

void add_port_macro(Chip& chip) {
    Bus& bus = chip.registers;
    CommandBlock& block = chip.own<CommandBlock>();
    MiiControllers& mii = chip.own<MiiControllers>();

    bus.claim(arbiter, 4, {}, [&bus](uint32_t address, uint32_t value) {
        if (value & request) bus.stored(address) = granted;
        if (value & withdraw) bus.stored(address) = 0;
    });
    bus.claim(status, 4, [](uint32_t) { return done; });
    bus.claim(address_word, 4, {},
              [&](uint32_t address, uint32_t value) { block.select(bus.stored(address) = value); });
    bus.claim(data_in, 4, {}, [&](uint32_t address, uint32_t value) { block.write(bus.stored(address) = value); });
    bus.claim(data_out, 4, [&block](uint32_t) { return block.read(); });
    bus.claim(
        mii_command, 4, [&mii](uint32_t) { return mii.read(); }, [&mii](uint32_t, uint32_t cycle) { mii.run(cycle); });
    bus.claim(emac_command, 4, {},
              [&](uint32_t address, uint32_t value) { bus.stored(address) = mii.run_in_emac(value); });
    bus.stored(emac_mode) = emac_clause45;
}

}
