// The numbers of registers that several kinds of external PHYs have in common.
#pragma once
#include "adapter/parts/port_macro.h"

namespace adapter::phy {

// A PHY consists of several MDIO devices, and each device numbers its own registers. at() combines the device's number
// and the register's number into one number. The functions after it do the same for one device each.
constexpr uint32_t at(uint8_t device, uint32_t number) { return uint32_t{device} << 16 | number; }
constexpr uint32_t pma(uint32_t number) { return at(1, number); }
constexpr uint32_t pcs(uint32_t number) { return at(3, number); }
constexpr uint32_t an(uint32_t number) { return at(7, number); }
constexpr uint32_t mii(uint32_t number) { return at(PortMacro::clause22, number); }

inline constexpr uint32_t pma_control = pma(0), cl37_control = an(0xFFE0);
// Bits that mean the same in several control registers of a PHY, for example in `pma_control`.
inline constexpr uint16_t resetting = 0x8000, looped = 0x4000, autoneg = 0x1000, restart = 0x200;

// Through these registers the host reads and writes the memory of the PHY's own processor.
inline constexpr uint32_t memory_command = pma(0xA817), memory_status = pma(0xA818);
inline constexpr uint32_t address_low = pma(0xA819), address_high = pma(0xA81A);
inline constexpr uint32_t data_low = pma(0xA81B), data_high = pma(0xA81C);
enum MemoryCommand : uint16_t { put_word = 9, get_word = 10, put_burst = 56 };

}
