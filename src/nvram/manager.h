// Reads and writes the NVRAM by byte offset, for the blocks that have a fixed place at its start. In no-PCI mode the
// tool uses the debug UART, otherwise the selected device. In each 32-bit word, the highest byte is the first byte in
// the NVRAM. Functions that return int return 0, or a negative number if they fail.
#pragma once
#include "formats/bytes.h"

struct lm_device;

int common_nvm_read_nvram(uint32_t offset, std::span<uint32_t> words);
int common_nvm_write_nvram(uint32_t offset, std::span<const uint32_t> words);

// Computes the CRC of a region, whose last 32-bit word is its stored CRC.
int common_nvm_check_crc(uint32_t offset, uint32_t length, uint32_t& computed, uint32_t& stored);

// Options for common_nvm_nvm_write(). At its start, the NVRAM has a region A and a region B for each port. Each region
// ends with its CRC.
enum nvm_write_option : uint32_t {
    nvm_swap = 0x1, // the image has the byte order of the NVRAM already
    nvm_append_crc = 0x2,
    nvm_leave_region_a = 0x4, // don't update the CRCs of the regions A after the write
    nvm_seal_regions = 0x10,  // update the CRCs of the regions A and B
    // If the image replaces the VPD block, the board keeps its EC number (engineering change level). Only for images at
    // offset 0.
    nvm_keep_ec = 0x40,
    // If the image replaces the VPD block, the board keeps its serial number. Only for images at offset 0.
    nvm_keep_sn = 0x80,
    nvm_spare_bytes = 0x200,
};
int common_nvm_nvm_write(formats::bytes image, uint32_t offset, uint32_t options, uint32_t* written = nullptr);

struct nvm_legacy_entry_t { // an entry of the code directory that older boards had
    uint32_t first_word, offset, length, type, area;
};
// Reads an entry of the code directory. INDEX must be 0 to 15, otherwise the function returns -6.
int common_nvm_nvm_get_dir_info(uint32_t index, nvm_legacy_entry_t& entry);
// Finds the NVRAM offset of an option in the legacy configuration. BIT_OFFSET is the option's place in that
// configuration.
int common_nvm_get_offset(uint32_t bit_offset, uint32_t& offset);

namespace nvram {

// Finds the length of the user block in the code directory of older boards. LENGTH becomes 0 if the board has no user
// block.
int user_block_length(uint32_t& length);

}

// Returns the number of the selected PCI function. If a virtual function is selected, returns the number of the
// physical function that it belongs to. In special NVM mode, returns the number in
// ::current(SPECIAL_NVM_MODE_FUNC_NUM).
uint32_t dg_get_func_num();
uint32_t dg_get_port_num();

// Read or write the NVRAM through the firmware. DATA has the bytes in the order of the NVRAM.
int um_nvram_read(lm_device& device, uint32_t offset, std::span<uint8_t> data);
int um_nvram_write(lm_device& device, uint32_t offset, formats::bytes data);
