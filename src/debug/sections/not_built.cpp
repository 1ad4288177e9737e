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

void cdbg_show_host_dma(section_flags) { missing(); }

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
