#include "port/vlink/templates.h"
#include "port/vlink/operations.h"
#include "port/vlink/versions.h"

using namespace vlink;

namespace {

result nothing_to_configure(handle, vlink_vars_t&) { return done; }
uint8_t no_link(handle, vlink_vars_t&) { return 0; }
void no_led(handle, uint8_t) {}

constexpr vlink_phy_t row(uint32_t type, uint16_t flags, uint32_t supported, uint32_t media_type, operations ops) {
    constexpr std::array<uint16_t, 4> unset = {0xFFFF, 0xFFFF, 0xFFFF, 0xFFFF};
    const uint8_t address = type == EXT_PHY_TYPE_NONE ? 0 : 0xFF;
    return {.type = type,
            .address = address,
            .flags = flags,
            .rx_preemphasis = unset,
            .tx_preemphasis = unset,
            .supported = supported,
            .media_type = media_type,
            .ops = ops};
}

// One row for each `kind`, in the same order: type, flags, what the PHY supports, media type, operations.
// clang-format off
constexpr vlink_phy_t templates[] = {
    row(EXT_PHY_TYPE_CVNQP21, 0x1008, 0x0F50, media_absent, {
        .config_init = vlink_QP21_config_init,                .read_status = vlink_QP21_read_status,
        .link_reset = vlink_QP21_link_reset,                  .config_loopback = vlink_QP21_config_loopback,
        .format_fw_ver = vlink_format_fw_ver_common}),
    row(EXT_PHY_TYPE_CVNQP22, 0x1004, 0x0D50, media_absent, {
        .config_init = vlink_QP22_config_init,                .read_status = vlink_QP22_read_status,
        .link_reset = vlink_QP22_link_reset,                  .format_fw_ver = vlink_format_fw_ver_common,
        .hw_reset = vlink_QP22_hw_reset,                      .set_link_led = vlink_QP22_set_link_led,
        .phy_specific_func = vlink_QP22_phy_specific_func}),
    row(EXT_PHY_TYPE_CVNQP41, 0x0044, 0x0EDF, 4, {
        .config_init = vlink_QP4xx_t700_config_init,          .read_status = no_link,
        .link_reset = vlink_QP4xx_t700_link_reset,            .format_fw_ver = vlink_QP4xx_format_fw_ver,
        .hw_reset = vlink_QP4xx_t700_hw_reset,                .set_link_led = no_led}),
    row(EXT_PHY_TYPE_CVNQP423, 0x1044, 0x0EDF, 4, {
        .config_init = nothing_to_configure,                  .read_status = no_link,
        .link_reset = vlink_QP4xx_link_reset,                 .format_fw_ver = vlink_QP4xx_format_fw_ver,
        .set_link_led = no_led,                               .phy_specific_func = vlink_QP4xx_phy_specific_func}),
    row(EXT_PHY_TYPE_CVNQP433, 0x5044, 0x0EDC, 4, {
        .config_init = nothing_to_configure,                  .read_status = no_link,
        .link_reset = vlink_QP4xx_link_reset,                 .format_fw_ver = vlink_QP4xx_format_fw_ver,
        .hw_reset = vlink_QP433_hw_reset,                     .set_link_led = no_led,
        .phy_specific_func = vlink_QP4xx_phy_specific_func}),
    row(EXT_PHY_TYPE_CVNQP434, 0x0044, 0x0EDC, 4, {
        .config_init = nothing_to_configure,                  .read_status = no_link,
        .link_reset = vlink_QP4xx_link_reset,                 .format_fw_ver = vlink_QP4xx_format_fw_ver,
        .hw_reset = vlink_QP433_hw_reset,                     .set_link_led = no_led,
        .phy_specific_func = vlink_QP4xx_phy_specific_func}),
    row(EXT_PHY_TYPE_CVNQG51SE, 0x0008, 0x0E9F, 4, {
        .config_init = vlink_QG51SE_config_init,              .read_status = vlink_QG51SE_read_status,
        .link_reset = vlink_QG51SE_link_reset,                .config_loopback = vlink_QG51SE_config_loopback,
        .set_link_led = vlink_QG51SE_set_link_led,            .phy_specific_func = vlink_QG51SE_phy_specific_func}),
    row(EXT_PHY_TYPE_NONE, 0x0008, 0, media_absent, {}),
    row(EXT_PHY_TYPE_DIRECT, 0, 0x0EBF, 4, {
        .config_init = vlink_serdes_config_init,              .read_status = vlink_serdes_read_status,
        .link_reset = vlink_serdes_link_reset}),
    row(EXT_PHY_TYPE_DIRECT, 0, 0x0F7F, 0xF1, {
        .config_init = vlink_serdes_config_init,              .read_status = vlink_serdes_read_status,
        .link_reset = vlink_serdes_link_reset,                .config_loopback = vlink_xgxs_config_loopback,
        .phy_specific_func = vlink_xgxs_phy_specific_func}),
    row(EXT_PHY_TYPE_DIRECT, 0x1000, 0x200F5F, media_unknown, {
        .config_init = vlink_loomcore_config_init,            .read_status = vlink_loomcore_read_status,
        .link_reset = vlink_loomcore_link_reset,              .config_loopback = vlink_loomcore_config_loopback,
        .hw_reset = vlink_loomcore_hw_reset}),
    row(EXT_PHY_TYPE_SFX7101, 0x0004, 0x0EC0, 4, {
        .config_init = vlink_SFX7101_config_init,             .read_status = vlink_SFX7101_read_status,
        .link_reset = vlink_ext_phy_link_reset_common,        .config_loopback = vlink_SFX7101_config_loopback,
        .format_fw_ver = vlink_SFX7101_format_fw_ver,         .hw_reset = vlink_SFX7101_hw_reset,
        .set_link_led = vlink_SFX7101_set_link_led}),
    row(EXT_PHY_TYPE_CVNQP31, 0, 0x0F70, media_kr, {
        .config_init = vlink_QP31_config_init,                .read_status = vlink_QP31_read_status,
        .link_reset = vlink_QP31_link_reset,                  .format_fw_ver = vlink_format_fw_ver_common,
        .phy_specific_func = vlink_QP31_phy_specific_func}),
    row(EXT_PHY_TYPE_CVNQP11, 0x0008, 0x0D40, 2, {
        .config_init = vlink_QP11_config_init,                .read_status = vlink_QP11_read_status,
        .link_reset = vlink_ext_phy_link_reset_common,        .format_fw_ver = vlink_QP11_format_fw_ver}),
    row(EXT_PHY_TYPE_CVNQP12, 0x0008, 0x0D50, media_optical, {
        .config_init = vlink_QP12_config_init,                .read_status = vlink_QP12_QP21_read_status,
        .link_reset = vlink_ext_phy_link_reset_common,        .format_fw_ver = vlink_format_fw_ver_common}),
};
// clang-format on
static_assert(std::size(templates) == static_cast<size_t>(kind::qp12) + 1);

}

const vlink_phy_t& vlink::template_of(kind phy) { return templates[static_cast<size_t>(phy)]; }

constinit const vlink_phy_t& vlink_phy_null = templates[static_cast<size_t>(kind::null)];
