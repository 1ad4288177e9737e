// The ways into the port macro: its command block, and the MII controller for the PHYs outside the chip.
#pragma once
#include "chip/lm_device.h"

namespace port {

inline constexpr uint32_t pm_control = 0x250000, pm_command = 0x250004, pm_status = 0x250008;
inline constexpr uint32_t pm_address = 0x25000C, pm_write_data = 0x250010, pm_read_data = 0x250014;
inline constexpr uint32_t pm_register_command = 0x800;

// A 64-bit register: a port's, or the whole macro's.
struct pm_register {
    uint16_t number;
    uint8_t port = 0;
    bool global = false;
    uint8_t block = 0;

    constexpr uint32_t address() const {
        return uint32_t{block} << 26 | uint32_t{global} << 25 | uint32_t{number} << 8 | port;
    }
};
constexpr pm_register global_register(uint16_t number) { return {number, 0, true}; }

inline constexpr uint16_t no_phy = 0xFFFF; // what an MII read gives when nobody answers

// While one lives, the first time-out is traced and sticks: later accesses fail at once and in silence, so that a
// dead block costs a bring-up one wait and one line.
class sequence {
public:
    explicit sequence(lm_device& function);
    ~sequence();
    sequence(const sequence&) = delete;
    bool ok() const;

private:
    lm_device& device;
};

}

// All answer 0, or -1 when the block isn't granted or doesn't finish; what was to be read then stays as it was.
// A single register read that isn't granted is silent, every other failure is traced.
int pm_intf_mac_reg_read(lm_device& device, port::pm_register reg, uint64_t& value);
int pm_intf_mac_reg_write(lm_device& device, port::pm_register reg, uint64_t value);

// The macro's memories, by address word; at most 255 bytes, in whole dwords.
int pm_intf_sbus_read(lm_device& device, uint32_t address, uint32_t* dwords, uint8_t bytes);
int pm_intf_sbus_write(lm_device& device, uint32_t address, const uint32_t* dwords, uint8_t bytes);

// Callbacks of the SerDes bus; DEVICE is the lm_device. A value above 0xFFFF is mask << 16 | data.
int pm_intf_bus_read(void* device, uint32_t phy, uint32_t address, uint32_t& value);
int pm_intf_bus_write(void* device, uint32_t phy, uint32_t address, uint32_t value);
// Those of a port macro of type 4. An entry of memory INDEX (0 to 11) has up to nine dwords.
int pm_intf_bus_read_ext(void* device, uint32_t phy, uint32_t address, uint32_t& value);
int pm_intf_bus_write_ext(void* device, uint32_t phy, uint32_t address, uint32_t value);
int pm_intf_bus_mem_read(void* device, uint32_t index, uint32_t address, uint32_t* dwords);
int pm_intf_bus_mem_write(void* device, uint32_t index, uint32_t address, const uint32_t* dwords);

// External PHYs. A cycle that doesn't end is traced, and reads as no_phy.
uint16_t pm_intf_miim_c22_read(lm_device& device, uint8_t phy, uint16_t reg);
uint16_t pm_intf_miim_c45_read(lm_device& device, uint8_t phy, uint8_t mmd, uint16_t reg);
int pm_intf_miim_c22_write(lm_device& device, uint8_t phy, uint16_t reg, uint16_t value);
int pm_intf_miim_c45_write(lm_device& device, uint8_t phy, uint8_t mmd, uint16_t reg, uint16_t value);
int pm_intf_miim_c45_write_ports(lm_device& device, uint8_t first_phy, uint8_t mmd, uint16_t reg, uint16_t value,
                                 uint8_t count);
