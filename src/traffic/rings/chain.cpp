#include "traffic/rings/chain.h"
#include "host/trace.h"
#include <cstdlib>

namespace {

void stop_if(bool broken, const char* condition, host::trace_point at = trace_error) {
    if (!broken) return;

    host::trace(at, nullptr, "Condition failed: if(%s)\n", condition);
    host::trace(at, nullptr, "DEBUG BREAK!\n");
    os_if_trace_flush_ring();
    std::abort();
}

// Moves an index and the pointer to its entry to the next entry. To save time, the page table is only read at the end
// of a page.
void step(const lm_bd_chain_t& chain, uint16_t& index, uint8_t*& entry) {
    if (++index == chain.capacity) index = 0;
    entry = index & chain.usable_bds_mask ? entry + chain.bd_size : traffic::entry_at(chain, index);
}

uint8_t* lm_bd_advance_next_bd(lm_bd_chain_t& chain, uint16_t& index) {
    uint8_t* const passed = chain.next_bd;
    step(chain, index, chain.next_bd);
    if (index == 0) ++chain.wrap_cnt;
    if ((index & chain.usable_bds_mask) == 0) chain.page_idx = index / chain.bds_per_page;
    return passed;
}

}

uint8_t* traffic::entry_at(const lm_bd_chain_t& chain, uint32_t index) {
    if (chain.va_table.empty()) return chain.bd_chain_virt + index * chain.bd_size;
    return chain.va_table[index / chain.bds_per_page] + (index & chain.usable_bds_mask) * chain.bd_size;
}

uint8_t* lm_bd_chain_produce_bd(lm_bd_chain_t& chain) {
    stop_if(chain.bd_left == 0, "!bd_chain->bd_left");
    if (!chain.pending) chain.pending = chain.next_bd;
    --chain.bd_left;
    return lm_bd_advance_next_bd(chain, chain.prod_idx);
}

void lm_bd_chain_bds_consumed(lm_bd_chain_t& chain, uint32_t count) {
    stop_if(chain.bd_left + count > chain.capacity, "bd_chain->bd_left > bd_chain->capacity");
    chain.bd_left = static_cast<uint16_t>(chain.bd_left + count);
    for (; count > 0; --count) step(chain, chain.cons_idx, chain.pending);
    if (chain.bd_left == chain.capacity) chain.pending = nullptr;
}

void lm_bd_chain_bd_produced(lm_bd_chain_t& chain) {
    stop_if(chain.bd_left == 0, "bd_chain->bd_left < 1");
    if (!chain.pending) chain.pending = chain.next_bd;
    --chain.bd_left;
    step(chain, chain.prod_idx, chain.pending);
}

const uint8_t* lm_bd_chain_consume_bd(lm_bd_chain_t& chain) {
    stop_if(chain.bd_left == chain.capacity, "bd_chain->bd_left == bd_chain->capacity");
    ++chain.bd_left;
    return lm_bd_advance_next_bd(chain, chain.cons_idx);
}
