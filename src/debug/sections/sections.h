// The sections of the listing that `cdbg` prints. Each function prints the state of one block of the chip, or of one
// object of the firmware. If a section can't go on, it throws debug::failure, as every failed read does. What the
// section has printed by then stays on the screen.
#pragma once
#include "debug/memory/access.h"
#include "formats/firmware/ape.h"
#include "shell/words.h"
#include <array>

inline Tcl_Interp* cdbg_interp = nullptr;
// Whether the chip runs on auxiliary power only. The blocks of the data path are then off, and mustn't be read.
inline bool cdbg_in_vaux = false;

namespace debug {

// The options of `cdbg` that a section needs.
struct section_flags {
    uint32_t processors = 0; // has a bit for each processor to be shown
    bool verbose = false;
    bool ncsi = false; // whether a short form is wanted, as a part of the section on NC-SI

    bool has(view processor) const { return processors & bit(processor); }
};

enum class engine { te, re, rxp }; // the transmit engine, the receive engine, and the receive processor before it

inline constexpr int every = -1; // stands for all entries or ports, where a function takes the number of one

void show_all(section_flags flags);
void show_out_of_band(section_flags flags); // all sections except those on classification

}

// Whether `cdbg reg` may access COUNT registers from ADDRESS on. If not, this function prints the reason.
bool cdbg_check_reg_addr(debug::view from, uint32_t address, uint32_t count);

// Options of `cdbg` that parse their own arguments.
int cdbg_temp(shell::args words, debug::section_flags flags);
int cdbg_decode(shell::args words, debug::section_flags flags);
int cdbg_mgmtmac(shell::args words, debug::section_flags flags);
int cdbg_reg(shell::args words, debug::section_flags flags);

// Sections on the firmware's objects.
void cdbg_nulist(debug::section_flags flags);
void cdbg_mgmtmac_shmem(int id);
void cdbg_temp_show(debug::section_flags flags);
void cdbg_dflag(uint32_t value);
void cdbg_show_nvm_dir(debug::section_flags flags);
void cdbg_show_otp(uint32_t first, uint32_t count);

// Sections on the processors and their logs.
void cdbg_show_status(debug::section_flags flags);
void cdbg_show_shmem(debug::section_flags flags);
void cdbg_show_comm_channel(debug::section_flags flags);
void cdbg_show_crash_core(debug::section_flags flags);
void cdbg_show_dlog(debug::section_flags flags);
void cdbg_show_events(debug::section_flags flags);
void cdbg_show_hwrmlog(debug::section_flags flags);
void disp_ncsi_persistent_data(const firmware::ape::ncsi_data& data);

// Sections on the blocks that control the chip.
void cdbg_show_ipc_comm(debug::section_flags flags);
void cdbg_show_mutex(debug::section_flags flags);
void cdbg_show_ipc(debug::section_flags flags);
void cdbg_show_ipc_led(debug::section_flags flags);
void cdbg_show_cpmu(debug::section_flags flags);
void cdbg_show_gpio(debug::section_flags flags);
void cdbg_show_grc_ints(debug::section_flags flags);
void cdbg_show_ecc(debug::section_flags flags);
void cdbg_show_i2c(debug::view owner, uint32_t controller, debug::section_flags flags);
void cdbg_show_smbus(uint32_t controller, debug::section_flags flags);
void cdbg_show_rmu(debug::section_flags flags);
void cdbg_show_udma(debug::section_flags flags);
void cdbg_show_host_dma(debug::section_flags flags);
// Runs the health check. Returns the number of errors, or chip::dead_register if the chip's registers can't be used.
uint32_t hwdiag_run();

// Sections on PCIe and its functions.
void cdbg_pfs(debug::section_flags flags);
void cdbg_pfmac(std::optional<std::array<uint8_t, 6>> base);
void cdbg_show_exprom(debug::section_flags flags);
void cdbg_show_addr_protect(debug::section_flags flags);
void cdbg_show_pci_vdm(debug::section_flags flags);
void cdbg_show_urd(debug::section_flags flags);

// Sections on the data path.
void cdbg_show_graph_parser(debug::engine block, debug::section_flags flags);
void cdbg_show_mgmt_filter(debug::engine block, debug::section_flags flags);
void cdbg_show_mtu(debug::section_flags flags);
void cdbg_show_wol(debug::section_flags flags);
void cdbg_show_bmtbm(debug::section_flags flags);
void cdbg_show_bmrbm(debug::section_flags flags);
void cdbg_show_tdi(debug::section_flags flags);
void cdbg_show_te_mbr_ring(debug::section_flags flags);
void cdbg_show_tx_multiport(debug::section_flags flags);
void cdbg_show_rx_multiport(debug::section_flags flags);
void cdbg_show_tx_port(debug::section_flags flags, int port);
void cdbg_show_port_macro(debug::section_flags flags);
void cdbg_show_ctx_stats();
void cdbg_show_port_stats(uint32_t port, bool clear);

// Sections on the classification engines (CFA).
void cdbg_show_cfa_state(debug::engine block, debug::section_flags flags);
void cdbg_show_cfa_debug(debug::engine block, debug::section_flags flags);
void cdbg_show_cfa_actions(debug::engine block, debug::section_flags flags);
void cdbg_cfa_clear_hit(debug::engine block, debug::section_flags flags);
void cdbg_show_cfa_encap(debug::engine block, debug::section_flags flags);
void cdbg_show_cfa_lookup(debug::engine block, debug::section_flags flags);
void cdbg_show_cfa_profiler(debug::engine block, debug::section_flags flags, int entry);
void cdbg_show_cfa_sp_tcam(debug::engine block, debug::section_flags flags);
void cdbg_show_cfa_src_knockout(debug::engine block, debug::section_flags flags);
void cdbg_show_cfa_veb_tcam(debug::section_flags flags, int entry);
