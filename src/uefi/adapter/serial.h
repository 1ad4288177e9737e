#pragma once
#include "platform/platform.h"

namespace uefi {

// Shows PORT to the firmware as a serial port of the computer. PORT must live as long as the driver.
void show_port(platform::SerialPort& port);

}
