// A packet's outer headers, handed to the transmit engine before the packet is.
#pragma once
#include "classify/actions/records.h"

// Stores the headers, and points the transmit record that was activated last at them. On any chip. 1: a table refused,
// and the packet would get another's headers.
int lm_cfa_tx_encap(lm_device& device, const cfa_tunnel_t& tunnel, bool with_ttl);

namespace classify {

// Why the chip can't put these headers in front of a packet, as things stand; null when it can.
const char* encapsulation_obstacle(lm_device& device, const cfa_encap_t& headers);

}
