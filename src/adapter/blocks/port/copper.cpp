// The external PHYs that the NVRAM's configuration lists. When the port macro is reset, these PHYs return to their
// state at power-on.
#include "adapter/chip.h"
#include "adapter/nvram/configuration.h"
#include "adapter/parts/cable.h"
#include "adapter/parts/phy_registers.h"
#include "adapter/parts/rising_link.h"
#include "formats/bytes.h"

namespace adapter {

namespace {

using namespace phy;

enum Type : uint8_t { none = 0, qp456 = 1, qp456_as_second = 2, qp488e = 3, qp494 = 4, gigabit = 7 };

constexpr uint32_t vendor(uint32_t number) { return at(30, number); }

constexpr uint32_t pcs_control = pcs(0), offer_10g = an(0x20), offer_1g = an(0xFFE9), partner_pause = an(0xFFE5);
constexpr uint32_t link_status = vendor(0x400D), broadcast_mode = vendor(0x4117);
constexpr uint32_t mailbox_command = vendor(0x4005), mailbox_status = vendor(0x4037), mailbox_word = vendor(0x4038);
constexpr uint32_t expansion_index = mii(30), expansion_data = mii(31);

// An external PHY for copper cables. A 10GBASE-T PHY does nothing until the driver has loaded firmware into it and
// started this firmware. The PHY accepts any bytes as its firmware. A gigabit PHY only stores what is written to its
// registers, and has no influence on the port's link.
class Phy {
public:
    Phy(Type kind, Chip& chip, Port& served) : type(kind), faults(chip.faults), port(served), link(chip) {}

    uint16_t read(uint32_t reg) {
        constexpr uint16_t running = 0x2040, up_at_10g = 0x2018, up_at_1g = 0x2012, both_ways = 0x0C00;
        switch (reg) {
        case pma_control: return runs ? running : resetting;
        case link_status: return speed() == 10000 ? up_at_10g : speed() == 1000 ? up_at_1g : 0;
        case partner_pause: return speed() != 0 ? both_ways : 0;
        default: return stored(reg);
        }
    }

    void write(uint32_t reg, uint16_t value) {
        stored(reg) = value;
        follow_boot(reg, value);
        if (!runs) return;

        if (reg == mailbox_command) obey(value);
        if (reg == pcs_control) port.phy_looped = value & looped;
        if (reg == cl37_control && value & restart) negotiate();
    }

    bool hears_broadcasts() { return !runs && (type == qp494 || stored(broadcast_mode) != 0); }

    uint32_t speed() { return link.follow(allowed_speed(), port.phy_looped); }

private:
    uint32_t allowed_speed() const {
        if (runs && offers_10g && line_carries(faults, 10000)) return 10000;
        return runs && offers_1g && line_carries(faults, 1000) ? 1000 : 0;
    }

    uint16_t& stored(uint32_t reg) {
        return reg == expansion_data ? expansions[registers[expansion_index]] : registers[reg];
    }

    // Notices when the driver loads and starts the PHY's firmware. On a QP494, the driver starts the firmware by
    // writing a word into the PHY's memory. On the other PHYs, it starts the firmware by a reset.
    void follow_boot(uint32_t reg, uint16_t value) {
        constexpr uint16_t processor_control = 0xF000, go = 0x20;
        if (reg == data_low && stored(memory_command) == put_burst) has_firmware = true;
        if (type != qp494 && reg == pma_control && value & resetting) runs = has_firmware;
        if (type == qp494 && reg == memory_command && value == put_word && stored(address_high) == processor_control)
            runs = has_firmware && stored(data_low) == go;
    }

    void negotiate() {
        constexpr uint16_t full_duplex_10g = 0x1000, any_duplex_1g = 0x300;
        offers_10g = stored(offer_10g) & full_duplex_10g;
        offers_1g = stored(offer_1g) & any_duplex_1g;
        stored(cl37_control) &= static_cast<uint16_t>(~restart);
    }

