// Burst mode measures raw throughput: all frames are sent from one buffer, and what arrives is only counted.
#pragma once
#include "formats/frames/network.h"
#include "traffic/packet.h"

struct lm_device;

// An empty one is off.
struct lm_blast_t {
    std::shared_ptr<uint8_t[]> frame;        // the longest; the others are its first bytes
    uint32_t min = 0, max = 0, curr_len = 0; // without the CRC. While there is a length, each poll sends a frame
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

void lm_blast_packets(lm_device& device, uint32_t ring); // one, if the ring has room

namespace traffic {

inline constexpr uint32_t shortest_burst = 64, longest_burst = 9000; // lengths count the CRC here

// The frames' lengths go up by one from SHORTEST to LONGEST, again and again. Both answer null, or why they failed:
// then the mode is as it was, except that a burst which can't end sends nothing more.
const char* start_burst(lm_device& device, uint32_t shortest, uint32_t longest);
const char* stop_burst(lm_device& device); // once what is under way has come back, or has had the time to

void count_received(lm_blast_t& blast, const l2_packet_t& record); // unless it is no burst's

}
