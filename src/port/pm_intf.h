// Reads and writes the port macro, the block of the chip that has the MACs and the SerDes of all ports. This works
// through a command block of the chip. PHYs outside the chip are reached through the chip's MII controller.
#pragma once
#include "chip/lm_device.h"

namespace port {

inline constexpr uint32_t pm_control = 0x250000, pm_command = 0x250004, pm_status = 0x250008;
inline constexpr uint32_t pm_address = 0x25000C, pm_write_data = 0x250010, pm_read_data = 0x250014;
inline constexpr uint32_t pm_register_command = 0x800;

// A 64-bit register of the port macro. If `global` is set, the register belongs to the whole port macro, and otherwise
// to one port.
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

inline constexpr uint16_t no_phy = 0xFFFF; // the result of an MII read if no PHY responds

// An object of this class stands for a sequence of accesses, such as the bring-up of a port. After the first time-out
// in the sequence, all later accesses fail immediately and without a message. So a block that doesn't work costs only
// one wait and one line in the trace.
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

// The functions that return an int return 0 if they succeed. They return -1 if the port macro's command block isn't
// free or doesn't finish the command. A failed read of a register doesn't change VALUE. Failures are traced, with one
// exception: a single read of a register, outside a `sequence`, while the command block isn't free.
int pm_intf_mac_reg_read(lm_device& device, port::pm_register reg, uint64_t& value);
int pm_intf_mac_reg_write(lm_device& device, port::pm_register reg, uint64_t value);

// Read or write the memories of the port macro, in whole 32-bit words and at most 255 bytes at once.
int pm_intf_sbus_read(lm_device& device, uint32_t address, uint32_t* dwords, uint8_t bytes);
int pm_intf_sbus_write(lm_device& device, uint32_t address, const uint32_t* dwords, uint8_t bytes);

// Read or write a register of the SerDes. The SerDes drivers call these functions; DEVICE points to the lm_device. To
// change only some bits, write mask << 16 | data.
int pm_intf_bus_read(void* device, uint32_t phy, uint32_t address, uint32_t& value);
int pm_intf_bus_write(void* device, uint32_t phy, uint32_t address, uint32_t value);
// Read or write a register of the SerDes in a port macro of type 4 (vostrel).
int pm_intf_bus_read_ext(void* device, uint32_t phy, uint32_t address, uint32_t& value);
int pm_intf_bus_write_ext(void* device, uint32_t phy, uint32_t address, uint32_t value);
// Read or write one entry of a memory in a port macro of type 4. INDEX selects one of its 12 memories, from 0 to 11. An
// entry has up to nine 32-bit words.
int pm_intf_bus_mem_read(void* device, uint32_t index, uint32_t address, uint32_t* dwords);
int pm_intf_bus_mem_write(void* device, uint32_t index, uint32_t address, const uint32_t* dwords);

// Read or write a register of a PHY outside the chip, by clause 22 or clause 45 of IEEE 802.3. If an access doesn't
// finish, this is traced, and a read returns no_phy.
uint16_t pm_intf_miim_c22_read(lm_device& device, uint8_t phy, uint16_t reg);
uint16_t pm_intf_miim_c45_read(lm_device& device, uint8_t phy, uint8_t mmd, uint16_t reg);
int pm_intf_miim_c22_write(lm_device& device, uint8_t phy, uint16_t reg, uint16_t value);
int pm_intf_miim_c45_write(lm_device& device, uint8_t phy, uint8_t mmd, uint16_t reg, uint16_t value);
int pm_intf_miim_c45_write_ports(lm_device& device, uint8_t first_phy, uint8_t mmd, uint16_t reg, uint16_t value,
                                 uint8_t count);
