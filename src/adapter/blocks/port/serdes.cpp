// The SerDes core in the port macro, and the network links of the ports.
#include "adapter/chip.h"
#include "adapter/parts/cable.h"
#include "adapter/parts/port_macro.h"
#include "adapter/parts/rising_link.h"
#include "adapter/serdes/core.h"

namespace adapter {

namespace {

constexpr uint8_t mdio_address = 1;
constexpr uint32_t pll_status = 0x4010124, locked = 1; // of the PLL that makes the port macro's clock

struct Serdes : serdes::Core {
    explicit Serdes(Chip& chip)
        : Core(chip.model.chip == chip_cfg::skarrow ? serdes::qscf16 : serdes::qscf, chip.faults),
          links{RisingLink(chip), RisingLink(chip), RisingLink(chip), RisingLink(chip)} {
        follow_link = [this, &phys = chip.own<PortMacro>().copper_speed](uint8_t lane, uint32_t speed, bool looped) {
            // If there is an external PHY, the SerDes is connected to this PHY on the board, and the link between the
            // two is up immediately. Only the link between the PHY and the network cable needs time.
            const bool leads_to_phy = std::ranges::any_of(phys, [](const auto& phy) { return phy != nullptr; });
            return leads_to_phy ? speed : links[lane].follow(speed, looped);
        };
        micro.boot = [&chip](bool anew, const auto& answer) {
            chip.later(anew ? chip.duration(5'000'000, 80'000'000) : chip.duration(500'000, 8'000'000), answer);
        };
    }

    std::array<RisingLink, serdes::lane_count> links;
};

bool has_clock(Chip& chip) { return chip.registers.read(pll_status) & locked; }

uint16_t read(Chip& chip, Serdes& core, PortMacro::CoreAddress at) {
    if (!has_clock(chip)) return 0;
    return at.phy == mdio_address ? core.read(at.device, serdes::lanes_of_code(at.lanes).front(), at.reg) : 0xFFFF;
}

void write(Serdes& core, PortMacro::CoreAddress at, uint16_t value) {
    if (at.phy != mdio_address) return;
    for (const uint8_t lane : serdes::lanes_of_code(at.lanes)) core.write(at.device, lane, at.reg, value);
}

// Returns the highest speed that the port's link can have under the firmware. The SerDes registers don't matter here,
// because the firmware is trusted to set them correctly. If a cable connects two ports, both must allow the speed.
uint32_t allowed_by_firmware(const Chip& chip, uint8_t port) {
    const Port &line = chip.ports[port], &partner = chip.ports[other_end(port)];
    const bool looped = line.is_looped();
    const bool agrees = !looped && chip.faults.find(fault::cable) && partner.firmware_speeds != 0;
    const uint32_t speeds = line.firmware_speeds & (agrees ? partner.firmware_speeds : ~0u);
    uint32_t best = 0;
    for (size_t i = 0; i < std::size(port_mbps); ++i) {
        if (speeds >> i & 1 && (looped || line_carries(chip.faults, port_mbps[i]))) best = port_mbps[i];
    }
    return best;
}

uint32_t line_speed(Chip& chip, Serdes& core, RisingLink& firmware_link, uint8_t port) {
    const Port& line = chip.ports[port];
    const bool looped = line.is_looped();
    const uint32_t by_firmware = firmware_link.follow(allowed_by_firmware(chip, port), looped);
    if (line.firmware_speeds != 0) return by_firmware;

    const uint32_t speed = has_clock(chip) ? core.port_speed(port) : 0;
    const auto& copper = chip.own<PortMacro>().copper_speed[port];
    return !copper || copper() == speed ? speed : 0;
}

}

void add_serdes(Chip& chip) {
    Serdes& core = chip.own<Serdes>();
    chip.registers.claim(pll_status, 4, [](uint32_t) { return locked; });
    chip.own<PortMacro>().core = {
        .read = [&chip, &core](PortMacro::CoreAddress at) { return read(chip, core, at); },
        .write = [&core](PortMacro::CoreAddress at, uint16_t value) { write(core, at, value); },
        .reset = [&core] { core.reset(); },
    };
    for (uint8_t port = 0; port < chip.ports.size(); ++port) {
        chip.ports[port].line_speed = [&chip, &core, port, link = RisingLink(chip)]() mutable {
            return line_speed(chip, core, link, port);
        };
    }
    const auto follow_links = [&chip] {
        for (const Port& port : chip.ports) port.line_speed();
    };
    chip.own<PortMacro>().written = follow_links;
    chip.firmware.observe([follow_links](const Call&) { follow_links(); });
}

}
