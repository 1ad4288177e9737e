// Adds keys to the lookup tables of a classification engine (see engine.h), and sets what happens to the packets that
// have these keys. An engine can find a packet by its exact-match key, by its wildcard key, or by the properties of its
// source.
// - Each function returns 0, or 1 if it can't add the key. TAKEN receives the index of the table entry that holds the
//   key.
#pragma once
#include "classify/actions/records.h"

// Adds an exact-match key. ACTION is the address of an action record in the action SRAM.
int lm_cfa_add_em_record(lm_device& device, classify::engine side, const cfa_lookup_t& lookup, uint32_t action,
                         uint32_t index, uint32_t* taken = nullptr);
// Adds a wildcard key. If BESIDE_EM is true, the exact-match lookup of the key's profile stays switched on.
int lm_cfa_add_tcam_record(lm_device& device, classify::engine side, const cfa_lookup_t& lookup, uint32_t action,
                           bool beside_em, uint32_t index, uint32_t* taken = nullptr);
// Adds a key for the properties of a source. VALUE is the source interface on the receive side, and the address of a
// source record on the transmit side.
int lm_cfa_add_sp_tcam_record(lm_device& device, classify::engine side, const cfa_lookup_t& lookup, uint16_t value,
                              uint32_t index, uint32_t* taken = nullptr);
// Adds an exact-match key to a table in host memory. The engine's eem_idx (see classify/state.h) selects the table.
// Packets with this key get the action record that is prepared for the table.
int lm_cfa_add_eem_record(lm_device& device, classify::engine side, const cfa_lookup_t& lookup, uint32_t index,
                          const cfa_encap_t* headers = nullptr);
