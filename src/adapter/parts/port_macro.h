// The port macro is the part of the chip that holds the MACs and the SerDes core of all ports. This file declares what
// the other simulated parts of the chip use: the registers of the port macro, and the functions that connect it with
// the SerDes core and with external PHYs. chip.own<PortMacro>() returns the chip's only object of this class.
#pragma once
#include <array>
#include <cstdint>
#include <functional>
#include <map>
#include <span>

namespace adapter {

struct PortMacro {
    // The address of a register in the SerDes core, as a request on the MDIO bus gives it.
    struct CoreAddress {
        uint8_t phy, device, pll;
        uint8_t lanes; // 0 to 3: that lane; 4: lanes 0 and 1; 5: lanes 2 and 3; 6: all lanes
        uint16_t reg;
    };
    struct Core {
        std::function<uint16_t(CoreAddress)> read = [](CoreAddress) { return uint16_t{0xFFFF}; };
        std::function<void(CoreAddress, uint16_t value)> write = [](CoreAddress, uint16_t) {};
        std::function<void()> reset = [] {}; // called when the whole port macro is reset
    };

    static constexpr uint8_t clause22 = 0xFF; // stands for the device in accesses by clause 22, which has no devices
    struct Phy {
        std::function<uint16_t(uint8_t device, uint16_t reg)> read;
        std::function<void(uint8_t device, uint16_t reg, uint16_t value)> write;
    };

    uint64_t& of_port(uint8_t port, uint16_t number) { return registers[uint32_t{number} << 8 | port]; }
    uint64_t& global(uint16_t number) { return registers[1u << 25 | uint32_t{number} << 8]; }

    // These two functions add a frame to the counters of the port's MAC, which are its registers 0 to 111. FRAME
    // doesn't include the CRC, but the CRC's four bytes are counted too.
    void count_sent(uint8_t port, std::span<const uint8_t> frame, bool good_crc = true);
    void count_received(uint8_t port, std::span<const uint8_t> frame, bool good_crc = true);

    std::map<uint32_t, uint64_t> registers; // by register address, which of_port() and global() compute
    Core core;
    std::map<uint8_t, Phy> phys; // the external PHYs on the MII bus 7, by address
    std::function<void()> reset_phys = [] {};
    std::function<void()> written = [] {}; // called after each write to the macro, the core or a PHY
    // Returns the speed in Mbit/s that a port's 10GBASE-T PHY has negotiated. Null for a port without such a PHY.
    std::array<std::function<uint32_t()>, 4> copper_speed;
};

}
