// The serial ports of the firmware.
#include "uefi/loader/loader.h"

namespace uefi::ports {

int64_t count() { return 0; }
int64_t speed(uint64_t) { return -ENODEV; }
int64_t write(uint64_t, const uint8_t*, uint64_t) { return -ENODEV; }
int64_t read(uint64_t, uint8_t*, uint64_t) { return -ENODEV; }

}
