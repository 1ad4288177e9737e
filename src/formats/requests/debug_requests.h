// The debug requests, by which the host reads and writes memory and tables of the firmware's processor. They use their
// own request window and doorbell in BAR 0, so the tool can send them while a driver sends other requests.
#pragma once
#include "formats/requests/hwrm.h"

inline constexpr uint32_t hwrm_dbg_window = 0x000, hwrm_dbg_doorbell = 0x100;
inline constexpr uint32_t hwrm_dbg_most_read = 256; // the largest number of 32-bit words that one request reads

namespace debug_request {
inline constexpr uint16_t read_direct = 0xFF10, read_indirect = 0xFF11, write_direct = 0xFF12;
inline constexpr bool is_one(uint16_t type) { return type >= read_direct && type <= write_direct; }
}

struct hwrm_dbg_read_direct_input {
    hwrm_req_hdr_t hdr;
    uint64_t host_dest_addr;
    uint32_t read_addr, read_len32;
};

struct hwrm_dbg_read_indirect_input {
    hwrm_req_hdr_t hdr;
    uint64_t host_dest_addr;
    uint32_t host_dest_addr_len;
    uint8_t indirect_access_type, unused_0[3];
    uint32_t start_index, num_of_entries;
    uint32_t opaque[10];
};

struct hwrm_dbg_write_direct_input {
    hwrm_req_hdr_t hdr;
    uint32_t write_addr, write_len32;
    uint32_t write_data[8];
};

struct hwrm_dbg_output {
    hwrm_resp_hdr_t hdr;
    uint8_t unused[7], valid;
};

static_assert(sizeof(hwrm_dbg_read_direct_input) == 32 && sizeof(hwrm_dbg_read_indirect_input) == 80);
static_assert(sizeof(hwrm_dbg_write_direct_input) == 56 && sizeof(hwrm_dbg_output) == 16);

enum indirect_access_type : uint8_t {
    TE_MGMT_FILTERS_L2,
    TE_MGMT_FILTERS_L3L4,
    RE_MGMT_FILTERS_L2,
    RE_MGMT_FILTERS_L3L4,
    STAT_CTXS,
    CFA_TX_L2_TCAM,
    CFA_RX_L2_TCAM,
    CFA_TX_IPV6_SUBNET_TCAM,
    CFA_RX_IPV6_SUBNET_TCAM,
    CFA_TX_SRC_PROPERTIES_TCAM,
    CFA_RX_SRC_PROPERTIES_TCAM,
    CFA_VEB_LOOKUP_TCAM,
    CFA_TX_PROFILE_LOOKUP_TCAM,
    CFA_RX_PROFILE_LOOKUP_TCAM,
    CFA_TX_LOOKUP_TCAM,
    CFA_RX_LOOKUP_TCAM,
};

namespace formats {

// A table that has to be read through two registers: write the number of an entry to INDEX, then read the entry at
// DATA. Both are addresses that the management processor uses.
struct indirect_table {
    uint32_t dwords; // the size of an entry, or 0 if this chip doesn't have the table
    uint32_t index, data;
};

indirect_table indirect_table_of(uint32_t type, uint32_t chip_cfg_id);

}
