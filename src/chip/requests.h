// Requests to the firmware for the NVRAM, for the production and for tests. Each prints why it failed.
#pragma once
#include "chip/lm_device.h"

struct fw_version {
    uint8_t intf_maj, intf_min, intf_upd;    // of the request interface
    uint8_t fw_maj, fw_min, fw_bld, fw_rsvd; // of the firmware
};
hwrm_status fw_get_hwrm_version(lm_device& device, fw_version& version);
hwrm_status fw_warmboot_reset(lm_device& device);

// NVRAM items by their place in the directory, and the raw NVRAM.
struct nvm_found {
    uint16_t dir_idx;
    uint32_t data_length, item_length;
};
hwrm_status nvm_find_dir_entry(lm_device& device, uint32_t enables, uint16_t dir_idx, uint16_t dir_type,
                               uint16_t dir_ordinal, uint16_t dir_ext, uint8_t opt_ordinal, nvm_found& found);
hwrm_status nvm_get_dir_header(lm_device& device, uint32_t& entries, uint32_t& entry_length);
hwrm_status nvm_get_dir_entries(lm_device& device, std::span<uint8_t> entries);
hwrm_status nvm_dir_erase(lm_device& device, uint16_t dir_idx);
hwrm_status fw_dump(lm_device& device, uint16_t dir_idx, uint32_t offset, std::span<uint8_t> data);
hwrm_status fw_raw_dump(lm_device& device, uint32_t offset, std::span<uint8_t> data);
hwrm_status fw_nvm_modify(lm_device& device, uint16_t dir_idx, uint32_t offset, std::span<const uint8_t> data);
hwrm_status fw_raw_write(lm_device& device, uint32_t address, std::span<const uint8_t> data);
uint32_t nvm_get_nvm_size(lm_device& device); // 0: unknown
hwrm_status nvm_erase_cmd(lm_device& device); // everything

struct nvm_item {
    uint16_t dir_type, dir_ordinal, dir_ext, dir_attr, option, flags;
    uint32_t item_length; // room in the NVRAM, from the data's length on
};
hwrm_status fw_raw_pg(lm_device& device, const nvm_item& item, std::span<const uint8_t> data);

// Configuration variables, by number; DATA holds BITS bits. INDEX counts ports or functions, 0 for the only one.
hwrm_status nvm_getvar(lm_device& device, uint16_t option, uint16_t bits, uint32_t index, std::span<uint8_t> data);
hwrm_status nvm_setvar(lm_device& device, uint16_t option, uint16_t bits, uint16_t index, bool factory_default,
                       std::span<const uint8_t> data);

struct otp_values {
    uint32_t enc_device_type;
    uint16_t crid, sbi_rev_id, srt_rev_id, crt_rev_id;
};
hwrm_status get_otp_values(lm_device& device, otp_values& values);
hwrm_status set_otp_values(lm_device& device, uint16_t crid, uint16_t srt_rev_id, uint16_t crt_rev_id); // 0: as it is
hwrm_status set_fru_write_access(lm_device& device, uint32_t lock);

struct hdma_test {
    std::array<uint8_t, 8> pattern;
    uint16_t repeat_count, timeout, subtype;
};
hwrm_status run_hdma_test(lm_device& device, const hdma_test& test, std::span<const uint8_t> source,
                          std::span<uint8_t> destination);

// The receivers' eye of one PCIe lane; WAIT is 0 for the projection, 1 for the test by software.
hwrm_status selftest_retrieve_eyescan_data(lm_device& device, uint8_t lane, uint32_t wait, std::span<uint8_t> data);
