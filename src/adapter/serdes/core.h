// A SerDes core of four lanes with its PCS, and the partner at the other end of its cables. A link is earned: it is
// worked out from the registers whenever somebody asks.
#pragma once
#include "adapter/serdes/micro.h"
#include <functional>
#include <span>

namespace adapter::serdes {

// A request's lane code: 0 to 3 one lane, 4 and 5 a pair, else all. A read answers from the first.
std::span<const uint8_t> lanes_of_code(uint32_t code);

class Core {
public:
    Core(const Kind& description, const Faults& board) : kind(description), faults(board) {}
    Core(const Core&) = delete;

    uint16_t read(uint8_t device, uint8_t lane, uint16_t reg);
    void write(uint8_t device, uint8_t lane, uint16_t reg, uint16_t value);
    void reset();

    uint32_t port_speed(uint8_t port);  // in Mb/s, 0: no link. Ports count the groups of lanes that are in use.
    uint32_t link_speed(uint8_t first); // the same, of the port that begins at this lane

    uint32_t locked_rate(uint8_t lane); // of the line, where the PLL and the oversampling are forced; 0: no lock

    // Is told of the link that begins at a lane whenever somebody asks, and answers how fast it is by now.
    std::function<uint32_t(uint8_t lane, uint32_t speed, bool looped)> follow_link = [](uint8_t, uint32_t speed, bool) {
        return speed;
    };

    double reference_mhz = usual_reference_mhz;
    const Kind kind;
    const Design& design = *kind.design;
    const Faults& faults;
    Registers registers{design}; // behind the rules
    Micro micro{kind, registers, faults};

private:
    struct Lane {
        bool in_use = false;                // its datapath has been released since the core's reset
        std::optional<uint32_t> advertised; // when autonegotiation was started: a bit for each ability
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
