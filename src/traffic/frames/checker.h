// Checks whether a frame is one that its spec describes, and if not, which fields differ.
#pragma once
#include "formats/frames/decode.h"
#include "traffic/packet.h"
#include "traffic/spec/spec.h"
#include <optional>

// Returns the fields in which the packet differs from the spec, so the result is empty for a good packet. If the packet
// can't be checked, prints a message and returns nothing.
std::optional<formats::field_list> l2_main_check_packet(const l2_packet_t& record, const l2_spec_t& spec);

namespace traffic {

// What the checker knows of a frame from its packet record, not from the frame's bytes.
struct circumstances {
    const char* tag_fault = nullptr;
    bool tag_from_record = false; // the VLAN tag is in the record, not in the frame
    bool lacks_udp_verdict = false;
    std::optional<uint32_t> crc;
    // The bytes before the frame, which only the CRC covers: a stacking header, for example.
    formats::bytes stacking_header;
};

// The number of bytes that differ. If one frame is longer, its additional bytes are counted too.
size_t bytes_apart(formats::bytes reference, formats::bytes frame);

}

// Compares two frames field by field, and returns the fields that differ. Both frames are as on the wire, without their
// CRC. If any byte differs, the result isn't empty.
formats::field_list l2_main_compare_decoded(const formats::l2_decoded_frame& found,
                                            const formats::l2_decoded_frame& reference,
                                            const traffic::circumstances& known);
