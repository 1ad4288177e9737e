// Builds one frame, from the payload outward. At first the frame is complete, as it will be on the wire. Then the parts
// that the adapter will compute are removed from it.
#pragma once
#include "formats/frames/packet_log.h"
#include "host/random.h"
#include "traffic/frames/headers.h"
#include "traffic/frames/layout.h"
#include "traffic/packet.h"
#include <optional>

namespace traffic {

struct draft {
    l2_spec_t& spec; // its counters are advanced
    const layout& at;
    room frame;
    host::random_numbers& chance;
    uint16_t& next_id; // the next value for the id field of an IP header

    // Empty, except in the checker: there it is the frame that is examined. If the spec leaves a value to chance or to
    // a counter, the value is copied from this frame.
    formats::bytes model = {};

    std::optional<uint32_t> id = {};          // the id in this frame's IP headers, once it has been chosen
    std::optional<l2_tun_encap_t> encap = {}; // the description of a tunnel whose headers the adapter is to build

    room from(size_t offset) const { return frame.subspan(offset); }
    void adopt(size_t offset, size_t size) const { writer(frame, offset).bytes(formats::within(model, offset, size)); }
    uint32_t value_of(const l2_spec_t::number& number) const {
        return number.mode == word::random ? chance.next() : number.value;
    }
};

void build_frame(draft& work);

// Removes what the spec leaves to the adapter. Each checksum is replaced by the value from which the adapter starts,
// and an inner CRC is removed.
void leave_sums_to_adapter(draft& work);

// Returns the outer headers that an adapter builds from BLOCK before a frame of CARRIED bytes. FOUND holds the headers
// that were received. If the spec leaves a value to chance or to a counter, the value is copied from FOUND.
std::vector<uint8_t> inserted_headers(const l2_spec_t& spec, const l2_tun_encap_t& block, size_t carried,
                                      formats::bytes found);

// build_frame calls these functions first, and l2_build_l2_header after them.
void build_content(draft& work); // the innermost network header and everything after it
void build_tunnel(draft& work);

void build_ipv4(draft& work, size_t offset, l2_ipv4_params_t params, std::optional<uint32_t> checksum);
void sum_transport(draft& work, size_t ip_header, size_t offset, uint8_t protocol);
// Writes an inner Ethernet header.
void build_ethernet(draft& work, size_t offset, const tagging& tags, uint16_t type);
uint16_t inner_type(const layout& at);
uint32_t take_id(draft& work);

}

void l2_build_l2_header(traffic::draft& work); // writes the outermost Ethernet header
void l2_main_fill_payload(traffic::draft& work, traffic::room payload);
void l2_main_generate_tcp_options(traffic::draft& work, uint32_t size); // writes the options after the TCP header

// Replaces the frame's bytes by those of the packet log, but keeps the spec's MAC addresses.
void l2_main_generate_pktlog_packet(traffic::draft& work, const formats::packet_log& log);
