// The packet protocol: between the commands and the rings it numbers what is sent and queues what has come. It is on
// while the driver is RUNNING.
#pragma once
#include "chip/lm_device.h"
#include "traffic/packet.h"
#include <deque>

inline constexpr uint32_t MAX_TX_PIPE = chip::most_rings;

struct um_proto_t {
    struct pipe {
        uint32_t next = 0, last_posted = 0; // sequence numbers: to hand out, and the highest that has completed
    };
    std::array<pipe, MAX_TX_PIPE> pipes{};
    std::deque<traffic::packet> received; // the oldest first
    bool host_loopback = false;           // what comes goes straight back, and nothing else is sent
};

// PIPE must be below MAX_TX_PIPE.
uint32_t um_get_next_tseq(lm_device& device, uint32_t pipe); // takes it
uint32_t um_pick_next_tseq(lm_device& device, uint32_t pipe);
uint32_t um_pick_last_posted_tseq(lm_device& device, uint32_t pipe);

// For the commands. 0, or a negative status; the record gets its sequence number.
int um_proto_send(lm_device& device, const traffic::packet& record);
traffic::packet um_proto_receive(lm_device& device); // null: nothing has come; in the ring's buffers until returned
int um_proto_return_packet(lm_device& device, const l2_packet_t& record);

// For the rings.
void um_proto_complete_tx_packet(lm_device& device, l2_packet_t& record);
void proto_indicate_rx_packet(lm_device& device, const traffic::packet& record);
