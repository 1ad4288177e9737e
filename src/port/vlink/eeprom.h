// Reads the EEPROM of an SFP+ module, through the PHY that the module's cage belongs to.
#pragma once
#include "port/vlink/handle.h"

namespace vlink {

inline constexpr uint8_t identity_page = 0xA0, diagnostics_page = 0xA2; // addresses on the module's two-wire bus
inline constexpr size_t longest_transfer = 16;

enum class cage { none, loomcore, qp21, qp22 };
cage cage_of(const vlink_phy_t& phy);

enum class last_try { plain, after_power_cycle };

}

// Reads any number of bytes from the module's EEPROM, in several transfers. If a transfer fails, the function returns
// the result of that transfer and doesn't read the rest.
vlink::result vlink_sfp_eeprom_read(vlink::handle on, uint8_t page, uint16_t address, std::span<uint8_t> bytes);

// Read up to 16 bytes from the module's EEPROM. Each function is for one kind of PHY or SerDes.
vlink::result vlink_QP21_sfp_eeprom_read(vlink::handle on, uint8_t page, uint16_t address, std::span<uint8_t> bytes);
vlink::result vlink_QP22_sfp_eeprom_read(vlink::handle on, uint8_t page, uint16_t address, std::span<uint8_t> bytes);
vlink::result vlink_ksc_sfp_eeprom_read(vlink::handle on, uint8_t page, uint16_t address, std::span<uint8_t> bytes,
                                        vlink::last_try third = vlink::last_try::after_power_cycle);

// Read a module's EEPROM with the chip's serial controller (KSC). First call vlink_ksc_switch_set, because a switch on
// the board connects the controller to one of the modules. vlink_ksc_read reads the EEPROM from ADDRESS on. The
// controller stores these bytes in its buffer, from the buffer's byte LOCAL on. WORDS receives the buffer's 32-bit
// words, beginning with the one that contains byte LOCAL.
void vlink_ksc_switch_set(vlink::handle on);
vlink::result vlink_ksc_read(vlink::handle on, uint8_t page, uint16_t address, uint8_t local, size_t count,
                             std::array<uint32_t, 4>& words);

void vlink_sfp_module_power_pin_set(vlink::handle on, bool powered);
