// What hangs on the chip's general-purpose pins, by chip.own<Pins>().
#pragma once
#include <cstdint>
#include <functional>

namespace adapter {

struct Pins {
    std::function<void(uint32_t pins, bool level)> drive = [](uint32_t, bool) {}; // the outputs among them, a bit each
};

}
