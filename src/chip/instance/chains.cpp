#include "chip/instance/chains.h"
#include "chip/lm_device.h"
#include "host/memory.h"
#include <algorithm>
#include <bit>

namespace {

enum : int { bad_geometry = 1, no_memory = 2 };

struct layout {
    chip::ring_kind kind;
    uint32_t pages;  // at least; more if the settings ask for more entries
    bool last_first; // whether the page table begins with the last page
};

constexpr layout transmit = {chip::tx_ring, 8, true}, receive = {chip::rx_ring, 4, false};
constexpr layout aggregation = {chip::agg_ring, 4, false}, completion = {chip::cmp_ring, 16, true};

bool choose_geometry(const lm_device& device, const layout& ring, lm_bd_chain_t& chain) {
    const uint32_t wanted_size = device.settings.bd_page_size[ring.kind], wanted = device.settings.num_bd[ring.kind];
    chain.page_size = wanted_size != 0 ? wanted_size : 4096;
    if (chain.page_size < chain.bd_size || !std::has_single_bit(chain.page_size)) return false;

    const uint32_t per_page = chain.page_size / chain.bd_size;
    const uint32_t pages = std::max(ring.pages, (wanted + per_page - 1) / per_page);
    if (uint64_t{pages} * per_page > UINT16_MAX) return false;

    chain.page_cnt = static_cast<uint16_t>(pages);
    chain.bds_per_page = static_cast<uint16_t>(per_page);
    chain.usable_bds_mask = static_cast<uint16_t>(per_page - 1);
    chain.capacity = static_cast<uint16_t>(wanted != 0 ? wanted : pages * per_page);
    return true;
}

bool add_page_table(lm_device& device, const layout& ring, lm_bd_chain_t& chain) {
    const auto table = mm_alloc_phys_mem_align_imp(device, chain.page_cnt * sizeof(uint64_t), sizeof(uint64_t));
    if (table.empty()) return false;

    chain.pa_table_phy = host::dma_address(table.data());
    for (size_t i = 0; i < chain.page_cnt; ++i) {
        uint8_t* const page = chain.bd_chain_virt + (ring.last_first ? chain.page_cnt - 1 - i : i) * chain.page_size;
        chain.va_table.push_back(page);
        formats::put(table, i * sizeof(uint64_t), host::dma_address(page));
    }
    return true;
}

void lm_bd_chain_setup(lm_bd_chain_t& chain) {
    chain.next_bd = chain.va_table.empty() ? chain.bd_chain_virt : chain.va_table[0];
    chain.bd_left = chain.capacity;
}

int alloc_chains(lm_device& device, const layout& ring, uint32_t count, std::vector<lm_bd_chain_t>& chains) {
    chains.assign(count, {});
    for (lm_bd_chain_t& chain : chains) {
        if (!choose_geometry(device, ring, chain)) {
            chip::trace(device, trace_error, "Refused: a ring can't use pages of %u bytes\n", chain.page_size);
            return bad_geometry;
        }
        chain.bd_chain_virt = mm_alloc_phys_mem_imp(device, uint64_t{chain.page_cnt} * chain.page_size).data();
        chain.bd_chain_phy = host::dma_address(chain.bd_chain_virt);
        if (!chain.bd_chain_virt) return no_memory;
        if (device.settings.bd_pte_depth[ring.kind] == 1 && !add_page_table(device, ring, chain)) return no_memory;
        lm_bd_chain_setup(chain);
    }
    return 0;
}

int alloc_eem_resource(lm_device& device, const chip::eem_resource& wanted, chip::eem_table& table) {
    constexpr uint32_t fewest_entries = 32 << 10, most_doublings = 12, largest_code = 13;
    if (wanted.flow_counts > largest_code) {
        chip::trace(device, trace_error, "Refused: exact-match tables have size codes from 0 to 13, not %u\n",
                    wanted.flow_counts);
        return bad_geometry;
    }

    const uint64_t entries = uint64_t{fewest_entries} << std::min(wanted.flow_counts, most_doublings);
    table.key_size = wanted.short_keys ? 32 : 64;
    const std::pair<std::span<uint8_t>&, uint32_t> blocks[] = {{table.keys[0], table.key_size},
                                                               {table.keys[1], table.key_size},
                                                               {table.records, table.record_size},
                                                               {table.counters, table.counter_size}};
    for (const auto& [block, entry_size] : blocks) {
        block = mm_alloc_phys_mem_imp(device, entries * entry_size);
        if (block.empty()) return no_memory;
    }
    table.taken.assign(entries / 32, 0);
    return 0;
}

int lm_eem_alloc_tables(lm_device& device) {
    for (size_t direction = 0; direction < device.rings.eem.size(); ++direction) {
        const auto& wanted = device.settings.eem[direction];
        for (size_t i = 0; wanted.on && i < wanted.resources.size(); ++i) {
            const int status = alloc_eem_resource(device, wanted.resources[i], device.rings.eem[direction][i]);
            if (status != 0) return status;
        }
    }
    return 0;
}

}

int lm_alloc_resc(lm_device& device) {
    const chip::settings& settings = device.settings;
    chip::rings& rings = device.rings;
    chip::on_release(device, [&rings] { rings = {}; });

    rings.tx_ring_hw_id.assign(settings.tx_ring_cnt, chip::no_ring);
    rings.rx_ring_hw_id.assign(settings.rx_ring_cnt, chip::no_ring);
    rings.agg_ring_hw_id.assign(settings.agg_ring_cnt, chip::no_ring);
    for (size_t kind = 0; kind < rings.cag_ring_hw_id.size(); ++kind)
        rings.cag_ring_hw_id[kind].assign(settings.cag_ring_cnt[kind], chip::no_ring);

    int status = lm_eem_alloc_tables(device);
    if (status == 0) status = alloc_chains(device, transmit, settings.tx_ring_cnt, rings.tx);
    if (status == 0) status = alloc_chains(device, receive, settings.rx_ring_cnt, rings.rx);
    if (status == 0) status = alloc_chains(device, aggregation, settings.agg_ring_cnt, rings.agg);
    if (status == 0) status = alloc_chains(device, completion, std::ranges::max(settings.cag_ring_cnt), rings.cmp);
    return status;
}
