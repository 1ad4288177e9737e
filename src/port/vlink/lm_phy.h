// The functions of the driver that the library for external PHYs uses: trace, register writes, delays and GPIO pins.
#pragma once
#include "chip/lm_device.h"

namespace vlink {

inline uint32_t trace_code = trace_warning; // trace level of the library's messages; trace_error shows them

}

void lm_phy_trace(const lm_device& device, const char* format, va_list& arguments);
void lm_phy_reg_wr(lm_device& device, uint32_t address, uint32_t value);
void lm_phy_delay(uint32_t us);
bool lm_phy_gpio_read(lm_device& device, uint32_t pin); // all ports share these pins
void lm_phy_gpio_write(lm_device& device, uint32_t pin, bool level);
