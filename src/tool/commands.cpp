#include "tool/commands.h"
#include "debug/commands.h"
#include "device/commands.h"
#include "device/device.h"
#include "driver/commands/buffers.h"
#include "driver/commands/driver_cmd.h"
#include "driver/commands/lmdev.h"
#include "driver/commands/statistics.h"
#include "host/host.h"
#include "nvram/commands.h"
#include "nvram/nvm/subcommands.h"
#include "port/commands.h"
#include "production/commands.h"
#include "shell/console/log.h"
#include "shell/help.h"
#include "shell/print.h"
#include "shell/small_commands.h"
#include "traffic/commands/commands.h"
#include <algorithm>

namespace {

struct command {
    const char* name;
    Tcl_ObjCmdProc* handler;
    const char* usage = nullptr; // `help` lists only commands that have a usage text
};

// `help` lists the commands in this order
constexpr command commands[] = {
    {"add_help", tcl_al_add_help_cmd},
    {"bar", tcl_al_bar_cmd},
    {"bits", tcl_al_bits_cmd},
    {"blast", tcl_al_blast_cmd},
    {"delay", tcl_al_delay_cmd, tcl_al_delay_usage},
    {"device", tcl_al_device_cmd, tcl_al_device_usage},
    {"driver", tcl_al_driver_cmd, tcl_al_driver_usage},
    {"help", tcl_al_help_cmd, tcl_al_help_usage},
    {"hex16", tcl_al_hex_cmd},
    {"hex32", tcl_al_hex_cmd},
    {"hmem", tcl_al_hmem_cmd},
    {"log", tcl_al_log_cmd, tcl_al_log_usage},
    {"l2pkt", tcl_al_l2pkt_cmd},
    {"l2spec", tcl_al_l2spec_cmd},
    {"lmdev", tcl_al_lmdev_cmd},
    {"primate", tcl_al_primate_cmd, tcl_al_primate_usage},
    {"rodod", tcl_al_rodod_cmd, tcl_al_rodod_usage},
    {"nvm", tcl_al_nvm_cmd, tcl_al_nvm_usage},
    {"nvmcfgT::nvm_get_bits", tcl_nvm_get_bits},
    {"nvmcfgT::nvm_set_bits", tcl_nvm_set_bits},
    {"nvmcfgT::nvm_load", tcl_nvm_load},
    {"nvmcfgT::nvm_store", tcl_nvm_store},
    {"nvmcfgT::nvm_free_structs", tcl_nvm_free_structs},
    {"nvmcfgT::nvm_show_offset", tcl_nvm_show_nvm_offset},
    {"nvmcfgT::shmem_show_offset", tcl_nvm_show_shmem_offset},
    {"nvmcfgT::nvm_get_max_cfgs", tcl_nvm_get_max_cfgs},
    {"nvmcfgT::nvm_set_var", tcl_nvm_set_var},
    {"nvmcfgT::nvm_get_bits_cfgh", tcl_al_nvm_get_bits_cfgh_cmd},
    {"nvmcfgT::read_byte_list_cfgh", tcl_al_read_byte_list_cfgh_cmd},
    {"getc", tcl_getc},
    {"pci", tcl_al_pci_cmd, tcl_al_pci_usage},
    {"pcicfg", tcl_al_pcicfg_cmd, tcl_al_pcicfg_usage},
    {"reg", tcl_al_reg_cmd, tcl_al_reg_usage},
    {"cdbg", tcl_al_cdbg_cmd, tcl_al_cdbg_usage},
    {"version", tcl_al_version_cmd, tcl_al_version_usage},
    {"stats", tcl_al_stats_cmd},
    {"vpd", tcl_al_vpd_cmd, tcl_al_vpd_usage},
    {"fwcmd", tcl_al_fwcmd_cmd},
    {"xlmac", tcl_al_xlmac_cmd},
    {"output", tcl_al_output_cmd, tcl_al_output_usage},
    {"dbgcmd", tcl_al_dbgcmd_cmd, tcl_al_dbgcmd_usage},
    {"mem", tcl_al_mem_cmd}, // its usage text depends on the chip
    {"dcache", tcl_al_dcache_cmd, tcl_al_dcache_usage},
    {"fru_access", tcl_al_fru_access_cmd},
    {"set_otp", tcl_al_set_otp_cmd},
    {"get_otp", tcl_al_get_otp_cmd},
    {"hdma_test", tcl_al_hdma_test_cmd},
    {"set_tcl_error", tcl_al_set_tcl_error_cmd},
    {"nvram_test_hwrm", tcl_al_nvram_test_hwrm_cmd},
    {"provision", tcl_al_provision_cmd, tcl_al_provision_usage},
    {"IS_PORT_PAM4", tcl_al_is_port_pam4_cmd, tcl_al_is_port_pam4_usage},

    // Commands that the embedded scripts need.
    {"ts_finally", tcl_al_finally_cmd},
    {"ts_obstacle", tcl_al_obstacle_cmd},
    {"_l2utils::host_loopback", tcl_al_host_loopback_cmd},
    {"_bmutils::sizes", tcl_al_buffer_sizes_cmd},
    {"_bmutils::init", tcl_al_init_buffers_cmd},
    {"_regtest::rows", tcl_al_block_rows_cmd},
    {"_memtest::march", tcl_al_march_cmd},
    {"_hwdbg::has_dazorez", tcl_al_has_dazorez_cmd},
    {"_led_test::drop_keys", tcl_al_drop_keys_cmd},
    {"_led_test::key", tcl_al_wait_key_cmd},
    {"_reprog::program", tcl_al_reprogram_cmd},
    {"_reprog::stored_addresses", tcl_al_stored_addresses_cmd},
    {"_reprog::finish_package", tcl_al_finish_package_cmd},
    {"_reprog::write_and_check_items", tcl_al_write_and_check_items_cmd},
    {"_reprog::check_package", tcl_al_check_package_cmd},
    {"_reprog::check_items", tcl_al_check_items_cmd},
    {"_reprog::check_vpd_text", tcl_al_check_vpd_text_cmd},
    {"_prvsn::run", tcl_al_run_program_cmd},
};

// If one of these commands fails, the reason may be that the selected device can't be used.
constexpr std::string_view need_device[] = {"bar",   "blast", "driver", "l2pkt",  "lmdev", "nvm",   "reg",
                                            "stats", "vpd",   "mem",    "dcache", "xlmac", "fwcmd", "pci"};

int run_command(ClientData data, Tcl_Interp* interp, int argc, Tcl_Obj* const argv[]) {
    host::current().clock.begin_command();
    const auto& row = *static_cast<const command*>(data);
    const int status = row.handler(nullptr, interp, argc, argv);
    if (status == TCL_OK || dg_get_no_pci_mode() || !std::ranges::count(need_device, row.name)) return status;
    if (const std::string obstacle = device::obstacle(); !obstacle.empty()) say("%s\n", obstacle.c_str());
    return status;
}

}

void tcl_al_register_cmds(Tcl_Interp* interp) {
    for (const command& row : commands) {
        const auto data = const_cast<command*>(&row);
        Tcl_CreateObjCommand(interp, row.name, run_command, data, nullptr);
        if (row.usage) tcl_al_add_usage_info(row.name, row.usage);
        if (row.handler == tcl_al_mem_cmd) tcl_al_add_usage_info(row.name, tcl_al_mem_usage());
    }
}

void tcl_al_delete_cmds(Tcl_Interp* interp) {
    for (const command& row : commands) Tcl_DeleteCommand(interp, row.name);
}
