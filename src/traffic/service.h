// Where the driver's life cycle calls the rings.
#pragma once
#include "traffic/descriptors.h"

// Hands a ring's free buffers to the chip, PACKET (if any) first; answers how many.
uint32_t lm_post_buffers(lm_device& device, uint32_t ring, lm_packet_t* packet, bool is_tpa);

void um_isr_handler(lm_device& device); // services the completion rings
void um_poll(lm_device& device);        // as an interrupt would, also while they are off
