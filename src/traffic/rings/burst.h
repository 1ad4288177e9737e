// Burst mode measures the highest throughput. To save time, all frames are sent from the same memory, and frames that
// arrive are only counted.
#pragma once
#include "formats/frames/network.h"
#include "traffic/packet.h"

struct lm_device;
struct lm_bd_chain_t;

// The state of burst mode. If MEMORY is null, burst mode is off.
struct lm_blast_t {
    std::shared_ptr<uint8_t[]> memory; // holds the bytes of all frames
    // The frames' lengths, without the CRC. Each frame is one byte longer than the one before it. After MAX, the
    // lengths start again at MIN.
    uint32_t min = 0, max = 0;
    // The number of frames that one poll sends. If it is 0, no frames are sent, and all frames that arrive are counted.
    uint32_t frames = 1;
    uint32_t delay = 0;    // in microseconds, after each frame that was sent or has arrived
    uint32_t curr_len = 0; // the length of the next frame; if it is 0, polls send no frames
    uint8_t opaque_counter = 0;

    struct count {
        uint64_t packets = 0, bytes = 0; // BYTES includes the CRCs

        void add(uint32_t length) {
            ++packets;
            bytes += length + formats::header::crc;
        }
    } sent, received;
};

void lm_blast_packets(lm_device& device, uint32_t ring); // sends the frames of one poll, or fewer if the ring is full

namespace traffic {

// Starts a burst with the lengths, the number of frames and the delay of WANTED. The other members of WANTED must have
// their default values. Returns null, or a text that says why the burst can't start.
const char* start_burst(lm_device& device, lm_blast_t wanted);
// Ends the burst: sends no more frames, and waits until the frames that were sent have come back, or until the adapter
// has sent none for 100 ms. Returns null, or a text that says why the burst can't end. Burst mode then stays on, but
// still sends no more frames.
const char* stop_burst(lm_device& device);

void count_sent(lm_blast_t& blast, lm_bd_chain_t& chain); // counts the oldest frame of the ring as sent
// Counts a received frame. While frames are sent, only frames of a burst are counted.
void count_received(lm_blast_t& blast, const l2_packet_t& record);

}
