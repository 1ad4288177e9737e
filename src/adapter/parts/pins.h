// Connects the chip's general-purpose pins (GPIO) with parts on the board, such as an external PHY. The chip has one
// object of this class: chip.own<Pins>() returns it.
#pragma once
#include <cstdint>
#include <functional>

namespace adapter {

struct Pins {
    // A part that is connected to the pins sets this function. The simulated chip calls it when the host sets output
    // pins to a level. PINS has a bit for each of these pins.
    std::function<void(uint32_t pins, bool level)> drive = [](uint32_t, bool) {};
};

}
