// The rings that a loaded driver shares with the chip: chains of 16-byte entries in host memory, and their ids.
#pragma once
#include <array>
#include <cstdint>
#include <span>
#include <vector>

struct lm_device;

struct lm_bd_chain_t {
    static constexpr uint8_t bd_size = 16;

    uint8_t* bd_chain_virt = nullptr; // one block of all pages
    uint64_t bd_chain_phy = 0;
    uint32_t page_size = 0;
    uint16_t page_cnt = 0, bds_per_page = 0, usable_bds_mask = 0; // no entry of a page is reserved
    uint16_t capacity = 0;                                        // entries of the ring; its pages may hold more

    // The pages in the order of the ring, for the host and for the chip. Empty and 0 without a page table.
    std::vector<uint8_t*> va_table;
    uint64_t pa_table_phy = 0;

    uint8_t* next_bd = nullptr; // the entry to fill next; of a completion ring the one to look at
    uint8_t* pending = nullptr; // the oldest that isn't consumed yet
    uint16_t bd_left = 0, prod_idx = 0, cons_idx = 0, wrap_cnt = 0, page_idx = 0;
};

namespace chip {

inline constexpr uint16_t no_ring = 0xFFFF;

// The host memory of one resource of the external exact-match tables.
struct eem_table {
    static constexpr uint32_t record_size = 288, counter_size = 16;

    uint32_t key_size = 0;
    std::array<std::span<uint8_t>, 2> keys; // by hash: CRC, lookup3
    std::span<uint8_t> records, counters;
    std::vector<uint32_t> taken; // a bit for each record
};

// By the ring's index; all empty while no driver is loaded.
struct rings {
    std::vector<lm_bd_chain_t> tx, rx, agg, cmp;

    // From the tool's pools, or no_ring; a firmware that brings the function up gives its own in their place.
    std::vector<uint16_t> tx_ring_hw_id, rx_ring_hw_id, agg_ring_hw_id;
    std::array<std::vector<uint16_t>, 3> cag_ring_hw_id; // by completion_kind and slot

    std::array<std::array<eem_table, 2>, 2> eem; // by direction and resource, as in the settings
};

}

// The chains and tables that the settings ask for, on the resource stack. 0; 1 for a geometry that no chain can have,
// 2 without memory. What it got before a failure stays on the stack.
int lm_alloc_resc(lm_device& device);
