// The configuration items of the NVRAM. Each consists of a header, groups of options, and a CRC-32 in the last four
// bytes. The header says where each group is and how long it is.
#pragma once
#include "formats/bytes.h"
#include "formats/nvram/nvram.h"

enum class xcfg_kind { shared, port, function, oobm, hcapi_rm, security };

inline constexpr uint32_t xcfg_header_size = 132;
// The size of each configuration item except hcapi_rm, the configuration of the resource manager.
inline constexpr uint32_t nvm_cfg_size = 800;

// Writes the header and the CRC of a configuration item, and doesn't change its options. BLOCK must have the size that
// its kind needs.
void initialize_nvm_xcfg_metadata_block(std::span<uint8_t> block, xcfg_kind kind);

namespace formats {

struct xcfg_layout {
    xcfg_kind kind;
    nvm_type type;
    uint32_t size;
    uint8_t group_words[32];
};

// clang-format off
inline constexpr xcfg_layout xcfg_layouts[] = {
    {xcfg_kind::shared,   NVM_TYPE_SCFG,         nvm_cfg_size, {6, 1, 1, 2, 0, 3, 5, 1, 1, 0, 0, 3,  4, 4,  0,  0, 10, 11, 21,  8, 1, 28,  2,  2}},
    {xcfg_kind::port,     NVM_TYPE_PCFG,         nvm_cfg_size, {5, 0, 1, 1, 3, 1, 8, 0, 0, 9, 1, 0,  8, 8, 36,  0, 10, 11, 10, 13, 0,  8,  2,  2}},
    {xcfg_kind::function, NVM_TYPE_FCFG,         nvm_cfg_size, {2, 0, 3, 0, 0, 0, 0, 2, 2, 0, 8, 0,  4, 4,  0,  0, 15, 10, 10,  4, 0,  4,  2,  2}},
    {xcfg_kind::oobm,     NVM_TYPE_OOB_MGMT_CFG, nvm_cfg_size, {0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0,  0, 0,  0, 86}},
    {xcfg_kind::hcapi_rm, NVM_TYPE_HCRM,                 4096, {1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 16, 1,  1,  1,  1,  1,  1,  1, 1,  1, 32, 80}},
    {xcfg_kind::security, NVM_TYPE_SEC_CFG,      nvm_cfg_size, {0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0,  0, 0,  0,  0,  0,  0,  0,  0, 0,  0,  0,  0, 1}},
};
// clang-format on

constexpr const xcfg_layout& layout_of(xcfg_kind kind) { return xcfg_layouts[static_cast<size_t>(kind)]; }

}
