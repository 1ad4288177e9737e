// Walking a chain. A broken precondition is a fault of the ring code, and ends the program.
#pragma once
#include "chip/instance/chains.h"
#include "formats/rings.h"
#include <cstring>

// A ring that the host fills.
uint8_t* lm_bd_chain_produce_bd(lm_bd_chain_t& chain);               // the entry to fill; there must be room
void lm_bd_chain_bds_consumed(lm_bd_chain_t& chain, uint32_t count); // the chip is done with the oldest ones

// A completion ring: both, for each entry that is taken.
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
