// Addresses of the chip's registers that several modules use. A register that only one file uses is defined in that
// file.
#pragma once
#include <cstdint>

namespace chip {

// The value that is read from a block that doesn't respond, or from after the end of a memory.
inline constexpr uint32_t dead_register = 0xDEADDEAD;

inline constexpr uint32_t nvm_configuration = 0x8642C; // bits 0-2 give the size of the NVRAM

// The table of the VNICs, the chip's virtual interfaces that receive frames. Chips with the property p45 (see
// chip_id.h) show only a page of this table at a time. The last of these registers selects the page.
inline constexpr uint32_t vnic_table = 0x1401000, vnic_table_p45 = 0x1448000, vnic_page_p45 = 0x140001C;

// The flash memory and its controller, at the addresses that the firmware's processor uses for them.
namespace spi {
inline constexpr uint32_t data = 0xB0011800, control = 0xB0011804, window = 0xC0000000;
inline constexpr uint32_t select_part = 0x1, start_transfer = 0x800; // in control
}

}
