// Finds the ring that belongs to a doorbell, and the rings in which a frame is delivered. The rest of the packet path
// needn't know whether the firmware has set up the rings, or the driver itself has written them into the registers. A
// ring holds its own progress, so a ring that is set up again starts at its first entry.
#pragma once
#include "adapter/chip.h"
#include "adapter/packets/headers.h"
#include "adapter/packets/programmed.h"

namespace adapter {

class Routes {
public:
    explicit Routes(Chip& chip) : faults(chip.faults), granted(chip.own<Resources>()), programmed(chip) {}

    // Returns null if there is no such ring.
    Ring* ring_of_doorbell(uint8_t function, hwrm_ring_type type, uint32_t number);
    Departure departure(const Ring& transmit, formats::bytes frame, uint16_t named_action);
    bool is_programmed(uint8_t port); // whether the port's frames are received without the firmware
    std::vector<Destination> destinations(uint8_t port, const Subject& arrived, const Headers& headers);

private:
    const Filter* filter_of(uint8_t port) const;
    std::vector<Destination> granted_destination(const Filter& filter, formats::bytes frame, const Layer& ip);
    Ring* ring(hwrm_ring_type type, uint16_t id);
    const RingGroup* nth_group(uint8_t function, size_t n) const;

    const Faults& faults;
    Resources& granted; // what the firmware has set up; searched before `programmed`
    ProgrammedRoutes programmed;
};

}
