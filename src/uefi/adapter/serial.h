#pragma once
#include "adapter/board.h"

namespace uefi {

// Shows the debug UARTs of the boards to the firmware as serial ports. The tool expects the first one as the computer's
// second port, COM2. If the computer has no port at all, it gets an unused one as COM1. PORTS must live as long as the
// driver.
void show_ports(const adapter::Ports& ports);

}
