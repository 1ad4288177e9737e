// The rings that a loaded driver shares with the chip. A ring is a queue of 16-byte entries in host memory. Each ring
// has a chain of memory pages for its entries, and an id by which the chip knows it.
#pragma once
#include <array>
#include <cstdint>
#include <span>
#include <vector>

struct lm_device;

// The memory pages of one ring, and the entries at which the tool and the chip are working.
struct lm_bd_chain_t {
    static constexpr uint8_t bd_size = 16;

    uint8_t* bd_chain_virt = nullptr; // one block of memory that holds all pages
    uint64_t bd_chain_phy = 0;
    uint32_t page_size = 0;
    uint16_t page_cnt = 0, bds_per_page = 0, usable_bds_mask = 0; // the mask of an entry's index in its page
    uint16_t capacity = 0;                                        // the number of entries; the pages may hold more

    // The table of the ring's pages, in the order in which the ring uses them: once with addresses for the host, and
    // once for the chip. A ring without a page table has an empty va_table, and 0 as pa_table_phy.
    std::vector<uint8_t*> va_table;
    uint64_t pa_table_phy = 0;

    uint8_t* next_bd = nullptr; // the entry that the tool fills next, or reads next in a completion ring
    uint8_t* pending = nullptr; // the oldest entry that the chip has still to finish, or null
    uint16_t bd_left = 0, prod_idx = 0, cons_idx = 0, wrap_cnt = 0, page_idx = 0;
};

namespace chip {

inline constexpr uint16_t no_ring = 0xFFFF;

// The memory of one external exact-match table (EEM). The chip looks for a frame's key in such a table, which is in
// host memory because it is too large for the chip.
struct eem_table {
    static constexpr uint32_t record_size = 288, counter_size = 16;

    uint32_t key_size = 0;
    std::array<std::span<uint8_t>, 2> keys; // one table for each hash function: CRC and lookup3
    std::span<uint8_t> records, counters;
    std::vector<uint32_t> taken; // a bit for each record, set if the record is in use
};

// All rings of a device, by their index. The lists are empty while no driver is loaded.
struct rings {
    std::vector<lm_bd_chain_t> tx, rx, agg, cmp;

    // The ids by which the chip knows the rings, or no_ring. The tool chooses them (see rings.h). If the firmware
    // starts the PCI function, it replaces them by ids of its own.
    std::vector<uint16_t> tx_ring_hw_id, rx_ring_hw_id, agg_ring_hw_id;
    std::array<std::vector<uint16_t>, 3> cag_ring_hw_id; // by completion_kind, then by completion slot

    std::array<std::array<eem_table, 2>, 2> eem; // by direction (0 transmit, 1 receive), then by resource
};

}

// Allocates the rings and tables that the settings ask for. Returns 0, 1 if a ring or table can't have the size in the
// settings, or 2 if there is no memory. All allocated memory is put on the resource stack (see resources.h). After a
// failure the caller must free it with um_util_free_resources.
int lm_alloc_resc(lm_device& device);
