// The chip's general-purpose pins, numbered from 0 to 31. What a pin is connected to depends on the board.
#pragma once
#include "chip/lm_device.h"

// Both functions return 0, or 1 if there is no such pin. Reading a pin makes it an input, and writing it makes it an
// output.
int lm_hw_gpio_read(lm_device& device, uint32_t pin, uint32_t& level);
int lm_hw_gpio_write(lm_device& device, uint32_t pin, uint32_t level);
