// The doorbells of BAR 1 lead into the packet path.
#include "adapter/packets/path.h"

namespace adapter {

void add_packets(Chip& chip) {
    chip.doorbell = [&path = chip.own<PacketPath>()](uint8_t function, uint32_t offset, uint32_t value) {
        path.doorbell(function, offset, value);
    };
}

}
