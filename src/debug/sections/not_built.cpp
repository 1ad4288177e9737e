// Sections whose printers are still to be written. Each line goes when its printer comes, and the file with the last.
#include "debug/sections/sections.h"
#include "shell/print.h"

using debug::engine;
using debug::section_flags;

namespace {

[[noreturn]] void missing() {
    say("This section isn't built yet.\n");
    throw debug::failure{};
}

}

void cdbg_show_status(section_flags) { missing(); }

void cdbg_show_shmem(section_flags) { missing(); }

void cdbg_show_comm_channel(section_flags) { missing(); }

void cdbg_show_crash_core(section_flags) { missing(); }

void cdbg_show_dlog(section_flags) { missing(); }

void cdbg_show_events(section_flags) { missing(); }

void cdbg_show_hwrmlog(section_flags) { missing(); }

void disp_ncsi_persistent_data(std::span<const uint32_t>) { missing(); }

void cdbg_show_ipc_comm(section_flags) { missing(); }

void cdbg_show_mutex(section_flags) { missing(); }

void cdbg_show_ipc(section_flags) { missing(); }

void cdbg_show_ipc_led(section_flags) { missing(); }

void cdbg_show_cpmu(section_flags) { missing(); }

void cdbg_show_gpio(section_flags) { missing(); }

void cdbg_show_grc_ints(section_flags) { missing(); }

void cdbg_show_ecc(section_flags) { missing(); }

void cdbg_show_i2c(debug::view, uint32_t, section_flags) { missing(); }

void cdbg_show_smbus(uint32_t, section_flags) { missing(); }

void cdbg_show_rmu(section_flags) { missing(); }

void cdbg_show_udma(section_flags) { missing(); }

void cdbg_show_host_dma(section_flags) { missing(); }

void hwdiag_run() { missing(); }

void cdbg_pfs(section_flags) { missing(); }

void cdbg_pfmac(std::optional<std::array<uint8_t, 6>>) { missing(); }

void cdbg_show_exprom(section_flags) { missing(); }

void cdbg_show_addr_protect(section_flags) { missing(); }

void cdbg_show_pci_vdm(section_flags) { missing(); }

void cdbg_show_urd(section_flags) { missing(); }

void cdbg_show_graph_parser(engine, section_flags) { missing(); }

void cdbg_show_mgmt_filter(engine, section_flags) { missing(); }

void cdbg_show_mtu(section_flags) { missing(); }

void cdbg_show_wol(section_flags) { missing(); }

void cdbg_show_bmtbm(section_flags) { missing(); }

void cdbg_show_bmrbm(section_flags) { missing(); }

void cdbg_show_tdi(section_flags) { missing(); }

void cdbg_show_te_mbr_ring(section_flags) { missing(); }

void cdbg_show_tx_multiport(section_flags) { missing(); }

void cdbg_show_rx_multiport(section_flags) { missing(); }

void cdbg_show_tx_port(section_flags, int) { missing(); }

void cdbg_show_port_macro(section_flags) { missing(); }

void cdbg_show_ctx_stats(uint32_t, bool) { missing(); }

void cdbg_show_port_stats(uint32_t, bool) { missing(); }

void cdbg_show_cfa_state(engine, section_flags) { missing(); }

void cdbg_show_cfa_debug(engine, section_flags) { missing(); }

void cdbg_show_cfa_actions(engine, section_flags) { missing(); }

void cdbg_cfa_clear_hit(engine, section_flags) { missing(); }

void cdbg_show_cfa_encap(engine, section_flags) { missing(); }

void cdbg_show_cfa_lookup(engine, section_flags) { missing(); }

void cdbg_show_cfa_profiler(engine, section_flags, int) { missing(); }

void cdbg_show_cfa_sp_tcam(engine, section_flags) { missing(); }

void cdbg_show_cfa_src_knockout(engine, section_flags) { missing(); }

void cdbg_show_cfa_veb_tcam(section_flags, int) { missing(); }
