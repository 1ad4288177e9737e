// The version of a PHY's firmware: read, stored for the chip's firmware, and as a text.
#pragma once
#include "port/vlink/handle.h"

// They write a text with its terminator, and fail where there isn't room for the longest of their kind.
vlink::format_op vlink_format_fw_ver_common, vlink_QP11_format_fw_ver, vlink_QP4xx_format_fw_ver,
    vlink_SFX7101_format_fw_ver;

void vlink_fw_ver_store(vlink::handle on, uint32_t version);
void vlink_fw_ver_read_ca19(vlink::handle on);
void vlink_QP4xx_fw_ver_read(vlink::handle on); // stores 0 when the PHY doesn't tell it

namespace vlink {

void store_version_in(handle on, reg high, reg low);

inline bool is_qp433_kind(const vlink_phy_t& phy) {
    return phy.type == EXT_PHY_TYPE_CVNQP433 || phy.type == EXT_PHY_TYPE_CVNQP434;
}

}
