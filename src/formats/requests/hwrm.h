// HWRM requests and responses. HWRM is the protocol by which the tool asks the firmware to do something. All numbers
// begin with their lowest byte. The firmware writes the last byte of a response, VALID, after all others, so that the
// tool knows when the response is complete.
#pragma once
#include <cstdint>

enum hwrm_type : uint16_t {
    HWRM_VER_GET = 0x0000,
    HWRM_FUNC_RESET = 0x0011,
    HWRM_FUNC_QCAPS = 0x0015,
    HWRM_FUNC_QCFG = 0x0016,
    HWRM_FUNC_CFG = 0x0017,
    HWRM_FUNC_DRV_UNRGTR = 0x001A,
    HWRM_FUNC_DRV_RGTR = 0x001D,
    HWRM_FUNC_BUF_RGTR = 0x001F,
    HWRM_PORT_PHY_CFG = 0x0020,
    HWRM_PORT_MAC_CFG = 0x0021,
    HWRM_PORT_PHY_QCFG = 0x0027,
    HWRM_QUEUE_QCFG = 0x0031,
    HWRM_VNIC_ALLOC = 0x0040,
    HWRM_VNIC_FREE = 0x0041,
    HWRM_VNIC_CFG = 0x0042,
    HWRM_VNIC_TPA_CFG = 0x0044,
    HWRM_VNIC_RSS_CFG = 0x0046,
    HWRM_RING_ALLOC = 0x0050,
    HWRM_RING_FREE = 0x0051,
    HWRM_RING_GRP_ALLOC = 0x0060,
    HWRM_RING_GRP_FREE = 0x0061,
    HWRM_VNIC_RSS_COS_LB_CTX_ALLOC = 0x0070,
    HWRM_VNIC_RSS_COS_LB_CTX_FREE = 0x0071,
    HWRM_CFA_L2_FILTER_ALLOC = 0x0090,
    HWRM_CFA_L2_FILTER_FREE = 0x0091,
    HWRM_CFA_L2_SET_RX_MASK = 0x0093,
    HWRM_FW_RESET = 0x00C0,
    HWRM_SELFTEST_RETRIEVE_SERDES_DATA = 0x0203,
    HWRM_MFG_FRU_WRITE_CONTROL = 0x0205,
    HWRM_MFG_OTP_CFG = 0x0207,
    HWRM_MFG_OTP_QCFG = 0x0208,
    HWRM_MFG_HDMA_TEST = 0x0209,
    HWRM_DBG_ERASE_NVM = 0xFF15,
    HWRM_NVM_GET_VARIABLE = 0xFFF1,
    HWRM_NVM_SET_VARIABLE = 0xFFF2,
    HWRM_NVM_MODIFY = 0xFFF4,
    HWRM_NVM_GET_DEV_INFO = 0xFFF6,
    HWRM_NVM_ERASE_DIR_ENTRY = 0xFFF7,
    HWRM_NVM_FIND_DIR_ENTRY = 0xFFF9,
    HWRM_NVM_GET_DIR_ENTRIES = 0xFFFA,
    HWRM_NVM_GET_DIR_INFO = 0xFFFB,
    HWRM_NVM_RAW_DUMP = 0xFFFC,
    HWRM_NVM_READ = 0xFFFD,
    HWRM_NVM_WRITE = 0xFFFE,
    HWRM_NVM_RAW_WRITE_BLK = 0xFFFF,
};

enum hwrm_error : uint16_t {
    HWRM_ERR_SUCCESS = 0,
    HWRM_ERR_FAIL = 1,
    HWRM_ERR_INVALID_PARAMS = 2,
    HWRM_ERR_RESOURCE_ACCESS_DENIED = 3,
    HWRM_ERR_RESOURCE_ALLOC_ERROR = 4,
    HWRM_ERR_CMD_NOT_SUPPORTED = 0xFFFF,
};

// To send a request, the tool writes it to this window in BAR 0, and then writes to the doorbell.
inline constexpr uint32_t hwrm_window = 0x200, hwrm_window_size = 128, hwrm_doorbell = 0x300;
// The request window and the doorbell for the firmware of the KONG, another processor of the chip.
inline constexpr uint32_t hwrm_kong_window = 0xC00, hwrm_kong_doorbell = 0xD00;

struct hwrm_req_hdr_t {
    uint16_t req_type, cmpl_ring, seq_id, target_id;
    uint64_t resp_addr;
};
struct hwrm_resp_hdr_t {
    uint16_t error_code, req_type, seq_id, resp_len;
};

struct hwrm_ver_get_input {
    hwrm_req_hdr_t hdr;
    uint8_t hwrm_intf_maj, hwrm_intf_min, hwrm_intf_upd, unused[5];
};
struct hwrm_ver_get_output {
    hwrm_resp_hdr_t hdr;
    uint8_t intf_maj, intf_min, intf_upd, intf_rsvd;
    uint8_t fw_maj, fw_min, fw_bld, fw_rsvd;
    uint8_t unused[112];
    uint16_t hwrm_intf_major, hwrm_intf_minor, hwrm_intf_build;
    uint8_t unused_1, valid;
};

