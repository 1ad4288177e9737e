// Sends packets, and handles the completions of all rings. These functions connect the rings with the packet protocol
// (see proto.h) and with the driver's interrupts.
#pragma once
#include "traffic/rings/receive.h"

// Sends a packet, and returns 0 or a negative status. After a 0, um_proto_complete_tx_packet is called as soon as the
// adapter has sent the packet. If the driver isn't running, the packet isn't sent. In this case,
// um_proto_complete_tx_packet is called immediately, and the status is -10.
int um_send_packet(lm_device& device, const traffic::packet& record);
void um_return_rx_packet(lm_device& device, const l2_packet_t& record); // gives the packet's buffers back to their ring

// Handles the entries of all completion rings; returns the number of rounds that this took.
uint32_t um_isr_handler(lm_device& device);
void um_poll(lm_device& device); // does what an interrupt would do, even while interrupts are off
