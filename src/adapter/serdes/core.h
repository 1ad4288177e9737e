// A simulated SerDes core: the circuit that sends and receives the bits of the network ports, over four lanes. The link
// partner at the other end of the cable is simulated too. The core doesn't store whether a link is up. It computes this
// from the registers each time, so a driver gets a link only if it has set all registers correctly.
#pragma once
#include "adapter/serdes/micro.h"
#include <functional>
#include <span>

namespace adapter::serdes {

// Returns the lanes that a request accesses. CODE is the request's lane code: 0 to 3 mean a single lane, 4 and 5 a pair
// of lanes, and any other code all four lanes. A read request returns the value of the first lane.
std::span<const uint8_t> lanes_of_code(uint32_t code);

class Core {
public:
    Core(const Kind& description, const Faults& board) : kind(description), faults(board) {}
    Core(const Core&) = delete;

    uint16_t read(uint8_t device, uint8_t lane, uint16_t reg);
    void write(uint8_t device, uint8_t lane, uint16_t reg, uint16_t value);
    void reset();

    uint32_t port_speed(uint8_t port);  // in Mbit/s, or 0 without a link; PORT is 0 for the first port in use
    uint32_t link_speed(uint8_t first); // the same, for the port that begins at this lane

    uint32_t locked_rate(uint8_t lane); // speed of a lane with forced oversampling, or 0 if its receiver isn't locked

    // A function that delays a link, because a real link needs some time to come up. link_speed() calls it for the link
    // that begins at LANE. SPEED is the speed that the registers allow. The function returns the speed that the link
    // has already reached, or 0.
    std::function<uint32_t(uint8_t lane, uint32_t speed, bool looped)> follow_link = [](uint8_t, uint32_t speed, bool) {
        return speed;
    };

    double reference_mhz = usual_reference_mhz;
    const Kind kind;
    const Design& design = *kind.design;
    const Faults& faults;
    Registers registers{design}; // the stored values; read() and write() add what the core does
    Micro micro{kind, registers, faults};

private:
    struct Lane {
        bool in_use = false;                // whether its datapath has been released since the core's reset
        std::optional<uint32_t> advertised; // what it offers since autonegotiation started: bits of Ability::offered
    };
    struct Speed;

    uint16_t read_pcs(uint8_t lane, uint16_t reg, uint16_t stored);
    uint16_t read_pmd(uint8_t lane, uint16_t reg, uint16_t stored);
    void pcs_written(uint8_t lane, uint16_t reg, uint16_t before);

    uint8_t lanes_from(uint8_t first);
    bool negotiates(uint8_t lane);
    double vco_mhz();
    bool is_running();
    bool knows_its_clock();
    bool is_looped(uint8_t lane);
    bool has_signal(uint8_t lane);
    bool carries_data(uint8_t lane);
    uint32_t allowed_speed(uint8_t first);
    std::optional<Speed> forced_speed(uint8_t first);
    std::optional<Speed> negotiated_speed(uint8_t first);

    std::array<Lane, lane_count> lanes;
};

}
