// A simulated external PHY, of any kind that the tool can drive (port/vlink/). No simulated board has such a PHY: a
// test adds it to PortMacro::phys, and connects its pins. The simulated PHY stores what a driver writes into its
// registers, and computes the status bits that the driver waits for. It reports a link only if the driver has set it up
// for a speed that the link partner supports too.
#pragma once
#include <cstdint>
#include <map>
#include <optional>

namespace adapter {

struct Chip;

class ExternalPhy {
public:
    enum Kind { qp11, qp12, qp21, qp22, qp31, sfx7101, qp4xx, qg51se, serdes, loomcore };
    static constexpr uint8_t serdes_device = 6; // the MDIO device that holds a SerDes's own registers

    ExternalPhy(Chip& board, Kind model) : chip(board), kind(model) {}

    uint16_t read(uint8_t device, uint16_t number);
    void write(uint8_t device, uint16_t number, uint16_t value);
    uint16_t& stored(uint8_t device, uint16_t number); // the stored value, without the computed status bits
    // Sets the level of an input pin of the PHY. The pins control its power and its reset.
    void drive(uint32_t pin, bool level);

private:
    using Moment = std::optional<uint64_t>; // when something happened, or nothing if it hasn't happened

    bool has_passed(Moment since, uint64_t us);
    bool has(uint32_t reg, uint32_t bits) { return (registers[reg] & bits) == bits; }
    void fetch_from_module(uint32_t page, uint32_t buffer);
    void run_memory_command(uint16_t command);

    // Each function returns the speeds for which the driver has set up the PHY, with a bit for each speed. speeds() is
    // for all kinds of PHYs, and calls one of the other functions if that is needed.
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
