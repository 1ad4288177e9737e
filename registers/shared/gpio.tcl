# The GPIO pins of a processor complex.

bits 0x00 GPIO_INTERRUPT_EN 32 {31:0 gpio_interrupt_en {Bit n for GPIO n: 1 enables an interrupt on either edge}}
bits 0x04 GPIO_MODE_CTRL    32 {31:0 gpio_mode_ctrl {Bit n for GPIO n: 1 == input 0 == output}}
bits 0x08 GPIO_INPUT_STAT   32 {31:0 gpio_input_stat {Bit n for GPIO n: state of the pin}}
bits 0x0c GPIO_OUTPUT_SET   32 {31:0 gpio_output_set {Bit n for GPIO n: writing 1 drives the GPIO high, a read returns the output states}}
bits 0x10 GPIO_OUTPUT_CLR   32 {31:0 gpio_output_clr {Bit n for GPIO n: writing 1 drives the GPIO low}}
