// Chooses the ring group in which a VNIC delivers a frame. A VNIC is a virtual network interface of the chip, and a
// ring group the set of rings that receive a frame together. The choice follows the tables that a driver has written
// without the firmware.
#pragma once
#include "adapter/chip.h"
#include "adapter/packets/headers.h"
#include "adapter/packets/ways.h"

namespace adapter {

struct Steered {
    uint32_t group, mru, hash = 0;
};
std::optional<Steered> steer(Chip& chip, uint16_t vnic, uint8_t port, const Subject& arrived, const Layer& ip);

}
