// Describes the memory that the firmware shares with the management controller: temperatures, MACs, ports, and the
// optical modules in the ports.
#pragma once
#include "formats/firmware/layout.h"

namespace firmware {
// clang-format off

inline constexpr const char* lock_modes = "0=NONE 1=PARTIAL 2=FULL 3=MAX";
inline constexpr const char* locked_components = "EXE(0:0) CFG(1:1)";
inline constexpr const char* uart_states = "0=DISABLE 1=ENABLE";

inline constexpr member sec_cap_members[] = {
    {0, "mask", 4, form::hex, {
        .groups = "NVM_LOCK_PRST(0:0) NVM_LOCK_RT(1:1) NVM_EXE_LOCK_PRST(2:2) NVM_EXE_LOCK_RT(3:3)\n"
                  "NVM_CFG_LOCK_PRST(4:4) NVM_CFG_LOCK_RT(5:5)"}},
};
inline constexpr layout sec_cap{"sec_cap", 4, sec_cap_members};

inline constexpr member secure_config_members[] = {
    {0, "prst_nvm_lock_mode",            1, form::dec, {.names = lock_modes}},
    {1, "prst_nvm_locked_component_cat", 1, form::hex, {.groups = locked_components}},
    {2, "reserved1",                     1, form::dec},
    {3, "prst_uart",                     1, form::dec, {.names = uart_states}},
    {4, "rt_nvm_lock_mode",              1, form::dec, {.names = lock_modes}},
    {5, "rt_nvm_locked_component_cat",   1, form::hex, {.groups = locked_components}},
    {6, "rt_grc",                        1, form::dec, {.names = "0=RO 1=RW"}},
    {7, "rt_uart",                       1, form::dec, {.names = uart_states}},
};
inline constexpr layout secure_config{"secure_config", 8, secure_config_members};

inline constexpr member mgmt_shmem_members[] = {
    {  0, "signature",                  4,       form::hex, {.valid = 0x13572468}},
    {  4, "size",                       2,       form::dec},
    {  6, "ihost0_temperature",         1,       form::temperature},
    {  7, "ihost1_temperature",         1,       form::temperature},
    {  8, "ihost2_temperature",         1,       form::temperature},
    {  9, "ihost3_temperature",         1,       form::temperature},
    { 10, "crmu_temperature",           1,       form::temperature},
    { 11, "pm_temperature",             1,       form::temperature},
    { 12, "pcie_temperature",           1,       form::temperature},
    { 13, "thermal_mode",               1,       form::thermal_state, {.title = "VAL(2:0)"}},
    { 14, "thermal_feedback",           1,       form::thermal_state, {.title = "VAL(2:0)"}},
    { 15, "reserved1",                  1,       form::dec},
    { 16, "last_temp_update_timestamp", 4,       form::since_power_on},
    { 20, "flags",                      4,       form::hex, {
        .groups = "MGMT_CFG(1:0){0=DISABLED 1=NCSI 2=SMASH 3=OOBM} SMBUS_TIMING(2:2){0=100KHZ 1=400KHZ} "
                  "SMBUS_SEL(4:3){0=NA 1=P0 2=P1}\n"
                  "SMBUS_ARB_ENABLE(5:5) NCSI_OVER_RMII(6:6) NCSI_OVER_SMBUS(7:7)\n"
                  "NCSI_OVER_PCIVDM(8:8) NCSI_ID_METHOD(9:9){0=GPIO 1=NVRAM} NCSI_ID(11:10) VAUX_LINK(12:12)\n"
                  "HAS_EXPROM(13:13) VMAIN(14:14) HAS_OM_PN_LIST(15:15) SRIOV(16:16) WOL(17:17)\n"
                  "GPIO_PKG_ID(20:18) MCTP_DSCV_MSG(21:21) ROCE(22:22) NPAR(23:23) FUNCTION_PAIRING(24:24)\n"
                  "NVM_HASH_VALID_MASK(25:25)"}},
    { 24, "smbus_addr",                 1,       form::hex},
    { 25, "temperature_fan_thres",      1,       form::temperature},
    { 26, "temperature_fan_gpio",       1,       form::dec, {.names = "255=NONE"}},
    { 27, "temperature_shut_thres",     1,       form::temperature},
    { 28, "temperature_shut_gpio",      1,       form::dec, {.names = "255=NONE"}},
    { 29, "temperature_period",         1,       form::dec},
    { 30, "temperature_smbus_addr",     1,       form::hex},
    { 31, "phy_port_cnt",               1,       form::dec, {.bounds = {0, 2}}},
    { 32, "port_data",                  {4, 2},  form::location},
    { 40, "pf_cnt",                     1,       form::dec, {.bounds = {0, 16}}},
    { 41, "temperature_emu_type",       1,       form::hex, {.groups = "VAL(7:0){0=TMP421 1=TERBOLIN}"}},
    { 42, "fw_reset_pending",           1,       form::dec, {.groups = "TYPE(7:0){0=NONE 1=PCI 2=POWER}"}},
    { 43, "reserved2",                  {1, 1},  form::dec},
    { 44, "pf_info",                    {4, 16}, form::location},
    {108, "port_info",                  {4, 4},  form::location},
    {124, "mhb_info",                   4,       form::location},
    {128, "mac_data",                   {4, 4},  form::location},
    {144, "thermal",                    4,       form::location},
    {148, "security_cap",               sec_cap, form::structure},
    {152, "security_cfg",               secure_config, form::structure},
    {160, "pkt_intf_shmem_ptr",         4,       form::location},
};
inline constexpr layout mgmt_shmem{"mgmt_shmem", 164, mgmt_shmem_members};

inline constexpr member mgmt_mac_stats_members[] = {
    {  0, "rx_pkts",           8, form::dec},
    {  8, "rx_bytes",          8, form::dec},
    { 16, "rx_intrs",          8, form::dec},
    { 24, "rx_bad_desc",       4, form::dec},
    { 28, "rx_bad_hdr",        4, form::dec},
    { 32, "rx_fatal_errors",   4, form::dec},
    { 36, "rx_jumbo_drops",    4, form::dec},
    { 40, "rx_jumbo_mismatch", 4, form::dec},
    { 44, "rx_jumbo_wait",     4, form::dec},
    { 48, "tx_pkts",           8, form::dec},
    { 56, "tx_bytes",          8, form::dec},
    { 64, "tx_intrs",          8, form::dec},
    { 72, "tx_drops",          4, form::dec},
    { 76, "tx_invalid",        4, form::dec},
    { 80, "tx_alloc_fails",    4, form::dec},
    { 84, "tx_local_pkts",     4, form::dec},
    { 88, "tx_local_drops",    4, form::dec},
    { 92, "tx_bad_len",        4, form::dec},
    { 96, "tx_truncated",      4, form::dec},
    {100, "",                  4, form::hole},
};
inline constexpr layout mgmt_mac_stats{"mgmt_mac_stats", 104, mgmt_mac_stats_members};

inline constexpr member mgmt_mac_shmem_members[] = {
    {0, "signature", 4, form::hex, {.valid = 0x4D4D4143}},
    {4, "dbg_flags", 4, form::hex, {.groups = "RX_DEBUG(0:0) RX_PKT_DEBUG(1:1) TX_DEBUG(4:4) TX_PKT_DEBUG(5:5)"}},
    {8, "stats",     mgmt_mac_stats, form::structure},
};
inline constexpr layout mgmt_mac_shmem{"mgmt_mac_shmem", 112, mgmt_mac_shmem_members};

inline constexpr member sfp_info_members[] = {
    {0, "legacy", {1, 96},  form::sfp_eeprom},
    {0, "cmis",   {1, 256}, form::hex},
};
inline constexpr layout sfp_info{"sfp_info", 256, sfp_info_members, {.columns = {.row = " 0x%-11x%s %s\n"}}};

inline constexpr member omdmi_port_data_members[] = {
    {  0, "config",                  4, form::hex, {
        .groups = "I2C(3:0){0=0 1=1 2=2 3=3 4=4 7=NONE} ENF(7:4){0=NONE 1=TX_LASER_OFF 2=WARNING 3=POWER_DN} "
                  "QSFP(8:8)"}},
    {  4, "gpio_pin_insert",         1, form::hex},
    {  5, "gpio_pin_tx_stop",        1, form::hex},
    {  6, "gpio_pin_power_dn",       1, form::hex},
    {  7, "gpio_pin_wrong_type",     1, form::hex},
    {  8, "gpio_pin_current_fault",  1, form::hex},
    {  9, "gpio_pin_power_level",    1, form::dec},
    { 10, "module_type",             1, form::hex},
    { 11, "sff_format",              1, form::dec, {.names = "0=8472 1=CMIS40 2=ACMIS"}},
    { 12, "status",                  4, form::hex, {
        .groups = "RETRY(1:0){3=MAX_COUNT} ENF(3:2){0=NONE 1=TX_LASER_OFF 2=WARNING 3=POWER_DN} DETECTED(4:4) "
                  "CURRENT_FAULT(5:5)\n"
                  "DUAL_RATE(6:6)"}},
    { 16, "sfp_data",                sfp_info, form::variant},
    {272, "cur_temp",                2, form::fixed_point},
    {274, "cur_volt",                2, form::voltage},
    {276, "htemp_alarm_thres",       2, form::fixed_point},
    {278, "htemp_warn_thres",        2, form::fixed_point},
    {280, "tx_delayed_enable_timer", 4, form::location},
};
inline constexpr layout omdmi_port_data{"omdmi_port_data", 284, omdmi_port_data_members};

inline constexpr member mgmt_port_info_members[] = {
    {  0, "size",                2,         form::dec},
    {  2, "host_mac_addr",       {1, 6},    form::mac},
    {  8, "vendor_id",           2,         form::hex},
    { 10, "device_id",           2,         form::hex},
    { 12, "subsystem_vendor_id", 2,         form::hex},
    { 14, "subsystem_device_id", 2,         form::hex},
    { 16, "tx_stats_ptr",        4,         form::location},
    { 20, "rx_stats_ptr",        4,         form::location},
    { 24, "omdmi_data",          omdmi_port_data, form::structure},
    {308, "lldp_cfg",            {1, 7464}, form::lldp_config},
};
inline constexpr layout mgmt_port_info{"mgmt_port_info", 7772, mgmt_port_info_members};

// clang-format on
}
