// What is connected to the chip's general-purpose pins. Blocks get it with chip.own<Pins>().
#pragma once
#include <cstdint>
#include <functional>

namespace adapter {

struct Pins {
    // Called when the chip sets output pins to a level. PINS has a bit for each of these pins.
    std::function<void(uint32_t pins, bool level)> drive = [](uint32_t, bool) {};
};

}
