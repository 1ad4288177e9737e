// A PHY of the kinds that the external-PHY library drives. No board is built with one: whoever wants it hangs it on
// PortMacro::phys and wires its pins. It is storage, with a rule for each bit that is waited for, and has a link only
// once it has been set up for a speed that the partner has too.
#pragma once
#include <cstdint>
#include <map>
#include <optional>

namespace adapter {

struct Chip;

class ExternalPhy {
public:
    enum Kind { qp11, qp12, qp21, qp22, qp31, sfx7101, qp4xx, qg51se, serdes, loomcore };
    static constexpr uint8_t serdes_device = 6; // where a SerDes has its own registers

    ExternalPhy(Chip& board, Kind model) : chip(board), kind(model) {}

    uint16_t read(uint8_t device, uint16_t number);
    void write(uint8_t device, uint16_t number, uint16_t value);
    uint16_t& stored(uint8_t device, uint16_t number); // behind the rules
    void drive(uint32_t pin, bool level);

private:
    using Moment = std::optional<uint64_t>; // none: it hasn't happened

    bool has_passed(Moment since, uint64_t us);
    bool has(uint32_t reg, uint32_t bits) { return (registers[reg] & bits) == bits; }
    void fetch_from_module(uint32_t page, uint32_t buffer);
    void run_memory_command(uint16_t command);

    // Sets of speeds: what it has been set up for.
    uint32_t optical_speeds();
    uint32_t backplane_speeds();
    uint32_t gigabit_speeds();
    uint32_t serdes_speeds();
    uint32_t loomcore_speeds();
    uint32_t speeds();

    uint32_t link();
    uint32_t link_by_speed();
    uint32_t status(uint32_t reg);

    Chip& chip;
    Kind kind;
    std::map<uint32_t, uint16_t> registers;
    bool powered = false, out_of_reset = false, version_asked = false;
    Moment reset, restarted, commanded;
};

}
