// The checker: whether a frame is one that its spec describes, and if not, which fields differ.
#pragma once
#include "formats/frames/decode.h"
#include "traffic/packet.h"
#include "traffic/spec/spec.h"
#include <optional>

// The differences, by field; none for a good frame. Nothing, with a message, when the packet can't be checked.
std::optional<formats::field_list> l2_main_check_packet(const l2_packet_t& record, const l2_spec_t& spec);

namespace traffic {

// What only the record can tell about a frame.
struct circumstances {
    const char* tag_fault = nullptr;
    bool tag_from_record = false; // and not from the frame
    bool lacks_udp_verdict = false;
    std::optional<uint32_t> crc;
    formats::bytes stacking_header; // with all else before the frame that only the CRC covers
};

size_t bytes_apart(formats::bytes reference, formats::bytes frame); // those that only one of them has count too

}

// Both frames are as on the wire, without their CRC. Two that differ in any byte have a difference.
formats::field_list l2_main_compare_decoded(const formats::l2_decoded_frame& found,
                                            const formats::l2_decoded_frame& reference,
                                            const traffic::circumstances& known);
