// The direct road: the tool programs the chip's blocks and its port itself. All answer 0, or 1 after a message.
#pragma once
#include "chip/lm_device.h"

// One that fails leaves the chip stopped: its rings' memory goes next. What is to be given back at the unload goes
// onto the resource stack.
int lm_init_common_chip_part(lm_device& device);

// QUEUE 0xFF: the first ring's own.
int lm_flush_tx_ring(lm_device& device, uint8_t queue);
int lm_flush_rx_ring(lm_device& device, uint8_t queue);
int lm_flush_tgt(lm_device& device);

namespace driver {

void learn_chip(lm_device& device); // the properties of its blocks, which both roads need
int stop_blocks(lm_device& device); // of a function that lm_init_common_chip_part brought up

}
