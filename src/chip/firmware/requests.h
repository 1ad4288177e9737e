// Requests to the firmware that commands and production tests send: for the NVRAM, for one-time programmable memory,
// and for tests. Nearly all of them print a message if the firmware doesn't respond, but only some do if it refuses the
// request.
#pragma once
#include "chip/lm_device.h"

namespace chip {

inline constexpr patience two_seconds = {200, 10000};

// Like the function ask, but prints why the request failed, if there is a text for it (the table "reports" in
// requests.cpp).
status send(lm_device& device, uint16_t type, std::span<uint8_t> request, std::span<uint8_t> response = {},
            patience wait = two_seconds);
// Send a request that comes with a block of host memory. The firmware writes the block (read_data) or reads it
// (write_data). ADDRESS is the field of REQUEST that tells the firmware where the block is.
status read_data(lm_device& device, uint16_t type, std::span<uint8_t> request, uint64_t& address,
                 std::span<uint8_t> data, std::span<uint8_t> response = {}, patience wait = two_seconds);
status write_data(lm_device& device, uint16_t type, std::span<uint8_t> request, uint64_t& address,
                  std::span<const uint8_t> data, patience wait = two_seconds);

struct fw_version {
    uint8_t intf_maj, intf_min, intf_upd; // the version of the interface for requests
    uint8_t fw_maj, fw_min, fw_bld, fw_rsvd;
};
struct nvm_found {
    uint16_t dir_idx;
    uint32_t data_length, item_length;
};
struct nvm_item {
    uint16_t dir_type, dir_ordinal, dir_ext, dir_attr, option, flags;
    uint32_t item_length; // the space in the NVRAM that the item gets
};
struct otp_values {
    uint32_t enc_device_type;
    uint16_t crid, sbi_rev_id, srt_rev_id, crt_rev_id;
};
struct hdma_test {
    std::array<uint8_t, 8> pattern;
    uint16_t repeat_count, timeout, subtype;
};

}

chip::status fw_get_hwrm_version(lm_device& device, chip::fw_version& version);
chip::status fw_warmboot_reset(lm_device& device);

// Requests that read and write the NVRAM. DIR_IDX is the place of an item in the NVRAM's directory. fw_raw_dump and
// fw_raw_write work on the bytes of the whole NVRAM.
chip::status nvm_find_dir_entry(lm_device& device, uint32_t enables, uint16_t dir_idx, uint16_t dir_type,
                                uint16_t dir_ordinal, uint16_t dir_ext, uint8_t opt_ordinal, chip::nvm_found& found);
chip::status nvm_get_dir_header(lm_device& device, uint32_t& entries, uint32_t& entry_length);
chip::status nvm_get_dir_entries(lm_device& device, std::span<uint8_t> entries);
chip::status nvm_dir_erase(lm_device& device, uint16_t dir_idx);
chip::status fw_dump(lm_device& device, uint16_t dir_idx, uint32_t offset, std::span<uint8_t> data);
chip::status fw_raw_dump(lm_device& device, uint32_t offset, std::span<uint8_t> data);
chip::status fw_nvm_modify(lm_device& device, uint16_t dir_idx, uint32_t offset, std::span<const uint8_t> data);
chip::status fw_raw_write(lm_device& device, uint32_t address, std::span<const uint8_t> data);
chip::status nvm_get_nvm_size(lm_device& device, uint32_t& size);
chip::status nvm_erase_cmd(lm_device& device); // erases the whole NVRAM

// Writes DATA as the content of ITEM.
chip::status fw_raw_pg(lm_device& device, const chip::nvm_item& item, std::span<const uint8_t> data);

// Read or write a configuration variable of the NVRAM. OPTION is its number, and DATA holds its BITS bits. If the
// variable has several values, for example one for each port, INDEX selects one. Otherwise INDEX is 0.
chip::status nvm_getvar(lm_device& device, uint16_t option, uint16_t bits, uint32_t index, std::span<uint8_t> data);
chip::status nvm_setvar(lm_device& device, uint16_t option, uint16_t bits, uint16_t index, bool factory_default,
                        std::span<const uint8_t> data);

chip::status get_otp_values(lm_device& device, chip::otp_values& values);
// Caution: this writes one-time programmable memory, which can't be undone. A value of 0 isn't written.
chip::status set_otp_values(lm_device& device, uint16_t crid, uint16_t srt_rev_id, uint16_t crt_rev_id);
chip::status set_fru_write_access(lm_device& device, uint32_t lock);

chip::status run_hdma_test(lm_device& device, const chip::hdma_test& test, std::span<const uint8_t> source,
                           std::span<uint8_t> destination);

// Reads the eye diagram of the receiver of one PCIe lane. WAIT is 0 for the projection of the eye, or 1 for the test
// that counts bit errors, which takes longer.
chip::status selftest_retrieve_eyescan_data(lm_device& device, uint8_t lane, uint32_t wait, std::span<uint8_t> data);
