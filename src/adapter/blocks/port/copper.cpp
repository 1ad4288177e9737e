// The external PHYs that the NVRAM names. A reset of the port macro finds them as at power-on.
#include "adapter/chip.h"
#include "adapter/parts/port_macro.h"
#include "adapter/serdes/core.h"
#include "formats/bytes.h"

namespace adapter {

namespace {

enum Type : uint8_t { none = 0, qp456 = 1, qp488e = 3, qp494 = 4, gigabit = 7 };

constexpr uint32_t at(uint8_t device, uint16_t reg) { return uint32_t{device} << 16 | reg; }

constexpr uint32_t pma_control = at(1, 0), pcs_control = at(3, 0);
constexpr uint32_t memory_command = at(1, 0xA817), address_high = at(1, 0xA81A), data_low = at(1, 0xA81B);
constexpr uint32_t an_control = at(7, 0xFFE0), offer_10g = at(7, 0x20), offer_1g = at(7, 0xFFE9);
constexpr uint32_t partner_pause = at(7, 0xFFE5), link_status = at(30, 0x400D), broadcast_mode = at(30, 0x4117);
constexpr uint32_t mailbox_command = at(30, 0x4005), mailbox_status = at(30, 0x4037), mailbox_word = at(30, 0x4038);
constexpr uint32_t expansion_index = at(PortMacro::clause22, 30), expansion_data = at(PortMacro::clause22, 31);

// A 10GBASE-T PHY does nothing until it has been given firmware, of any bytes, and started. The gigabit one is
// storage, and passes the SerDes's link through.
class Phy {
public:
    Phy(Type kind, const Faults& board, Port& served) : type(kind), faults(board), port(served) {}

    uint16_t read(uint32_t reg) {
        switch (reg) {
        case pma_control: return runs ? 0x2040 : 0x8000;
        case link_status: return speed() == 10000 ? 0x2018 : speed() == 1000 ? 0x2012 : 0;
        case partner_pause: return speed() != 0 ? 0x0C00 : 0;
        default: return stored(reg);
        }
    }

    void write(uint32_t reg, uint16_t value) {
        constexpr uint16_t burst = 56, one_word = 9, restart = 0x200;
        stored(reg) = value;
        if (reg == data_low && stored(memory_command) == burst) has_firmware = true;
        if (reg == pma_control && value & 0x8000 && type != qp494) runs = has_firmware;
        if (reg == memory_command && value == one_word && stored(address_high) == 0xF000 && type == qp494)
            runs = has_firmware && stored(data_low) == 0x20;
        if (!runs) return;

        if (reg == mailbox_command) obey(value);
        if (reg == pcs_control) port.set_loopback(Port::Loopback::phy, value & 0x4000);
        if (reg == an_control && value & restart) {
            offers_10g = stored(offer_10g) & 0x1000;
            offers_1g = stored(offer_1g) & 0x300;
            stored(reg) &= static_cast<uint16_t>(~restart);
        }
    }

    bool hears_broadcasts() { return !runs && (type == qp494 || stored(broadcast_mode) != 0); }

    uint32_t speed() const {
        const uint32_t* const most = faults.find(fault::partner);
        if (!runs || faults.find(fault::unplugged)) return 0;
        if (offers_10g && (!most || *most >= 10000)) return 10000;
        return offers_1g && (!most || *most >= 1000) ? 1000 : 0;
    }

private:
    uint16_t& stored(uint32_t reg) {
        return reg == expansion_data ? expansions[registers[expansion_index]] : registers[reg];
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
    std::map<uint32_t, uint16_t> registers, expansions;
    bool has_firmware = false, runs = false, offers_10g = false, offers_1g = false;
    uint16_t eee_mode = 0;
};

struct Named {
    Type type = none;
    uint8_t address = 0;
};

Named named_for(const Nvram& nvram, uint8_t port) {
    constexpr size_t port_mode = 184, phy_type = 176, phy_address = 177, second_phy_type = 208;
    const nvm_dir_entry_t *shared = nvram.find_item(NVM_TYPE_SCFG, 0), *own = nvram.find_item(NVM_TYPE_PCFG, port);
    if (!own) return {};

    const auto byte = [&](size_t offset) { return formats::get<uint8_t>(nvram.data(*own), offset); };
    const bool second = shared && formats::get<uint32_t>(nvram.data(*shared), port_mode) & 0x200;
    const uint8_t code = byte(second ? second_phy_type : phy_type);
    const bool known = code == qp488e || code == qp494 || code == gigabit;
    return {known ? Type{code} : code == (second ? 2 : 1) ? qp456 : none, static_cast<uint8_t>(byte(phy_address) & 31)};
}

class Phys {
public:
    explicit Phys(Chip& board) : chip(board), macro(board.own<PortMacro>()) {}

    // The 10GBASE-T ones come four to a package, whether or not the ports use them.
    void power_on() {
        for (const auto& [address, phy] : phys) macro.phys.erase(address);
        phys.clear();
        for (uint8_t port = 0; port < chip.ports.size(); ++port) {
            const auto [type, address] = named_for(chip.nvram, port);
            macro.copper_speed[port] = nullptr;
            if (type == none) continue;

            Phy& phy = add(type, address, port);
            if (type != gigabit) macro.copper_speed[port] = [&phy] { return phy.speed(); };
        }
        for (uint8_t port = 0; port < chip.ports.size(); ++port) {
            const auto [type, address] = named_for(chip.nvram, port);
            for (uint8_t i = 0; i < chip.ports.size() && macro.copper_speed[port]; ++i)
                add(type, static_cast<uint8_t>((address & ~1) + i), i);
        }
        if (!phys.empty()) connect(broadcast);
    }

private:
    static constexpr uint8_t broadcast = 0;

    Phy& add(Type type, uint8_t address, uint8_t port) {
        connect(address);
        return phys.try_emplace(address, type, chip.faults, chip.ports[port]).first->second;
    }

    void connect(uint8_t address) {
        macro.phys[address] = {
            .read = [this, address](uint8_t device, uint16_t reg) -> uint16_t {
                const auto found = phys.find(address);
                return found != phys.end() ? found->second.read(at(device, reg)) : 0xFFFF;
            },
            .write =
                [this, address](uint8_t device, uint16_t reg, uint16_t value) {
                    for (auto& [own, phy] : phys) {
                        if (own == address || (address == broadcast && device == 1 && phy.hears_broadcasts()))
                            phy.write(at(device, reg), value);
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
