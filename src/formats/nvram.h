// The NVRAM's directory and its items.
#pragma once
#include <cstdint>

enum nvm_type : uint16_t {
    NVM_TYPE_UNUSED = 0, // an empty slot
    NVM_TYPE_VPD = 5,
    NVM_TYPE_SCFG = 40, // configuration: shared, of a port, of a function
    NVM_TYPE_PCFG = 41,
    NVM_TYPE_FCFG = 42,
};

struct nvm_dir_entry_t {
    uint16_t type, ordinal, ext, attr;
    uint32_t offset, length;        // the room that the item has
    uint32_t data_length, checksum; // CRC-32 of the data
};

struct nvm_dir_header_t {
    uint32_t magic, header_length, entries, entry_length;
    uint32_t unused[4];
};
inline constexpr uint32_t nvm_dir_magic = 0x30726944; // "Dir0"
inline constexpr uint32_t nvm_dir_offset = 0x2000;

// Configuration items: a header, words in groups, and the CRC-32 of all of it in the last word.
inline constexpr uint32_t nvm_cfg_size = 800;
