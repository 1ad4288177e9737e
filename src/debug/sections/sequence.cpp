// `cdbg all` and `cdbg oob`: print the sections one after the other.
#include "debug/sections/sections.h"
#include "debug/text.h"
#include "device/device.h"
#include "shell/print.h"

namespace debug {

namespace {

using flags = section_flags;

struct section {
    const char* title; // null if the section prints its own title, or belongs under the title before it
    void (*show)(flags);
    bool (*applies)() = nullptr;
};

template <void (*show)(engine, flags), engine block> void of(flags f) { show(block, f); }

constexpr engine re = engine::re, te = engine::te, rxp = engine::rxp;

void show_reset_control(flags f) {
    constexpr uint32_t base = 0x04030000, disable_core_rst_on_pcie_rst = base + 0x80;

    say("reset ctrl@%x noCoreRstOnPERST=%u\n", base, fetch(view::host, disable_core_rst_on_pcie_rst) & 1);
    if (f.verbose) cdbg_dump_regs(base, view::host, first_generation() ? 38 : 42);
    say("\n");
}

void show_ncsi_data(flags) {
    say("offset = 0x%x\n", firmware::ape::ncsi_address);
    disp_ncsi_persistent_data(fetch_as<firmware::ape::ncsi_data>(view::ape, firmware::ape::ncsi_address));
}

constexpr flags of_ncsi = {.processors = bit(view::ape), .ncsi = true};

void show_lists_with_srt(flags f) {
    f.processors |= bit(view::srt);
    cdbg_nulist(f);
}

bool has_srt() {
    return is_tavik() || cur_chip_cfg_id == chip_cfg::tavik_b0_platform || cur_chip_cfg_id == chip_cfg::tavik_b0;
}
bool has_vdm() { return !first_generation(); }

// clang-format off
constexpr section opening[] = {
    {"status:",                        cdbg_show_status},
    {"ipc: InterProcessor Comm",       cdbg_show_ipc_comm},
    {"mtx: Mutex",                     cdbg_show_mutex},
    {"core:",                          cdbg_show_crash_core},
    {"dlog: debug log",                cdbg_show_dlog},
    {"event: async event ring",        cdbg_show_events},
    {"shmem: shared mem",              cdbg_show_shmem},
    {"gpar rxp: graph parser RXP",     of<cdbg_show_graph_parser, rxp>},
    {"gpar re: graph parser RE",       of<cdbg_show_graph_parser, re>},
    {"gpar te: graph parser TE",       of<cdbg_show_graph_parser, te>},
    {"tembr: TE MBR",                  cdbg_show_te_mbr_ring},
};

constexpr section classification[] = {
    {"cfaprof re: CFA Profiler RE",    [](flags f) { cdbg_show_cfa_profiler(re, f, every); }},
    {"cfalkup re: CFA Lookup RE",      of<cdbg_show_cfa_lookup, re>},
    {"cfaact re: CFA Action RE",       of<cdbg_show_cfa_actions, re>},
    {"cfasptcam re: CFA SP TCAM RE",   of<cdbg_show_cfa_sp_tcam, re>},
    {"cfaencap re: CFA Encap RE",      of<cdbg_show_cfa_encap, re>},
    {"cfastat re: CFA State RE",       of<cdbg_show_cfa_state, re>},
    {"cfasko: CFA Source Knockout",    of<cdbg_show_cfa_src_knockout, re>},
    {"cfadbg: CFA Debug RE",           of<cdbg_show_cfa_debug, re>},
    {"cfaprof te: CFA Profiler TE",    [](flags f) { cdbg_show_cfa_profiler(te, f, every); }},
    {"cfalkup te: CFA Lookup TE",      of<cdbg_show_cfa_lookup, te>},
    {"cfaact te: CFA Action TE",       of<cdbg_show_cfa_actions, te>},
    {"cfaveb: CFA VEB",                [](flags f) { cdbg_show_cfa_veb_tcam(f, every); }},
    {"cfasptcam te: CFA SP TCAM TE",   of<cdbg_show_cfa_sp_tcam, te>},
    {"cfaencap te: CFA Encap TE",      of<cdbg_show_cfa_encap, te>},
    {"cfastat te: CFA State TE",       of<cdbg_show_cfa_state, te>},
    {"cfadbg: CFA Debug TE",           of<cdbg_show_cfa_debug, te>},
};

constexpr section closing[] = {
    {"mfilt rxp: mgmt filter RXP",     of<cdbg_show_mgmt_filter, rxp>},
    {"mfilt te: mgmt filter TE",       of<cdbg_show_mgmt_filter, te>},
    {nullptr,                          [](flags) { cdbg_mgmtmac_shmem(every); }},
    {"udma: uDMAC",                    cdbg_show_udma},
    {"hdma: hDMAC",                    cdbg_show_host_dma},
    {"commch: Comm Channel",           [](flags f) { cdbg_show_comm_channel({.verbose = f.verbose}); }},
    {"bmtbm: Tx mbuf",                 cdbg_show_bmtbm},
    {"bmrbm: Rx mbuf",                 cdbg_show_bmrbm},
    {"tdi: TDI Arbiter",               cdbg_show_tdi},
    {"tmp: Tx multi-port",             cdbg_show_tx_multiport},
    {"rmp: Rx multi-port",             cdbg_show_rx_multiport},
    {"txp: Tx port",                   [](flags f) { cdbg_show_tx_port(f, every); }},
    {"pa: port macro",                 cdbg_show_port_macro},
    {"rstctrl: reset control",         show_reset_control},
    {"ipcr: IPC registers",            cdbg_show_ipc},
    {"led: IPC LED registers",         cdbg_show_ipc_led},
    {"grc: register block controller", cdbg_show_grc_ints},
    {"ecc: parity",                    cdbg_show_ecc},
    {"exprom: ",                       cdbg_show_exprom},
    {"prot: protection rule",          cdbg_show_addr_protect},
    {"wol: RXP WoL",                   cdbg_show_wol},
    {"mtu: mtu/mru",                   cdbg_show_mtu},
    {nullptr,                          cdbg_temp_show},
    {"cpmu:",                          cdbg_show_cpmu},
    {"gpio:",                          cdbg_show_gpio},
    {"rmu: RMII Unit",                 cdbg_show_rmu},
    {"pcivdm: PCIE VDM",               cdbg_show_pci_vdm, has_vdm},
    {"urd: APE UART redirection",      cdbg_show_urd},
    {"smbus: SMBus",                   [](flags f) { cdbg_show_smbus(0, f); }},
    {nullptr,                          [](flags f) { cdbg_show_smbus(1, f); }},
    {"i2c:",                           [](flags f) { cdbg_show_i2c(view::ape, 0, f); }},
    {nullptr,                          [](flags f) { cdbg_show_i2c(view::ape, 1, f); }},
    {nullptr,                          [](flags f) { cdbg_show_i2c(view::rodod, 0, f); }},
    {nullptr,                          [](flags f) { cdbg_show_i2c(view::rodod, 1, f); }},
    {nullptr,                          [](flags f) { cdbg_show_i2c(view::rodod, 2, f); }},
    {"statc: Context Statistics",      [](flags) { cdbg_show_ctx_stats(); }},
    {"statp: Port Statistics",         [](flags) { cdbg_show_port_stats(3, false); }},
    {"nulist: Nucleus",                cdbg_nulist},
    {nullptr,                          show_lists_with_srt, has_srt},
    {"ncsi: NC-SI info",               [](flags) { cdbg_show_status(of_ncsi); }},
    {nullptr,                          [](flags) { cdbg_show_shmem(of_ncsi); }},
    {nullptr,                          show_ncsi_data},
    {"dir: NVRAM directory",           cdbg_show_nvm_dir},
    {"otp:",                           [](flags) { cdbg_show_otp(0, 0); }},
    {"hlog: hwrm_log",                 cdbg_show_hwrmlog},
};
// clang-format on

void show(std::span<const section> sections, flags f) {
    for (const section& s : sections) {
        if (s.applies && !s.applies()) continue;
        if (s.title) cdbg_print_title("*", s.title);
        try {
            s.show(f);
        } catch (const failure& ended) {
            // If a section can't be read, the reason is printed, so that nobody takes a missing table for an empty one.
            // The other sections still follow: after a fault they are needed most.
            if (!ended.reason.empty()) say("%s\n", ended.reason.c_str());
        }
    }
}

}

void show_all(flags f) {
    show(opening, f);
    if (!dg_get_no_pci_mode() || f.verbose) show(classification, f); // reading its tables over the UART takes long
    show(closing, f);
}

void show_out_of_band(flags f) {
    show(opening, f);
    show(closing, f);
}

}
