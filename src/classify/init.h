// Both engines from their reset to a working default, and the transmit engine before a packet with outer headers.
#pragma once
#include "classify/actions/records.h"

// 1: the memories don't get ready, or the host has none for the EEM tables. What it takes goes back at the unload.
int lm_cfa_init(lm_device& device);

// Stores the headers, and points the transmit record that was activated last at them. On any chip.
void lm_cfa_tx_encap(lm_device& device, const cfa_tunnel_t& tunnel, bool ttl);
