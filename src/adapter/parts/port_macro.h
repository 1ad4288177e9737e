// The port macro as other blocks see it, by chip.own<PortMacro>(): its registers, and the places where a SerDes
// core and external PHYs hang on it.
#pragma once
#include <array>
#include <cstdint>
#include <functional>
#include <map>
#include <span>

namespace adapter {

struct PortMacro {
    // A register of the SerDes core, as an MDIO request names it.
    struct CoreAddress {
        uint8_t phy, device, pll;
        uint8_t lanes; // 0 to 3: that lane; 4: lanes 0 and 1; 5: lanes 2 and 3; 6: all
        uint16_t reg;
    };
    struct Core {
        std::function<uint16_t(CoreAddress)> read = [](CoreAddress) { return uint16_t{0xFFFF}; };
        std::function<void(CoreAddress, uint16_t value)> write = [](CoreAddress, uint16_t) {};
        std::function<void()> reset = [] {}; // with the whole macro
    };

    static constexpr uint8_t clause22 = 0xFF; // in place of a device of clause 45
    struct Phy {
        std::function<uint16_t(uint8_t device, uint16_t reg)> read;
        std::function<void(uint8_t device, uint16_t reg, uint16_t value)> write;
    };

    uint64_t& of_port(uint8_t port, uint16_t number) { return registers[uint32_t{number} << 8 | port]; }
    uint64_t& global(uint16_t number) { return registers[1u << 25 | uint32_t{number} << 8]; }

    // The MAC's counters are a port's registers 0 to 111. FRAME is without its CRC, which counts all the same.
    void count_sent(uint8_t port, std::span<const uint8_t> frame, bool good_crc = true);
    void count_received(uint8_t port, std::span<const uint8_t> frame, bool good_crc = true);

    std::map<uint32_t, uint64_t> registers; // by address word
    Core core;
    std::map<uint8_t, Phy> phys; // on MII bus 7, by address; where there is none, all reads as ones
    std::function<void()> reset_phys = [] {};
    std::function<void()> written = [] {};                 // a register of the macro, the core or a PHY has been
    std::array<std::function<uint32_t()>, 4> copper_speed; // of a port whose PHY negotiates for it, in Mb/s
};

}
