// The NVRAM by byte offset, for the fixed places at its start: over the debug UART in no-PCI mode, else through the
// selected device. Words are in manager order: the NVRAM's first byte is a word's highest. All answer 0, or below.
#pragma once
#include "formats/bytes.h"

struct lm_device;

int common_nvm_read_nvram(uint32_t offset, std::span<uint32_t> words);
int common_nvm_write_nvram(uint32_t offset, std::span<const uint32_t> words);

// The CRC word that a region should end with, and the one that it does.
int common_nvm_check_crc(uint32_t offset, uint32_t length, uint32_t& computed, uint32_t& stored);

enum nvm_write_option : uint32_t {
    nvm_swap = 0x1, // the image is in the NVRAM's own byte order
    nvm_append_crc = 0x2,
    nvm_leave_region_a = 0x4, // its CRCs aren't made anew after the write
    nvm_seal_regions = 0x10,  // those of A and B are
    nvm_keep_ec = 0x40,       // of the VPD block, under an image at offset 0
    nvm_keep_sn = 0x80,
    nvm_spare_bytes = 0x200,
};
int common_nvm_nvm_write(formats::bytes image, uint32_t offset, uint32_t options, uint32_t* written = nullptr);

struct nvm_legacy_entry_t { // of the code directory that older boards had
    uint32_t first_word, offset, length, type, area;
};
int common_nvm_nvm_get_dir_info(uint32_t index, nvm_legacy_entry_t& entry); // -6: there are 16
int common_nvm_get_offset(uint32_t bit_offset, uint32_t& offset);           // of a legacy option

namespace nvram {

int user_block_length(uint32_t& length); // by that directory; 0: there is none

}

// The selected function, a virtual one's parent, or in special NVM mode the one that ::current names.
uint32_t dg_get_func_num();
uint32_t dg_get_port_num();

// In the NVRAM's own byte order.
int um_nvram_read(lm_device& device, uint32_t offset, std::span<uint8_t> data);
int um_nvram_write(lm_device& device, uint32_t offset, formats::bytes data);
