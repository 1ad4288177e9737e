// The HWRM requests by which a driver starts a PCI function, and stops it again.
#pragma once
#include "formats/requests/hwrm.h"

inline constexpr uint16_t hwrm_none = 0xFFFF; // used as an id, it means "none"
inline constexpr uint16_t hwrm_self = 0xFFFF; // used as the number of a function, it means the sender

// The response to every request that allocates something. Only a ring has a logical id. The id of a filter is longer,
// so it also uses the bytes of the logical id.
struct hwrm_alloc_output {
    hwrm_resp_hdr_t hdr;
    uint16_t id, logical_ring_id;
    uint8_t unused[11], valid;
};
// Frees a VNIC, a ring group, an RSS context or a filter. Their ids have different lengths of at least 16 bits.
struct hwrm_free_input {
    hwrm_req_hdr_t hdr;
    uint64_t id;
};

struct hwrm_func_reset_input {
    hwrm_req_hdr_t hdr;
    uint32_t enables;
    uint16_t vf_id;
    uint8_t func_reset_level, unused;
};
struct hwrm_func_drv_rgtr_input {
    hwrm_req_hdr_t hdr;
    uint32_t flags, enables;
    uint16_t os_type, unused[3];
    uint32_t timestamp, unused_1, vf_req_fwd[8], async_event_fwd[8];
    uint16_t ver_maj, ver_min, ver_upd, unused_2;
};
struct hwrm_func_drv_unrgtr_input {
    hwrm_req_hdr_t hdr;
    uint32_t flags, unused;
};
struct hwrm_func_buf_rgtr_input {
    hwrm_req_hdr_t hdr;
    uint32_t enables;
    uint16_t vf_id, req_buf_num_pages, req_buf_page_size, req_buf_len, resp_buf_len, unused;
    uint64_t req_buf_page_addr[10], error_buf_addr, resp_buf_addr;
};

// Aggregation rings have no type of their own. Their type is hwrm_ring_rx, as for receive rings.
enum hwrm_ring_type : uint8_t { hwrm_ring_l2_cmpl = 0, hwrm_ring_tx = 1, hwrm_ring_rx = 2 };
inline constexpr uint8_t hwrm_int_mode_msix = 2;
struct hwrm_ring_alloc_input {
    hwrm_req_hdr_t hdr;
    uint32_t enables;
    uint8_t ring_type, unused[3];
    uint64_t page_tbl_addr; // if page_tbl_depth is 0, this is the address of the ring's entries
    uint32_t fbo;
    uint8_t page_size, page_tbl_depth, unused_1[2]; // a page has 2 to the power of PAGE_SIZE bytes
    uint32_t length;                                // the number of entries
    uint16_t logical_id, cmpl_ring_id, queue_id, unused_2[3], ring_arb_cfg, unused_3[3];
    uint32_t stat_ctx_id, unused_4, max_bw;
    uint8_t int_mode, unused_5[11];
};
struct hwrm_ring_free_input {
    hwrm_req_hdr_t hdr;
    uint8_t ring_type, unused;
    uint16_t ring_id, unused_1[6];
};
struct hwrm_ring_grp_alloc_input {
    hwrm_req_hdr_t hdr;
    uint16_t cr, rr, ar, sc; // the completion ring, receive ring, aggregation ring and statistics context
};
struct hwrm_queue_qcfg_input {
    hwrm_req_hdr_t hdr;
    uint32_t flags, queue_id; // FLAGS is 0 for transmit, 1 for receive
};

struct hwrm_vnic_alloc_input {
    hwrm_req_hdr_t hdr;
    uint32_t flags, unused;
};
struct hwrm_vnic_cfg_input {
    enum : uint32_t { has_dflt_ring_grp = 1, has_rss_rule = 2, has_cos_rule = 4, has_lb_rule = 8, has_mru = 0x10 };
    hwrm_req_hdr_t hdr;
    uint32_t flags, enables;
    uint16_t vnic_id, dflt_ring_grp, rss_rule, cos_rule, lb_rule, mru, unused[6];
};
struct hwrm_vnic_tpa_cfg_input {
    enum : uint32_t { tpa = 1, gro = 8 };
    hwrm_req_hdr_t hdr;
    uint32_t flags, enables;
    uint16_t vnic_id, max_agg_segs, max_aggs, unused;
    uint32_t max_agg_timer, min_agg_len;
};
inline constexpr uint32_t hwrm_rss_entries = 128, hwrm_rss_key_size = 40; // each entry has one byte
struct hwrm_vnic_rss_cfg_input {
    hwrm_req_hdr_t hdr;
    uint32_t hash_type, unused;
    uint64_t ring_grp_tbl_addr, hash_key_tbl_addr;
    uint16_t rss_ctx_idx, unused_1[3];
};

struct hwrm_cfa_l2_filter_alloc_input {
    enum : uint32_t { has_l2_addr = 1, has_l2_addr_mask = 2, has_dst_id = 0x8000 };
    hwrm_req_hdr_t hdr;
    uint32_t flags, enables; // FLAGS is 0 for transmit, 1 for receive
    uint8_t l2_addr[6], unused[2], l2_addr_mask[6];
    uint16_t l2_ovlan, l2_ovlan_mask, l2_ivlan, l2_ivlan_mask, unused_1;
    uint8_t t_l2_addr[6], unused_2[2], t_l2_addr_mask[6];
    uint16_t t_l2_ovlan, t_l2_ovlan_mask, t_l2_ivlan, t_l2_ivlan_mask;
    uint8_t src_type, unused_3;
    uint32_t src_id;
    uint8_t tunnel_type, unused_4;
    uint16_t dst_id, mirror_vnic_id;
    uint8_t pri_hint, unused_5[5];
    uint64_t l2_filter_id_hint;
};
struct hwrm_cfa_l2_filter_alloc_output {
    hwrm_resp_hdr_t hdr;
    uint64_t l2_filter_id;
    uint8_t unused[7], valid;
};
struct hwrm_cfa_l2_set_rx_mask_input {
    enum : uint32_t { bcast = 8 };
    hwrm_req_hdr_t hdr;
    uint32_t vnic_id, mask;
    uint64_t mc_tbl_addr;
    uint32_t num_mc_entries, unused;
    uint64_t vlan_tag_tbl_addr;
    uint32_t num_vlan_tags, unused_1;
};

inline constexpr uint8_t hwrm_lpbk_local = 1;
struct hwrm_port_phy_cfg_input {
    // Bits of FLAGS.
    enum : uint32_t { reset_phy = 1, force = 4 };
    // Bits of ENABLES.
    enum : uint32_t { has_auto_fields = 0x1B, has_lpbk = 0x40, has_force_pause = 0x100 };
    hwrm_req_hdr_t hdr;
    uint32_t flags, enables;
    uint16_t port_id, force_link_speed; // all speeds are in units of 100 Mbit/s
    uint8_t auto_mode, auto_duplex, auto_pause, unused;
    uint16_t auto_link_speed, auto_link_speed_mask;
    uint8_t wirespeed, lpbk, force_pause, unused_1;
    uint32_t preemphasis;
    uint16_t eee_link_speed_mask, unused_2;
    uint32_t tx_lpi_timer, unused_3;
};
struct hwrm_port_mac_cfg_input {
    enum : uint32_t { has_lpbk = 2 };
    hwrm_req_hdr_t hdr;
    uint32_t flags, enables;
    uint16_t port_id;
    uint8_t ipg, lpbk, unused[20]; // priorities and time stamps
};
struct hwrm_port_phy_qcfg_input {
    hwrm_req_hdr_t hdr;
    uint16_t port_id, unused[3];
};