    void obey(uint16_t command) {
        constexpr uint16_t get_eee = 0x8008, set_eee = 0x8009, passed = 4;
        if (command == set_eee) eee_mode = stored(mailbox_word);
        if (command == get_eee) stored(mailbox_word) = eee_mode;
        stored(mailbox_status) = passed;
    }

    Type type;
    const Faults& faults;
    Port& port;
    RisingLink link;
    std::map<uint32_t, uint16_t> registers, expansions;
    bool has_firmware = false, runs = false, offers_10g = false, offers_1g = false;
    uint16_t eee_mode = 0;
};

struct Named {
    Type type = none;
    uint8_t address = 0;
};

Named named_for(const Nvram& nvram, uint8_t port) {
    constexpr uint32_t uses_second_type = 0x200; // a bit of the port mode
    const nvm_dir_entry_t *shared = nvram.find_item(NVM_TYPE_SCFG, 0), *own = nvram.find_item(NVM_TYPE_PCFG, port);
    if (!own) return {};

    const auto byte = [&](size_t offset) { return formats::get<uint8_t>(nvram.data(*own), offset); };
    const bool second = shared && formats::get<uint32_t>(nvram.data(*shared), in_shared::port_mode) & uses_second_type;
    const uint8_t code = byte(second ? in_port::second_phy_type : in_port::phy_type);
    const uint8_t address = byte(in_port::phy_address) & 31;
    if (code == qp488e || code == qp494 || code == gigabit) return {Type{code}, address};
    return {code == (second ? qp456_as_second : qp456) ? qp456 : none, address};
}

class Phys {
public:
    explicit Phys(Chip& board) : chip(board), macro(board.own<PortMacro>()) {}

    void power_on() {
        for (const auto& [address, unused] : phys) macro.phys.erase(address);
        phys.clear();
        for (uint8_t port = 0; port < chip.ports.size(); ++port) {
            const auto [type, address] = named_for(chip.nvram, port);
            macro.copper_speed[port] = nullptr;
            if (type == none) continue;

            Phy& added = add(type, address, port);
            if (type != gigabit) macro.copper_speed[port] = [&added] { return added.speed(); };
        }
        for (uint8_t port = 0; port < chip.ports.size(); ++port) {
            if (macro.copper_speed[port]) fill_package(named_for(chip.nvram, port));
        }
        if (!phys.empty()) connect(broadcast);
    }

private:
    static constexpr uint8_t broadcast = 0;

    Phy& add(Type type, uint8_t address, uint8_t port) {
        connect(address);
        return phys.try_emplace(address, type, chip, chip.ports[port]).first->second;
    }

    // Adds the PHY ONE and the other PHYs in the same component. 10GBASE-T PHYs are built in components of four, even
    // if the board doesn't use all of them.
    void fill_package(Named one) {
        for (uint8_t i = 0; i < chip.ports.size(); ++i) add(one.type, static_cast<uint8_t>((one.address & ~1) + i), i);
    }

    void connect(uint8_t address) {
        macro.phys[address] = {
            .read = [this, address](uint8_t device, uint16_t reg) -> uint16_t {
                const auto found = phys.find(address);
                return found != phys.end() ? found->second.read(at(device, reg)) : 0xFFFF;
            },
            .write =
                [this, address](uint8_t device, uint16_t reg, uint16_t value) {
                    for (auto& [own, each] : phys) {
                        if (own == address || (address == broadcast && device == 1 && each.hears_broadcasts()))
                            each.write(at(device, reg), value);
                    }
                },
        };
    }

    Chip& chip;
    PortMacro& macro;
    std::map<uint8_t, Phy> phys; // by address
};

}

void add_copper(Chip& chip) {
    Phys& phys = chip.own<Phys>();
    phys.power_on();
    chip.own<PortMacro>().reset_phys = [&phys] { phys.power_on(); };
}

}
