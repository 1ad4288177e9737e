// How the chip finds a function's rings, and where a frame goes: the packet path learns it from here alone. A ring
// carries its own progress, so one that is set up anew starts at its first entry.
#pragma once
#include "adapter/chip.h"
#include "adapter/packets/headers.h"
#include "adapter/packets/programmed.h"

namespace adapter {

class Routes {
public:
    explicit Routes(Chip& chip) : faults(chip.faults), granted(chip.own<Resources>()), programmed(chip) {}

    Ring* ring_of_doorbell(uint8_t function, hwrm_ring_type type, uint32_t number); // null: there is none
    Departure departure(const Ring& transmit, formats::bytes frame, uint16_t named_action);
    bool is_programmed(uint8_t port); // whether a host receives its frames without the firmware
    std::vector<Destination> destinations(uint8_t port, const Subject& arrived, const Headers& headers);

private:
    const Filter* filter_of(uint8_t port) const;
    std::vector<Destination> granted_destination(const Filter& filter, formats::bytes frame, const Layer& ip);
    Ring* ring(hwrm_ring_type type, uint16_t id);
    const RingGroup* nth_group(uint8_t function, size_t n) const;

    const Faults& faults;
    Resources& granted; // what the firmware knows comes first
    ProgrammedRoutes programmed;
};

}
