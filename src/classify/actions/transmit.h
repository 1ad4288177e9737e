// Lets the chip put outer headers (a tunnel) in front of a packet that is sent. The headers are stored in the transmit
// engine before the packet is sent.
#pragma once
#include "classify/actions/records.h"

// Stores the outer headers, and makes the transmit action record that was activated last point to them. Returns 0, or 1
// if a table has no room for them. Don't send the packet then, because it would get the headers of another packet.
int lm_cfa_tx_encap(lm_device& device, const cfa_tunnel_t& tunnel, bool with_ttl);

namespace classify {

// Returns why the chip can't put these headers in front of a packet at present, or null if it can.
const char* encapsulation_obstacle(lm_device& device, const cfa_encap_t& headers);

}
