#pragma once
#include "platform/platform.h"

namespace platform {

std::vector<std::unique_ptr<SerialPort>> find_ports(); // the serial ports of the firmware. COM1 is port 0

}
