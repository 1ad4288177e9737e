// What the chip does to a frame that it sends, and finds out about one that it receives.
#pragma once
#include "adapter/packets/headers.h"
#include "formats/rings.h"

namespace adapter {

// The CRCs and checksums that LFLAGS ask for, and no others. A CRC makes the frame longer.
void finish_frame(Frame& frame, uint16_t lflags, uint16_t configured_tpid);

// Segment NUMBER of a TCP frame, its checksums still to be made. Empty behind the last one.
Frame cut_segment(formats::bytes frame, const Headers& headers, size_t header_size, size_t mss, size_t number);

// The other way: what the segments of a flow have alike, and the frame that they make, from the first one's headers.
Frame common_headers(formats::bytes segment, const Headers& headers);
Frame join_segments(Frame joined, const Headers& headers, uint16_t configured_tpid);

void insert_tag(Frame& frame, uint32_t cfa_meta, uint16_t configured_tpid);
void encapsulate(Frame& frame, formats::bytes outer_headers, bool ipv6); // makes their lengths and the IP header's sum
uint32_t strip_tag(Frame& frame, uint16_t configured_tpid);              // TPID << 16 | TCI; 0: there was none

completion::itype kind_of(const Headers& headers);
completion_tail verify(formats::bytes frame, const Headers& headers); // which sums were checked, and which are wrong

// Of the fields that HASH_TYPE names, as the firmware's interface has them; 0: the frame has none.
uint32_t rss_hash(formats::bytes key, uint32_t hash_type, formats::bytes frame, const Layer& ip);

}
