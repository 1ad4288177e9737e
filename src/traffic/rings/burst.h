// Burst mode measures raw throughput: transmit entries come from templates, what arrives is only counted.
#pragma once
#include "formats/rings.h"
#include <array>
#include <span>

struct lm_device;

// With all of it 0, burst mode is off.
struct lm_blast_t {
    ring_bd short_template{}; // for frames of up to 9,000 bytes: its flags and its address
    ring_bd long_template{};
    tx_bd_extension extension_template{};
    std::array<ring_bd, 29> long_table{}; // further fragments, in the long form
    std::span<uint8_t> header;            // of the long form: bytes 26 and 27 take the counter
    uint64_t receive_buffer = 0;          // the one that all receive and aggregation entries name

    uint32_t min = 0, max = 0, curr_len = 0; // while there is a length, each poll fills transmit ring 0
    uint32_t delay = 0;                      // in microseconds, after each completion
    bool increment = false, tx_en = false, rx = false, one_shot = false, long_form = false;
    uint8_t opaque_counter = 0;

    struct count {
        uint32_t packets = 0;
        uint64_t bytes = 0;
    } sent, received, aggregated;
};

void lm_blast_packets(lm_device& device, uint32_t ring);

// Counts received packets, and posts their own buffers again.
uint32_t lm_get_blast_packets(lm_device& device, uint32_t ring, uint32_t cmp_ring);

// Takes completions of every kind, for at most 100 packets, and refills the rings with the one buffer.
void lm_get_blast_tpa_packets(lm_device& device, uint32_t ring, uint32_t cmp_ring);

namespace traffic {

// Counts the oldest entries of a transmit ring that carry OPAQUE as one packet. False: there are none.
bool release_burst_packet(lm_device& device, uint32_t ring, uint32_t opaque);

}
