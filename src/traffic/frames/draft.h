// One frame in the making: from the payload outward, and first as it will be on the wire.
#pragma once
#include "formats/frames/packet_log.h"
#include "host/random.h"
#include "traffic/frames/headers.h"
#include "traffic/frames/layout.h"
#include "traffic/packet.h"
#include <optional>

namespace traffic {

struct draft {
    l2_spec_t& spec; // its counters move on
    const layout& at;
    room frame;
    host::random_numbers& chance;
    uint16_t& next_id; // of IP packets

    // For the checker: what the spec leaves to chance or to a counter is taken from this frame.
    formats::bytes model = {};

    std::optional<uint32_t> id = {};          // this frame's, once it has taken one
    std::optional<l2_tun_encap_t> encap = {}; // of a tunnel that the adapter is to build

    room from(size_t offset) const { return frame.subspan(offset); }
    void adopt(size_t offset, size_t size) const { writer(frame, offset).bytes(formats::within(model, offset, size)); }
    uint32_t value_of(const l2_spec_t::number& number) const {
        return number.mode == word::random ? chance.next() : number.value;
    }
};

void build_frame(draft& work);

// Takes out what the spec has the adapter compute: checksums become their seeds, and the frame loses an inner CRC.
void leave_sums_to_adapter(draft& work);

// What an adapter makes of an encapsulation block, in front of CARRIED bytes. What the spec leaves to chance or to a
// counter is taken from FOUND, which is as long.
std::vector<uint8_t> inserted_headers(const l2_spec_t& spec, const l2_tun_encap_t& block, size_t carried,
                                      formats::bytes found);

// The steps of build_frame, before l2_build_l2_header.
void build_content(draft& work); // the innermost network header and all behind it
void build_tunnel(draft& work);

void build_ipv4(draft& work, size_t offset, l2_ipv4_params_t params, std::optional<uint32_t> checksum);
void sum_transport(draft& work, size_t ip_header, size_t offset, uint8_t protocol);
void build_ethernet(draft& work, size_t offset, const tagging& tags, uint16_t type); // an inner header
uint16_t inner_type(const layout& at);
uint32_t take_id(draft& work);

}

void l2_build_l2_header(traffic::draft& work); // the outermost
void l2_main_fill_payload(traffic::draft& work, traffic::room payload);
void l2_main_generate_tcp_options(traffic::draft& work, uint32_t size); // behind the TCP header

// A logged frame in place of the built one, with the spec's addresses.
void l2_main_generate_pktlog_packet(traffic::draft& work, const formats::packet_log& log);
