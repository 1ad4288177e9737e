#include "port/vlink/lm_phy.h"
#include "chip/gpio.h"
#include "host/time.h"

void lm_phy_trace(const lm_device& device, const char* format, va_list& arguments) {
    const platform::Location at = device.pci_io.location();
    host::vtrace(vlink::trace_code, &at, format, arguments);
}

void lm_phy_reg_wr(lm_device& device, uint32_t address, uint32_t value) {
    chip::trace(device, trace_verbose, "wr 0x%04x 0x%08x\n", address, value);
    lm_reg_wr(device, address, value);
}

void lm_phy_delay(uint32_t us) { os_if_udelay(us); }

bool lm_phy_gpio_read(lm_device& device, uint32_t pin) {
    uint32_t level = 0;
    lm_hw_gpio_read(device, pin, level);
    return level != 0;
}

void lm_phy_gpio_write(lm_device& device, uint32_t pin, bool level) { lm_hw_gpio_write(device, pin, level); }
