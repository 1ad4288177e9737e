// Chooses the ring group that receives a frame for a VNIC. A VNIC is a virtual network interface of the chip. A ring
// group is a set of rings that receive a frame together. This file is used only if a driver has set up the VNIC without
// the firmware: the choice then follows the tables that the driver has written.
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
