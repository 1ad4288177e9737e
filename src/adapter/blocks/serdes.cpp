// The SerDes core behind the port macro, and the links that it gives the ports.
#include "adapter/chip.h"
#include "adapter/port_macro.h"
#include "adapter/serdes/core.h"

namespace adapter {

namespace {

constexpr uint8_t mdio_address = 1;

struct Serdes : serdes::Core {
    explicit Serdes(Chip& chip) : Core(chip.model.name == "skarrow" ? serdes::qscf16 : serdes::qscf, chip.faults) {}
};

}

void add_serdes(Chip& chip) {
    Serdes& core = chip.own<Serdes>();
    chip.own<PortMacro>().core = {
        .read = [&core](PortMacro::CoreAddress at) -> uint16_t {
            return at.phy == mdio_address ? core.read(at.device, serdes::lanes_of_code(at.lanes).front(), at.reg)
                                          : 0xFFFF;
        },
        .write =
            [&core](PortMacro::CoreAddress at, uint16_t value) {
                if (at.phy != mdio_address) return;
                for (const uint8_t lane : serdes::lanes_of_code(at.lanes)) core.write(at.device, lane, at.reg, value);
            },
        .reset = [&core] { core.reset(); },
    };
    for (uint8_t port = 0; port < chip.ports.size(); ++port)
        chip.ports[port].line_speed = [&core, port] { return core.port_speed(port); };
}

}
