// The chip's registers over its debug UART: a text monitor at the other end of a serial port.
#pragma once
#include <cstdint>

namespace chip {

inline constexpr uint32_t duart_grc = 0xB1000000; // where the monitor sees the chip's registers

}

// ADDRESS is the monitor's own. 0, or 1 after a message that says why not.
int dg_os_duart_read_raw(uint32_t port, uint32_t address, uint32_t* value);
int dg_os_duart_write_raw(uint32_t port, uint32_t address, uint32_t value);
