// The third stage of an engine looks up the packet's flow: its exact-match key, its wildcard key, or the properties of
// its source. Each function adds one key and what it leads to. Each returns 0, or 1 if it can't add the key. TAKEN
// receives the index of the entry.
#pragma once
#include "classify/actions/records.h"

// ACTION is the address of an action record in the action SRAM.
int lm_cfa_add_em_record(lm_device& device, classify::engine side, const cfa_lookup_t& lookup, uint32_t action,
                         uint32_t index, uint32_t* taken = nullptr);
// If BESIDE_EM is true, the profile keeps its exact-match lookup.
int lm_cfa_add_tcam_record(lm_device& device, classify::engine side, const cfa_lookup_t& lookup, uint32_t action,
                           bool beside_em, uint32_t index, uint32_t* taken = nullptr);
// VALUE is the source interface on the receive side, and the address of a source record on the transmit side.
int lm_cfa_add_sp_tcam_record(lm_device& device, classify::engine side, const cfa_lookup_t& lookup, uint16_t value,
                              uint32_t index, uint32_t* taken = nullptr);
// Adds the key to an EEM table in host memory: the one that the side's eem_idx selects. The key leads to the action
// record that is prepared for this table.
int lm_cfa_add_eem_record(lm_device& device, classify::engine side, const cfa_lookup_t& lookup, uint32_t index,
                          const cfa_encap_t* headers = nullptr);
