// Passes the host's writes to the doorbells in BAR 1 on to the simulated packet path.
#include "adapter/packets/path.h"

namespace adapter {

void add_packets(Chip& chip) {
    chip.doorbell = [&path = chip.own<PacketPath>()](uint8_t function, uint32_t offset, uint32_t value) {
        path.doorbell(function, offset, value);
    };
}

}
