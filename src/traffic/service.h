// Where the driver's life cycle and the packet protocol call the rings.
#pragma once
#include "traffic/descriptors.h"
#include "traffic/packet.h"

// Hands a ring's free buffers to the chip, PACKET (if any) first; answers how many.
uint32_t lm_post_buffers(lm_device& device, uint32_t ring, lm_packet_t* packet, bool is_tpa);

// 0, and um_proto_complete_tx_packet follows in time; or a negative status, and it doesn't.
int um_send_packet(lm_device& device, const traffic::packet& record);
void um_return_rx_packet(lm_device& device, const l2_packet_t& record); // its buffers are free again

void um_isr_handler(lm_device& device); // services the completion rings
void um_poll(lm_device& device);        // as an interrupt would, also while they are off
