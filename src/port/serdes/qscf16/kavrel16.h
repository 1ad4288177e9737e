// What only kavrel16 has, the PMD of a Qscf16 core: a PLL with fractional dividers, taps that are checked as a set, and
// a microcode that describes itself.
#pragma once
#include "port/serdes/pmd/pmd.h"

constexpr uint32_t kavrel16_qsc_version = 0xA10719;

// The code of a reference clock is divisor << 20 | dividend: the clock runs at dividend / divisor MHz. A divider of the
// PLL is fraction << 12 | integer, with the fraction in units of 2^-20.
constexpr uint32_t KAVREL16_REFCLK_125 = 0x10007D, KAVREL16_REFCLK_156P25 = 0x400271;

enum class kavrel16_pll_option { none, refclk_doubled, refclk_halved, refclk_quartered, unchecked };

struct kavrel16_pll_t {
    uint32_t refclk = 0, divider = 0, vco_khz = 0; // the caller gives at least two of them
    kavrel16_pll_option option = kavrel16_pll_option::none;
    uint32_t refclk_hz = 0;
};

// Computes the values that the caller hasn't given, and checks them all. Returns 0 or a pmd_error.
int kavrel16_qsc_INTERNAL_resolve_pll_parameters(kavrel16_pll_t& pll);
void kavrel16_qsc_INTERNAL_configure_pll(const serdes::lanes& on, kavrel16_pll_t pll);
void kavrel16_qsc_configure_pll(const serdes::lanes& on, uint32_t refclk, uint32_t divider);
uint32_t kavrel16_qsc_INTERNAL_read_pll_div(const serdes::lanes& on);

// Reads COUNT bytes of a ring buffer in the microcontroller's RAM, from OFFSET on. RING is the buffer's address: the
// program RAM starts at 0, the data RAM at 0x20000000.
std::vector<uint8_t> kavrel16_qsc_INTERNAL_rdblk_uc_generic_ram(const serdes::lanes& on, uint32_t ring,
                                                                uint16_t ring_bytes, uint16_t offset, uint16_t count);
void kavrel16_qsc_ucode_load_verify(const serdes::lanes& on, std::span<const uint8_t> image);
void kavrel16_qsc_wait_uc_active(const serdes::lanes& on);

void kavrel16_qsc_set_core_config_from_pcs(const serdes::lanes& on, uint32_t flag);
void kavrel16_qsc_map_lanes(const serdes::lanes& on, std::span<const uint8_t> tx, std::span<const uint8_t> rx);

// The microcode's description of itself: its version, and the size of its variables. The tool reads it when it starts
// the first core. Each core that the tool starts later must run the same version of the microcode.
struct kavrel16_qsc_info_t {
    uint32_t version = 0;
    uint8_t lane_count = 0;
    uint32_t bytes_per_lane = 0;
};
std::optional<kavrel16_qsc_info_t>& kavrel16_qsc_INTERNAL_info_block();
void kavrel16_qsc_init_kavrel16_qsc_info(const serdes::lanes& on);
void kavrel16_qsc_INTERNAL_match_ucode_from_info(const serdes::lanes& on);

struct kavrel16_txfir_t {
    int8_t pre, main, post1, post2, post3;
};
int kavrel16_qsc_validate_txfir_cfg(const kavrel16_txfir_t& taps);
void kavrel16_qsc_apply_txfir_cfg(const serdes::lanes& on, const kavrel16_txfir_t& taps);

void kavrel16_pmd_osr_override_set(const serdes::lanes& on, bool enable, uint32_t mode);
uint32_t kavrel16_pmd_osr_override_get(const serdes::lanes& on);
void kavrel16_pmd_ctrl_d110_set(const serdes::lanes& on);
void kavrel16_pmd_tx_option_set(const serdes::lanes& on, uint8_t value);

constexpr serdes::bits kavrel16_qsc_INTERNAL_pmd_lock_status = serdes::pmd(0xD166, 1, 0);
constexpr serdes::bits kavrel16_qsc_INTERNAL_sigdet_status = serdes::pmd(0xD0E8, 1, 0);
