// The chip's general-purpose pins, 0 to 31. What they drive is up to the board.
#pragma once
#include "chip/lm_device.h"

// 0, or 1 when there is no such pin. A read makes the pin an input, a write an output.
int lm_hw_gpio_read(lm_device& device, uint32_t pin, uint32_t& level);
int lm_hw_gpio_write(lm_device& device, uint32_t pin, uint32_t level);
