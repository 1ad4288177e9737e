#pragma once
#include "adapter/board.h"

namespace uefi {

// Shows the debug UARTs of the boards to the firmware as serial ports. The tool expects the first UART as the
// computer's second port, COM2. So a computer without any port first gets an unused one, COM1. PORTS must live as long
// as the driver.
void show_ports(const adapter::Ports& ports);

}
