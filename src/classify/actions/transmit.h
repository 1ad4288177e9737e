// A packet's outer headers, handed to the transmit engine before the packet is.
#pragma once
#include "classify/actions/records.h"

// Stores the headers, and points the transmit record that was activated last at them. On any chip.
void lm_cfa_tx_encap(lm_device& device, const cfa_tunnel_t& tunnel, bool with_ttl);
