// Finds the ring that belongs to a doorbell, and the rings in which a received frame is delivered. Rings can be set up
// by the firmware, or by a driver that writes the registers itself. The code that uses this class needn't know which.
#pragma once
#include "adapter/chip.h"
#include "adapter/packets/headers.h"
#include "adapter/packets/programmed.h"

namespace adapter {

class Routes {
public:
    explicit Routes(Chip& chip) : faults(chip.faults), granted(chip.own<Resources>()), programmed(chip) {}

    // Returns the ring to which a doorbell belongs, or null if there is no such ring.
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
