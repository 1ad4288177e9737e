#include "chip/sizes.h"
#include <iterator>

namespace {

// clang-format off
constexpr chip::sizes datapath[] = { // in the order of chip_cfg::id
  // ports  PFs  VFs  rings   agg  cmpl  tx_bytes  txq  rx_bytes  rxq  scratchpad
    {    2,  16, 128,   340,  484,  470,  0x30000,  20,  0x60000,  20,    0x60000}, // nimbra_a
    {    4,  16, 256,  1280, 2560, 3120,  0x30000,  60,  0x28000,  41,          0}, // skarrow2
    {    2,   4,  16,    48,   68,   48,  0x20000,  20,  0x28000,  20,    0x80000}, // nimbra_platform
    {    2,  16, 128,   340,  484,  604,  0x48000,  20,  0x60000,  20,    0x80000}, // nimbra_b
    {    4,   4,  16,    48,   68,  128,  0x20000,  40,  0x28000,  40,    0xA0000}, // skarrow_platform
    {    4,  16, 128,   340,  484, 4096,  0xC0000,  40,  0xC0000,  40,    0xA0000}, // skarrow
    {    4,   4,  16,  1040, 2080, 3120,  0x20000,  40,  0x28000,  41,          0}, // tavik_platform
    {    4,  16, 256,  1040, 2080, 3120,  0xAA000,  40,  0x28000,  41,          0}, // tavik
    {    0,   2,  16,   256,  512,  256,        0,   0,        0,   0,          0}, // quillet_platform
    {    0,   2, 512,   256,  512,  256,        0,   0,        0,   0,          0}, // quillet: rings as on its platform
    {    4,   4,  16,  1040, 2080, 3120,  0x20000,  40,  0x28000,  41,          0}, // tavik_b0_platform
    {    4,  16, 256,  1280, 2560, 3120,  0xAA000,  40,  0x28000,  41,          0}, // tavik_b0
    {    4,   4,  16,  1040, 2080, 3120,  0x10000,  60,  0x30000,  41,          0}, // skarrow2_platform
    {    4,   4,  16,  1040, 2080, 3120,  0x10000,  60,  0x30000,  41,          0}, // skarrow2_v7
    {    4,   4,  16,  1040, 2080, 3120,  0x10000,  60,  0x30000,  41,          0}, // skarrow2_us
    {    4,   4,  16,  1040, 2080, 3120,  0x10000,  60,  0x30000,  41,          0}, // skarrow2_pld
    {    4,   4,  16,     0, 2080,    0,  0x10000,  60,  0x30000,  41,          0}, // moss_hollow
    {    4,  16, 256,  1280, 2560, 3120,  0x30000,  60,  0x28000,  41,          0}, // skarrow2_full
    {    4,   4,  16,  1040, 2080, 3120,  0x10000,  60,  0x30000,  41,          0}, // tavik2_platform
    {    4,   4,  16,  1040, 2080, 3120,  0x10000,  60,  0x30000,  41,          0}, // tavik2_us
    {    4,   4,  16,  1040, 2080, 3120,  0x10000,  60,  0x30000,  41,          0}, // tavik2_v7
    {    4,  16, 256,  1280, 2560, 3120,  0x30000,  60,  0x28000,  41,          0}, // tavik2_full
    {    4,  16, 256,  1280, 2560, 3120,  0x30000,  60,  0x28000,  41,          0}, // tavik2
    {    4,  16, 512,  1280, 2560, 4096,  0xC0000,  60,  0xC0000,  41,    0xA0000}, // skarrow_large
};

constexpr chip::cfa_sizes classification[] = {
  // spifs    l2  profiles  em_rows  wildcards  ipv6  sources  bridge
    {    2, 1024,        0,   16384,       512,  256,     256,   1024}, // nimbra_a
    {    4, 1024,      512,   32768,      8192,  256,      16,   1024}, // skarrow2
    {    2,   32,       16,    4096,       128,   32,      16,     16}, // nimbra_platform
    {    2, 1024,     1024,   16384,      1024,  256,     512,   1024}, // nimbra_b
    {    4,   32,       16,    4096,       128,   32,      16,     16}, // skarrow_platform
    {    4, 1024,     1024,   16384,      1024,  256,     512,   1024}, // skarrow
    {    0,   64,       32,       0,        32,   32,       0,     32}, // tavik_platform
    {    0, 1024,      256,       0,      2048,  256,       0,   1024}, // tavik
    {    0,  128,        0,       0,       128,   32,       0,    128}, // quillet_platform
    {    0,  128,        0,   16384,       512,   32,     256,    128}, // quillet
    {    4,   64,       32,    1024,       128,   32,      16,     32}, // tavik_b0_platform
    {    4, 1024,      256,   32768,      8192,  256,       0,   1024}, // tavik_b0
    {    4,   32,       16,    1024,        64,   32,      16,     32}, // skarrow2_platform
    {    4,   32,       16,    1024,        64,   32,      16,     32}, // skarrow2_v7
    {    4,   32,       16,    1024,        64,   32,      16,     32}, // skarrow2_us
    {    4,   32,       16,    1024,        64,   32,      16,     32}, // skarrow2_pld
    {    4,   32,       16,       0,        64,    0,       0,     32}, // moss_hollow
    {    4, 1024,      512,   32768,      8192,  256,      16,   1024}, // skarrow2_full
    {    4,   32,       16,    1024,        64,   32,      16,     32}, // tavik2_platform
    {    4,   32,       16,    1024,        64,   32,      16,     32}, // tavik2_us
    {    4,   32,       16,    1024,        64,   32,      16,     32}, // tavik2_v7
    {    4, 1024,      512,   32768,      8192,  256,      16,   1024}, // tavik2_full
    {    4, 1024,      512,   32768,      8192,  256,      16,   1024}, // tavik2
    {    4, 1024,     1024,   32768,      8192,  256,     512,   1024}, // skarrow_large
};
// clang-format on
static_assert(std::size(datapath) == chip_cfg::count && std::size(classification) == chip_cfg::count);

}

const chip::sizes& chip::sizes_of(uint32_t chip_cfg_id) {
    static constexpr sizes unknown{};
    return chip_cfg_id < chip_cfg::count ? datapath[chip_cfg_id] : unknown;
}

const chip::cfa_sizes& chip::cfa_sizes_of(uint32_t chip_cfg_id) {
    static constexpr cfa_sizes unknown{};
    return chip_cfg_id < chip_cfg::count ? classification[chip_cfg_id] : unknown;
}
