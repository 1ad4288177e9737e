// Access to the chip's registers through its debug UART, a serial port. On the chip, a text monitor reads the commands
// that arrive there, and prints the results.
#pragma once
#include <cstdint>

namespace chip {

inline constexpr uint32_t duart_grc = 0xB1000000; // the address at which the monitor sees the chip's registers

}

// Read or write a register. PORT is the number of the host's serial port. ADDRESS is the register's address as the
// monitor sees it. Both functions return 0, or 1 after they have printed an error message.
int dg_os_duart_read_raw(uint32_t port, uint32_t address, uint32_t* value);
int dg_os_duart_write_raw(uint32_t port, uint32_t address, uint32_t value);
