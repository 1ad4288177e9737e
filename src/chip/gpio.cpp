#include "chip/gpio.h"
#include "chip/chip_id.h"

namespace {

// Each of these registers has a bit for each pin.
constexpr uint32_t gpio_enable = 0x4010324, gpio_is_input = 0x3040340, gpio_level = 0x3040344;
constexpr uint32_t gpio_drive_high = 0x3040348, gpio_drive_low = 0x304034C;
constexpr uint32_t pins = 32;

}

int lm_hw_gpio_read(lm_device& device, uint32_t pin, uint32_t& level) {
    if (pin >= pins) return 1;

    const uint32_t bit = 1u << pin;
    chip::modify(device, gpio_enable, bit, bit);
    chip::modify(device, gpio_is_input, bit, bit);
    level = lm_reg_rd(device, gpio_level) >> pin & 1;
    return 0;
}

int lm_hw_gpio_write(lm_device& device, uint32_t pin, uint32_t level) {
    if (pin >= pins) return 1;

    const uint32_t bit = 1u << pin;
    if (!lm_is_tavik(device)) chip::modify(device, gpio_enable, bit, bit);
    chip::modify(device, gpio_is_input, bit, 0);
    lm_reg_wr(device, level != 0 ? gpio_drive_high : gpio_drive_low, bit);
    return 0;
}
