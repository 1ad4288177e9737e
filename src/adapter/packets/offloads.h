// The work on frames that the chip does in place of the driver. For frames to send, it adds checksums, CRCs and VLAN
// tags, and cuts long frames into segments. For received frames, it checks checksums, computes hashes, and joins
// segments.
#pragma once
#include "adapter/packets/headers.h"
#include "formats/rings.h"

namespace adapter {

// LFLAGS are the flags of a transmit descriptor. Writes the CRCs and checksums that these flags ask for, and no others.
// A CRC makes the frame longer.
void finish_frame(Frame& frame, uint16_t lflags, uint16_t configured_tpid);

// Returns segment NUMBER of a long TCP frame, still without its checksums. Returns an empty frame after the last
// segment.
Frame cut_segment(formats::bytes frame, const Headers& headers, size_t header_size, size_t mss, size_t number);

// Returns the headers of a received TCP segment, without the fields that may differ between the segments of a flow.
// Segments are only joined if these headers are the same.
Frame common_headers(formats::bytes segment, const Headers& headers);
// Makes a complete frame of several TCP segments: corrects the lengths and checksums in JOINED, and returns it. JOINED
// holds the headers of the first segment and the data of all segments.
Frame join_segments(Frame joined, const Headers& headers, uint16_t configured_tpid);

void insert_tag(Frame& frame, uint32_t cfa_meta, uint16_t configured_tpid);
// Puts the outer headers of a tunnel before the frame, and writes their lengths and their IP checksum.
void encapsulate(Frame& frame, formats::bytes outer_headers, bool ipv6);
// Removes the VLAN tag from the frame. Returns this tag as TPID << 16 | TCI, or 0 if the frame had none.
uint32_t strip_tag(Frame& frame, uint16_t configured_tpid);

completion::itype kind_of(const Headers& headers);
// Returns which checksums were checked, and which of them are wrong.
completion_tail verify(formats::bytes frame, const Headers& headers);

// Returns the RSS hash of the fields that HASH_TYPE selects, or 0 if the frame has none of them. HASH_TYPE has the same
// bits as in the requests to the firmware.
uint32_t rss_hash(formats::bytes key, uint32_t hash_type, formats::bytes frame, const Layer& ip);

}
