// The packet protocol connects the commands with the rings. It gives a number to each packet that is sent, and keeps
// received packets in a queue. It works only while the driver is running.
#pragma once
#include "chip/lm_device.h"
#include "traffic/packet.h"
#include <deque>

inline constexpr uint32_t MAX_TX_PIPE = chip::most_rings;

struct um_proto_t {
    struct pipe {
        // Sequence numbers: the next one to use, and the highest one whose packet was sent.
        uint32_t next = 0, last_posted = 0;
    };
    std::array<pipe, MAX_TX_PIPE> pipes{};
    std::deque<traffic::packet> received; // the oldest first
    bool host_loopback = false;           // each received packet is sent back immediately, and commands can't send
};

// These return sequence numbers. PIPE is the number of a transmit ring, and must be below MAX_TX_PIPE.
uint32_t um_get_next_tseq(lm_device& device, uint32_t pipe); // also advances the number
uint32_t um_pick_next_tseq(lm_device& device, uint32_t pipe);
uint32_t um_pick_last_posted_tseq(lm_device& device, uint32_t pipe);

// The commands call these functions. um_proto_send() sends a packet, and stores its sequence number in the record. It
// returns 0, or a negative status.
int um_proto_send(lm_device& device, const traffic::packet& record);
// Returns the oldest received packet, or null if there is none. The packet stays in the buffers of its ring until
// um_proto_return_packet is called.
traffic::packet um_proto_receive(lm_device& device);
int um_proto_return_packet(lm_device& device, const l2_packet_t& record);

// The rings call these functions when a packet was sent or received.
void um_proto_complete_tx_packet(lm_device& device, l2_packet_t& record);
void proto_indicate_rx_packet(lm_device& device, const traffic::packet& record);
