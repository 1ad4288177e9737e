// Burst mode measures raw throughput: all frames are sent from the same memory, and what arrives is only counted.
#pragma once
#include "formats/frames/network.h"
#include "traffic/packet.h"

struct lm_device;
struct lm_bd_chain_t;

// An empty one is off.
struct lm_blast_t {
    std::shared_ptr<uint8_t[]> memory; // of the frames
    uint32_t min = 0, max = 0;         // their lengths, without the CRC, go up by one from min to max, again and again
    uint32_t frames = 1;               // that a poll sends; with 0, all that arrives is counted
    uint32_t delay = 0;                // in microseconds, behind each frame that was sent or has arrived
    uint32_t curr_len = 0;             // of the next frame; 0: polls send none
    uint8_t opaque_counter = 0;

    struct count {
        uint32_t packets = 0;
        uint64_t bytes = 0; // with the CRCs

        void add(uint32_t length) {
            ++packets;
            bytes += length + formats::header::crc;
        }
    } sent, received;
};

void lm_blast_packets(lm_device& device, uint32_t ring); // a poll's, as far as the ring has room

namespace traffic {

// Both answer null, or why they failed: then the mode is as it was, except that a burst which can't end sends nothing
// more.
const char* start_burst(lm_device& device, lm_blast_t wanted); // its lengths, frames and delay
const char* stop_burst(lm_device& device); // once what is under way has come back, or has had the time to

void count_sent(lm_blast_t& blast, lm_bd_chain_t& chain);          // the oldest frame of the ring
void count_received(lm_blast_t& blast, const l2_packet_t& record); // unless it is no burst's

}
