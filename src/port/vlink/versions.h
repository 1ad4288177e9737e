// The version of a PHY's firmware: functions that read it from the PHY, store it where the chip's firmware finds it,
// and convert it to text.
#pragma once
#include "port/vlink/handle.h"

// Each function converts the version to a text that ends with a zero byte, and writes the text into ROOM. The function
// fails if ROOM is too small for the longest version text of this kind of PHY.
vlink::format_op vlink_format_fw_ver_common, vlink_QP11_format_fw_ver, vlink_QP4xx_format_fw_ver,
    vlink_SFX7101_format_fw_ver;

void vlink_fw_ver_store(vlink::handle on, uint32_t version);
void vlink_fw_ver_read_ca19(vlink::handle on);
void vlink_QP4xx_fw_ver_read(vlink::handle on); // stores 0 if the PHY doesn't report a version

namespace vlink {

void store_version_in(handle on, reg high, reg low);

inline bool is_qp433_kind(const vlink_phy_t& phy) {
    return phy.type == EXT_PHY_TYPE_CVNQP433 || phy.type == EXT_PHY_TYPE_CVNQP434;
}

}
