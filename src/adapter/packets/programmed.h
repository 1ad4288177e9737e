// The rings and routes that a driver has set up without the firmware, by writing the chip's registers itself.
#pragma once
#include "adapter/packets/classifier.h"
#include "adapter/packets/steering.h"
#include "adapter/packets/ways.h"

namespace adapter {

class ProgrammedRoutes {
public:
    explicit ProgrammedRoutes(Chip& board); // claims the registers that control the rings and show their indices

    Ring* ring_of_doorbell(uint8_t function, hwrm_ring_type type, uint32_t number);
    Departure departure(const Ring& transmit, formats::bytes frame, uint16_t named_action);
    bool receives(uint8_t port);
    std::vector<Destination> destinations(uint8_t port, const Subject& arrived, const Layer& ip);
    Ring* ring(hwrm_ring_type type, uint32_t id); // null if the ring is switched off or has no doorbell

private:
    void claim_controls(hwrm_ring_type type);
    void claim_indices();
    void control(hwrm_ring_type type, uint16_t id, uint32_t value);
    std::optional<Destination> deliver_to(uint16_t vnic, const Steered& way);
    void eject(formats::bytes records);
    uint32_t read(uint32_t row, uint32_t entry = 0) { return chip.registers.read(row + 4 * entry); }

    Chip& chip;
    Classifier classifier;
    std::array<Resources::ById<Ring>, 3> rings; // the rings that are switched on, by hwrm_ring_type
};

}