struct hwrm_func_qcaps_input { // also for FUNC_QCFG
    hwrm_req_hdr_t hdr;
    uint16_t fid, unused[3];
};
struct hwrm_func_qcaps_output {
    hwrm_resp_hdr_t hdr;
    uint16_t fid, port_id;
    uint32_t flags;
    uint8_t mac_address[6];
    uint16_t max_rsscos_ctx, max_cmpl_rings, max_tx_rings, max_rx_rings, max_l2_ctxs, max_vnics;
    uint16_t first_vf_id, max_vfs, max_stat_ctx;
    uint8_t unused[7], valid;
};
struct hwrm_func_qcfg_output {
    hwrm_resp_hdr_t hdr;
    uint16_t fid, port_id;
    uint8_t unused[32];
    uint32_t dflt_vnic_id;
    uint8_t unused_1[7], valid;
};
struct hwrm_func_cfg_input {
    hwrm_req_hdr_t hdr;
    uint16_t fid, unused;
    uint32_t flags, enables;
    uint16_t admin_mtu, mru;
    uint16_t num_rsscos_ctxs, num_cmpl_rings, num_tx_rings, num_rx_rings;
    uint16_t num_l2_ctxs, num_vnics, num_stat_ctxs, num_hw_ring_grps;
    uint8_t unused_1[38]; // addresses, bandwidth, VLANs
    uint16_t num_mcast_filters, unused_2[12];
};

struct hwrm_nvm_variable_input { // NVM_GET_VARIABLE and NVM_SET_VARIABLE
    hwrm_req_hdr_t hdr;
    uint64_t data_addr;
    uint16_t data_len, option_num, dimensions, index[4]; // DATA_LEN is in bits
    uint8_t flags, unused;
};
inline constexpr uint8_t hwrm_nvm_factory_default = 0x80;
struct hwrm_nvm_get_variable_output {
    hwrm_resp_hdr_t hdr;
    uint8_t unused[6], cmd_err, valid;
};
inline constexpr uint8_t hwrm_nvm_no_such_variable = 1;

struct hwrm_nvm_modify_input {
    hwrm_req_hdr_t hdr;
    uint64_t host_src_addr;
    uint16_t dir_idx, flags;
    uint32_t offset, len, unused;
};
struct hwrm_nvm_get_dev_info_output {
    hwrm_resp_hdr_t hdr;
    uint32_t nvram_size;
    uint8_t unused[3], valid;
};
struct hwrm_nvm_erase_dir_entry_input {
    hwrm_req_hdr_t hdr;
    uint16_t dir_idx, unused[3];
};
struct hwrm_nvm_find_dir_entry_input {
    hwrm_req_hdr_t hdr;
    uint32_t enables; // 1 if only dir_idx is used to find the entry
    uint16_t dir_idx, dir_type, dir_ordinal, dir_ext;
    uint8_t opt_ordinal, unused[3];
};
struct hwrm_nvm_find_dir_entry_output {
    hwrm_resp_hdr_t hdr;
    uint32_t dir_item_length, dir_data_length, fw_ver;
    uint16_t dir_ordinal, dir_idx;
    uint8_t unused[7], valid;
};
struct hwrm_nvm_get_dir_entries_input {
    hwrm_req_hdr_t hdr;
    uint64_t host_dest_addr;
};
struct hwrm_nvm_get_dir_info_output {
    hwrm_resp_hdr_t hdr;
    uint32_t entries, entry_length;
    uint8_t unused[7], valid;
};
struct hwrm_nvm_raw_input { // NVM_RAW_DUMP and NVM_RAW_WRITE_BLK
    hwrm_req_hdr_t hdr;
    uint64_t host_addr;
    uint32_t offset, len;
};
struct hwrm_nvm_read_input {
    hwrm_req_hdr_t hdr;
    uint64_t host_dest_addr;
    uint16_t dir_idx, unused;
    uint32_t offset, len, unused_1;
};
struct hwrm_nvm_write_input {
    hwrm_req_hdr_t hdr;
    uint64_t host_src_addr;
    uint16_t dir_type, dir_ordinal, dir_ext, dir_attr;
    uint32_t dir_data_length;
    uint16_t option, flags;
    uint32_t dir_item_length, unused[2], checksum; // CHECKSUM is the sum of the data's 32-bit words
};
struct hwrm_dbg_erase_nvm_input {
    hwrm_req_hdr_t hdr;
    uint32_t flags, unused; // FLAGS is 1 to erase everything
};

struct hwrm_fw_reset_input {
    hwrm_req_hdr_t hdr;
    uint8_t embedded_proc_type, selfrst_status, host_idx, flags, unused[4];
};
struct hwrm_selftest_retrieve_serdes_data_input {
    hwrm_req_hdr_t hdr;
    uint64_t resp_data_addr;
    uint32_t resp_data_offset;
    uint16_t data_len;
    uint8_t flags, options, unused[8]; // the lowest four bits of OPTIONS are the lane
};
inline constexpr uint8_t hwrm_eye_projection = 0x08, hwrm_pcie_serdes_test = 0x10;

struct hwrm_mfg_fru_write_control_input {
    hwrm_req_hdr_t hdr;
    uint32_t fru_lock, unused;
};
struct hwrm_mfg_otp_cfg_input {
    hwrm_req_hdr_t hdr;
    uint32_t enables; // bit 0 for crid, bit 1 for srt_rev_id, bit 2 for crt_rev_id
    uint16_t crid_cfg_value, srt_rev_id_cfg_value, crt_rev_id_cfg_value, unused[3];
};
struct hwrm_mfg_otp_qcfg_input {
    hwrm_req_hdr_t hdr;
    uint32_t enables, unused;
};
struct hwrm_mfg_otp_qcfg_output {
    hwrm_resp_hdr_t hdr;
    uint32_t enc_device_type;
    uint16_t crid, srt_rev_id, crt_rev_id, sbi_rev_id;
    uint8_t unused[3], valid;
};
struct hwrm_mfg_hdma_test_input {
    hwrm_req_hdr_t hdr;
    uint64_t host_src_data_addr, host_dst_data_addr;
    uint8_t user_data_pattern[8];
    uint16_t timeout, repeat_count, subtype, data_len;
};
