// A chain is the memory of one ring. These functions move through its entries. If a function is called when the chain
// doesn't allow it, for example to fill an entry of a full ring, the program ends, because only a fault in the ring
// code can cause this.
#pragma once
#include "chip/instance/chains.h"
#include "formats/rings.h"
#include <cstring>

// Returns the next entry that the host can fill in a ring. The ring must have a free entry.
uint8_t* lm_bd_chain_produce_bd(lm_bd_chain_t& chain);
void lm_bd_chain_bds_consumed(lm_bd_chain_t& chain, uint32_t count); // the chip has finished the COUNT oldest entries

// To take an entry from a completion ring, call both of these functions, in this order.
void lm_bd_chain_bd_produced(lm_bd_chain_t& chain);
const uint8_t* lm_bd_chain_consume_bd(lm_bd_chain_t& chain);

namespace traffic {

uint8_t* entry_at(const lm_bd_chain_t& chain, uint32_t index);

template <class Entry> Entry read_entry(const uint8_t* place) {
    static_assert(sizeof(Entry) == lm_bd_chain_t::bd_size);
    Entry entry;
    std::memcpy(&entry, place, sizeof entry);
    return entry;
}

template <class Entry> void produce(lm_bd_chain_t& chain, const Entry& entry) {
    static_assert(sizeof entry == lm_bd_chain_t::bd_size);
    std::memcpy(lm_bd_chain_produce_bd(chain), &entry, sizeof entry);
}

}
