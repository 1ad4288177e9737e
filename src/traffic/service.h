// Where the driver's life cycle and the packet protocol call the rings.
#pragma once
#include "traffic/rings/receive.h"

// 0, and um_proto_complete_tx_packet follows in time; or a negative status. Without a running driver the packet is
// completed at once, and the status is -10.
int um_send_packet(lm_device& device, const traffic::packet& record);
void um_return_rx_packet(lm_device& device, const l2_packet_t& record); // its buffers are free again

uint32_t um_isr_handler(lm_device& device); // services the completion rings; answers in how many rounds
void um_poll(lm_device& device);            // as an interrupt would, also while they are off
