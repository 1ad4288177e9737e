// Which of its ring groups a VNIC gives a frame to, by the tables that a host has written.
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
