// The registers that several rooms use. All others are named where they are used.
#pragma once
#include <cstdint>

namespace chip {

inline constexpr uint32_t dead_register = 0xDEADDEAD; // what is read in a silent block, or behind the end of a memory

inline constexpr uint32_t nvm_configuration = 0x8642C; // bits 0-2 tell the size

// The VNICs' entries. From p45 on they lie behind a window, which the last register moves.
inline constexpr uint32_t vnic_table = 0x1401000, vnic_table_p45 = 0x1448000, vnic_page_p45 = 0x140001C;

// The flash and its controller, as the management processor sees them.
namespace spi {
inline constexpr uint32_t data = 0xB0011800, control = 0xB0011804, window = 0xC0000000;
inline constexpr uint32_t select_part = 0x1, start_transfer = 0x800; // in control
}

}
