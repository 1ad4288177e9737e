#include "driver/commands/driver_cmd.h"
#include "device/current.h"
#include "device/env.h"
#include "device/hmem.h"
#include "driver/commands/flr.h"
#include "driver/commands/options.h"
#include "driver/commands/statistics.h"
#include "driver/direct.h"
#include "driver/life_cycle.h"
#include "formats/names.h"
#include "port/phy.h"
#include "shell/interp.h"
#include "shell/print.h"
#include "traffic/service.h"
#include "traffic/state.h"
#include <utility>

const char tcl_al_driver_usage[] = "Perform different operations on driver.\n\n"
                                   "       driver load \n"
                                   "       driver link_state\n"
                                   "Description:\n"
                                   "       load  Move the driver from SRTUP to RUN state.\n"
                                   "       driver link_state Returns a list {<Media type>, <UP|DOWN>}\n";

namespace {

using device::selected;
using shell::answer_number;
using shell::args;

constexpr char usage[] =
    "driver load [-iscsi|-fcoe] [-ramrod_comp] [-no_fb]|setup|start|intr|intrcnt [<args>]|poll|bgpoll [0|1]|"
    "strip_crc [0|1]|link_state|stat [dst upper] [dst lower]|enable_stat|disable_stat|init_phy [0|1]|alloc_cid|"
    "get_context [cid]|release_context[vaddr]|cfc_del_wb[cid] | pushstat | tx_bd_reset";

// Each option of `driver` has a function, which returns TCL_OK, TCL_ERROR or a negative status. If the status is
// negative, the command prints its meaning and returns TCL_ERROR.
using device::failure;

bool dg_drv_bgpoll = false;

int fail(Tcl_Interp* interp, std::string_view text) {
    shell::fail(interp, text);
    return failure;
}

int wrong_args(Tcl_Interp* interp, const char* expected) {
    shell::fail_args(interp, expected);
    return failure;
}

bool is_flag(args words, uint32_t& value) { return !words.empty() && shell::number(nullptr, words[0], value, 0, 1); }

// Calls STEP, which brings the driver into another state. If the firmware has refused a request, the command's result
// says which one.
int move(Tcl_Interp* interp, int (*step)(lm_device&)) {
    lm_device* const device = selected();
    if (!device) return failure;

    device->hwrm.failure.clear();
    const int status = step(*device);
    shell::set(interp, "::current", "DRV_STATE", dg_get_drv_state());
    return status == 0 ? TCL_OK : fail(interp, device->hwrm.failure);
}

bool fastboot(Tcl_Interp* interp) {
    msg_printf(no_colour, print_inform, "Fastboot'ing RodOD!\n");
    if (shell::run(interp, {"fwutil"}) != TCL_OK) {
        say("Fastboot RodOD failed\n");
        return false;
    }
    Tcl_ResetResult(interp);
    return true;
}

// Sets the driver up. The options for storage protocols are accepted, but they have no effect on these chips.
int driver_setup(Tcl_Interp* interp, args words) {
    bool no_fastboot = false;
    for (Tcl_Obj* const word : words) {
        const auto is = [word](const char* name) { return formats::same_letters(shell::view(word), name); };
        if (!is("-iscsi") && !is("-fcoe") && !is("-ramrod_comp") && !is("-no_fb")) return wrong_args(interp, usage);
        no_fastboot |= is("-no_fb");
    }

    if (hwrm_get_mode() != 0) msg_printf(no_colour, print_inform, "HWRM on:\n");
    if (no_fastboot) msg_printf(no_colour, print_inform, "-no_fb:\n");
    if (hwrm_get_mode() != 0 || no_fastboot) {
        msg_printf(no_colour, print_inform, "No Fastboot RodOD!\n");
    } else if (!fastboot(interp)) {
        return failure;
    }
    return move(interp, um_init_drv);
}

int start(Tcl_Interp* interp, args) { return move(interp, um_start_drv); }
int chip_init(Tcl_Interp* interp, args) { return move(interp, um_chip_init_drv); }

int load(Tcl_Interp* interp, args words) {
    const int status = driver_setup(interp, words);
    return status == TCL_OK ? start(interp, {}) : status;
}

int unload(Tcl_Interp* interp, args) {
    shell::set(interp, "::current", "INTR_TEST_MODE", "NONE");
    return move(interp, um_unload_drv);
}

int switch_interrupts(Tcl_Interp* interp, args words) {
    uint32_t on = 0;
    if (!is_flag(words, on)) return wrong_args(interp, usage);
    if (!selected()) return failure;

    um_intr_enable(*selected(), on != 0);
    return TCL_OK;
}

int count_interrupts(Tcl_Interp* interp, args) {
    return answer_number(interp, selected() ? int64_t{selected()->intr.intr_cnt} : -1);
}

int last_interrupt(Tcl_Interp* interp, args) {
    return answer_number(interp, selected() ? int64_t{std::exchange(selected()->intr.last_intr, 0)} : -1);
}

int poll(Tcl_Interp*, args) {
    const uint64_t& breaks = traffic::state_of(*selected()).debug_breaks;
    const uint64_t before = breaks;
    um_poll(*selected());
    return breaks == before ? TCL_OK : failure;
}

int background_poll(Tcl_Interp* interp, args words) {
    if (words.empty()) return answer_number(interp, dg_drv_bgpoll);

    uint32_t on = 0;
    if (words.size() > 1 || !is_flag(words, on)) return wrong_args(interp, "[0|1]");
    dg_drv_bgpoll = on != 0;
    shell::set_background_poll(dg_drv_bgpoll ? dg_drv_poll_all : nullptr);
    return TCL_OK;
}

// clang-format off
constexpr formats::code_name media[] = {
    {1, "BNC"}, {2, "UTP"}, {3, "FIBER"}, {4, "SERDES"}, {5, "SERDES_SGMII"}, {6, "XGXS"}, {7, "XGXS_SGMII"},
    {8, "MAC_LOOPBACK"}, {10, "PA_LOOPBACK"}, {248, "SERDES_LOOPBACK"}, {249, "XGXS_LOOPBACK"},
    {250, "XGXS_10_LOOPBACK"}, {251, "BMAC_LOOPBACK"}, {252, "EMAC_LOOPBACK"}, {253, "PHY_LOOPBACK"},
    {254, "MAC_LOOPBACK"}, {255, "NULL"},
};
constexpr formats::code_name speeds[] = {
    {0, "AUTONEG"}, {1, "10MBPS"}, {2, "100MBPS"}, {3, "1000MBPS"}, {4, "2500MBPS"}, {6, "10GBPS"}, {12, "20GBPS"},
    {13, "25GBPS"}, {14, "40GBPS"}, {15, "50GBPS"},
    {253, "AUTONEG_1G_FALLBACK"}, {254, "AUTONEG_2_5G_FALLBACK"}, {255, "HARDWARE_DEFAULT"},
};
// clang-format on

std::string speed_name(uint32_t code) {
    constexpr uint32_t first_step = 30, last_step = 227; // the codes 30, 31, 32 ... stand for 200, 300, 400 ... Mbit/s
    return code >= first_step && code <= last_step ? format("%uMBPS", (code - 28) * 100)
                                                   : name_of(speeds, code, "UNKNOWN");
}

int driver_link_state(Tcl_Interp* interp, args) {
    uint32_t medium = 0;
    const bool up = um_phy_get_link_state(*selected(), medium);
    if (!chip::answers(*selected())) return fail(interp, "The adapter doesn't answer");

    Tcl_Obj* const state[] = {
        shell::text(name_of(media, medium & 0xFF, "UNKNOWN")), shell::text(speed_name(medium >> 8 & 0xFF)),
        shell::text(medium & chip::half_duplex ? "HALF_DUPLEX" : "FULL_DUPLEX"), shell::text(up ? "UP" : "DOWN")};
    return shell::answer(interp, Tcl_NewListObj(std::size(state), state));
}

int statistics(Tcl_Interp* interp, args words) {
    if (words.size() == 2) return driver_get_stats(interp, words[0], words[1]) == 0 ? TCL_OK : failure;

    say("driver stat command should be supplied with a destination array upper part and lower part (32 bit each)\n");
    return wrong_args(interp, usage);
}

template <bool on> int collect_statistics(Tcl_Interp*, args) {
    lm_set_stats_enable(*selected(), on);
    return TCL_OK;
}

int count_free_descriptors(Tcl_Interp* interp, args words) {
    uint32_t ring = 0, avail = 0;
    if (words.size() != 1) return wrong_args(interp, "tx_chain_idx");
    if (!shell::number(interp, words[0], ring)) return failure;

    const int status = selected() ? um_tx_avail(*selected(), ring, avail) : failure;
    if (status == 0) return answer_number(interp, avail);
    say("driver_tx_avail on ring %d failed: %s\n", static_cast<int>(ring), diag_status_str(status));
    return failure;
}

int reset_transmit_rings(Tcl_Interp* interp, args words) {
    uint32_t ring = all_rings;
    if (words.size() > 1) return wrong_args(interp, "[ring_id]");
    if (!words.empty() && !shell::number(interp, words[0], ring)) return failure;

    if (selected() && um_tx_bd_reset(*selected(), ring) == 0) return TCL_OK;
    return fail(interp, "driver_tx_bd_reset failed (invalid ring_id?).\n");
}

int count_pushed(Tcl_Interp* interp, args) {
    if (!selected()) return shell::fail(interp, "Failed to get push stat; driver not loaded?\n");

    const traffic::state& counts = traffic::state_of(*selected());
    Tcl_Obj* const both[] = {Tcl_NewWideIntObj(counts.pushed), Tcl_NewWideIntObj(counts.push_completions)};
    return shell::answer(interp, Tcl_NewListObj(std::size(both), both));
}

int flush_queue(Tcl_Interp* interp, args words, int (*flush)(lm_device&, uint8_t), const char* failed) {
    uint32_t queue = 0;
    if (words.size() != 1) return shell::fail_args(interp, "tx queue ID");
    if (!shell::number(interp, words[0], queue, 0, UINT8_MAX)) return TCL_ERROR;
    return driver::apply_to_chip(interp, failed,
                                 [&](lm_device& device) { return flush(device, static_cast<uint8_t>(queue)); });
}

int flush_transmit(Tcl_Interp* interp, args words) {
    return flush_queue(interp, words, lm_flush_tx_ring, "driver_tx_flush on Queue failed.\n");
}

int flush_receive(Tcl_Interp* interp, args words) {
    return flush_queue(interp, words, lm_flush_rx_ring, "driver_rx_flush on Queue failed.\n");
}

int flush_target(Tcl_Interp* interp, args) {
    return driver::apply_to_chip(interp, "driver_tgt_flush on Queue failed.\n", lm_flush_tgt);
}

// The options from here on do things that this family of adapters can't do. Older scripts still use them, so their
// arguments are checked as before.

int take_flag(Tcl_Interp* interp, args words) {
    uint32_t on = 0;
    return is_flag(words, on) ? TCL_OK : wrong_args(interp, usage);
}

int reset_functions(Tcl_Interp* interp, args words) { return driver_flr(interp, words, nullptr); }

int no_test_mode(Tcl_Interp*, args) {
    say("Not implemented yet!\n");
    return TCL_ERROR;
}

int no_connection(Tcl_Interp* interp, args) { return fail(interp, "Failed to use dg_drv_alloc_cid"); }

int no_context(Tcl_Interp* interp, args words, const char* what) {
    uint32_t cid = 0;
    if (words.empty()) return wrong_args(interp, "cid");
    if (shell::number(interp, words[0], cid))
        say("%s cid %d failed %s\n", what, static_cast<int>(cid), diag_status_str(failure));
    return failure;
}

int driver_get_context(Tcl_Interp* interp, args words) { return no_context(interp, words, "Get context for"); }
int driver_cfc_del_wb(Tcl_Interp* interp, args words) { return no_context(interp, words, "driver_cfc_del_wb"); }

int driver_release_context(Tcl_Interp* interp, args words) {
    if (words.size() != 1) return wrong_args(interp, "vaddr");

    args halves;
    uint64_t address = 0;
    if (!shell::elements(nullptr, words[0], halves) || halves.size() != 2)
        return wrong_args(interp, "vaddr: scalar or list of length 2 is expected");
    hmem_addr_get(interp, words[0], &address); // prints which half isn't a number
    return failure;
}

enum needs : uint8_t { nothing = 0, full_access = 1, a_device = 2 };

struct option {
    const char* name;
    int (*run)(Tcl_Interp* interp, args words);
    uint8_t needs;
};

// clang-format off
constexpr option options[] = {
    {"setup",           driver_setup,              full_access},
    {"intr",            switch_interrupts,         full_access},
    {"intrcnt",         count_interrupts,          nothing},
    {"start",           start,                     full_access},
    {"load",            load,                      full_access},
    {"poll",            poll,                      full_access | a_device},
    {"unload",          unload,                    full_access},
    {"strip_crc",       take_flag,                 full_access | a_device},
    {"link_state",      driver_link_state,         a_device},
    {"chip_init",       chip_init,                 full_access},
    {"stat",            statistics,                full_access},
    {"disable_stat",    collect_statistics<false>, full_access | a_device},
    {"enable_stat",     collect_statistics<true>,  full_access | a_device},
    {"init_phy",        take_flag,                 a_device},
    {"flr",             reset_functions,           nothing},
    {"last_intr",       last_interrupt,            nothing},
    {"tmode_simd32",    no_test_mode,              nothing},
    {"tmode_simd64",    no_test_mode,              nothing},
    {"tmode_mimd",      no_test_mode,              nothing},
    {"alloc_cid",       no_connection,             full_access},
    {"get_context",     driver_get_context,        full_access},
    {"release_context", driver_release_context,    full_access},
    {"cfc_del_wb",      driver_cfc_del_wb,         full_access},
    {"txavail",         count_free_descriptors,    nothing},
    {"bgpoll",          background_poll,           full_access},
    {"tx_flush",        flush_transmit,            full_access},
    {"rx_flush",        flush_receive,             full_access},
    {"tgt_flush",       flush_target,              full_access},
    {"pushstat",        count_pushed,              full_access},
    {"tx_bd_reset",     reset_transmit_rings,      full_access},
    {},
};
// clang-format on

int run(Tcl_Interp* interp, const option& row, args words) {
    if (row.needs & full_access && !cmd_has_full_access(interp)) return TCL_ERROR;
    if (!(row.needs & a_device) || selected()) return row.run(interp, words);

    say("No device is currently selected! Select one first.\n");
    return failure;
}

}

int tcl_al_driver_cmd(ClientData, Tcl_Interp* interp, int count, Tcl_Obj* const argv[]) {
    if (dg_get_no_pci_mode()) {
        say("\"driver\" command is disabled in \"no PCI\" mode\n");
        return TCL_ERROR;
    }
    const args words = shell::arguments(count, argv);
    if (words.empty()) return shell::fail_args(interp, usage);

    const option* const row = shell::find_row(interp, words[0], options);
    if (!row) return driver::add_expected(interp, usage);

    const int status = run(interp, *row, words.subspan(1));
    if (status >= 0) return status;

    say("Driver operation could not be accomplished: %s\n", diag_status_str(status));
    return TCL_ERROR;
}
