// The registers of a port's MAC, and their bits.
#pragma once
#include "chip/chip_id.h"
#include "port/pm_intf.h"

namespace port {

enum xlmac_register : uint16_t {
    xlmac_ctrl = 0x0,
    xlmac_mode = 0x1,
    xlmac_tx_ctrl = 0x4,
    xlmac_tx_mac_sa = 0x5,
    xlmac_rx_max_size = 0x8,
    xlmac_pause_ctrl = 0xD,
    xlmac_pfc_ctrl = 0xE,
    xlmac_pfc_opcode = 0x10,
    xlmac_llfc_ctrl = 0x12,
};

inline constexpr int xlmac_tx_threshold_shift = 32 + 6;

// Returns the address of a MAC register of the PCI function's port. In a real chip, the MAC's registers begin at number
// 0x600 of the port macro. An emulated chip has only the MAC.
inline pm_register xlmac(const lm_device& device, xlmac_register index) {
    return {static_cast<uint16_t>((device.driver_flag & chip::real_silicon ? 0x600 : 0) + index), device.port_num};
}

}

inline constexpr uint64_t XLMAC_CTRL_TX_EN = 0x1, XLMAC_CTRL_RX_EN = 0x2, XLMAC_CTRL_LOCAL_LPBK = 0x4,
                          XLMAC_CTRL_SOFT_RESET = 0x40, XLMAC_CTRL_LOCAL_LPBK_LEAK_ENB = 0x100;
inline constexpr uint64_t XLMAC_TX_CTRL_CRC_MODE_MASK = 0x3, XLMAC_TX_CTRL_PAD_EN = 0x10,
                          XLMAC_TX_CTRL_TX_THRESHOLD_HI_MASK = uint64_t{0x3C0} << 32;
inline constexpr uint64_t XLMAC_PAUSE_CTRL_TX_PAUSE_EN = 0x20000, XLMAC_PAUSE_CTRL_RX_PAUSE_EN = 0x40000;
inline constexpr uint64_t XLMAC_PFC_CTRL_PFC_REFRESH_EN_HI = uint64_t{0x1} << 32,
                          XLMAC_PFC_CTRL_PFC_STATS_EN_HI = uint64_t{0x8} << 32,
                          XLMAC_PFC_CTRL_RX_PFC_EN_HI = uint64_t{0x10} << 32,
                          XLMAC_PFC_CTRL_TX_PFC_EN_HI = uint64_t{0x20} << 32;
inline constexpr uint64_t XLMAC_LLFC_CTRL_TX_LLFC_EN = 0x1, XLMAC_LLFC_CTRL_RX_LLFC_EN = 0x2;
