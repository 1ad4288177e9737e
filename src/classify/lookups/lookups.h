// The third stage: a flow's key leads to its action record, exactly or with wildcards, or to its source's properties.
#pragma once
#include "classify/actions/records.h"

// ACTION is the address of a record in the SRAM.
int lm_cfa_add_em_record(lm_device& device, classify::engine side, const cfa_lookup_t& lookup, uint32_t action,
                         uint32_t index, uint32_t* taken = nullptr);
// BESIDE_EM: the profile keeps its exact-match lookup.
int lm_cfa_add_tcam_record(lm_device& device, classify::engine side, const cfa_lookup_t& lookup, uint32_t action,
                           bool beside_em, uint32_t index, uint32_t* taken = nullptr);
// VALUE: the source interface on the receive side, a source record's address on the other.
int lm_cfa_add_sp_tcam_record(lm_device& device, classify::engine side, const cfa_lookup_t& lookup, uint16_t value,
                              uint32_t index, uint32_t* taken = nullptr);
// Into the side's table eem_idx in host memory, with the action that is staged for it.
int lm_cfa_add_eem_record(lm_device& device, classify::engine side, const cfa_lookup_t& lookup, uint32_t index,
                          const cfa_encap_t* headers = nullptr);
