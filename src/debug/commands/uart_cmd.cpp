// `primate uart` chooses the consoles on which the Dazorez firmware prints its trace.
#include "debug/commands/rodod.h"
#include "debug/memory/access.h"
#include "debug/text.h"
#include "formats/firmware/anchors.h"
#include "formats/firmware/header.h"
#include "shell/print.h"
#include "shell/yield.h"

namespace {

using namespace debug::rodod;
using control = firmware::uart_control;
using shell::args;

constexpr char usage[] = "primate uart [out <srt|crt|default|disable>]\n"
                         "primate uart flush [enable|disable]\n"
                         "primate uart show\n";

constexpr uint32_t consoles = control::crt | control::srt;

struct choice {
    const char* name;
    uint32_t flags;
};

constexpr choice outputs[] = {{"default", consoles},
                              {"srt", control::chosen | control::srt},
                              {"crt", control::chosen | control::crt},
                              {"disable", control::chosen},
                              {}};
constexpr choice flushing[] = {{"enable", control::flush}, {"disable", 0}, {}};

const char* uart_out_name(uint32_t flags) {
    constexpr const char* names[] = {"Disable", "CRT", "SRT", "Default (CRT, SRT)"};
    return names[flags & consoles];
}

uint32_t flags_address() {
    const uint32_t shmem = header(0);
    const uint32_t block = shmem ? fetch(shmem + firmware::cfw_shmem["uart_trace_ctrl_ptr"].offset) : 0;
    if (!block || peek(block) != control::valid) throw debug::failure{"No UART trace control found in scratch-pad."};
    return block + offsetof(control, flags);
}

// Sets the bits of MASK in the firmware's control flags to VALUE. Returns what these bits were before. Between the two
// settings the trace is off for half a second, so that the firmware can finish its line.
uint32_t primate_uart_trace_set(uint32_t value, uint32_t mask) {
    const uint32_t address = flags_address(), flags = fetch(address);
    if ((flags & mask) == value) return value;

    const uint32_t silent = flags & ~consoles, changed = (flags & ~mask) | value;
    if (rodod_mem_write(address, {&silent, 1}) != 0) debug::give_up("Failed to disable UART trace\n");
    dg_delay_us_yield(500'000);
    if (rodod_mem_write(address, {&changed, 1}) != 0 || !debug::has_taken(debug::view::primate, address, changed))
        debug::give_up("Failed to write UART trace control flags\n");
    return flags & mask;
}

uint32_t chosen(args words, const choice* choices, const char* unknown) {
    if (words.empty()) debug::give_up("Missing argument\n");
    const choice* const found = shell::find_row(nullptr, words[0], choices);
    if (!found) debug::give_up(unknown);
    return found->flags;
}

int show(Tcl_Interp*, args) {
    const uint32_t flags = fetch(flags_address());
    shell::print(format("%10s: %s\n%10s: %s\n\n", "Output", uart_out_name(flags), "Flush",
                        flags & control::flush ? "Enabled" : "Disabled"));
    return TCL_OK;
}

int primate_uart_show_output(Tcl_Interp*, args words) {
    const uint32_t wanted = chosen(words, outputs, "Invalid output option\n");
    const uint32_t before = primate_uart_trace_set(wanted, consoles | control::chosen);
    const std::string change = before == wanted ? "" : format("%s -> ", uart_out_name(before));
    shell::print("Output: " + change + uart_out_name(wanted) + "\n");
    return TCL_OK;
}

int primate_uart_flush(Tcl_Interp*, args words) {
    const uint32_t wanted = chosen(words, flushing, "Invalid flush option\n");
    if (primate_uart_trace_set(wanted, control::flush) != wanted)
        shell::print(format("Flush %s\n", wanted ? "enabled" : "disabled"));
    return TCL_OK;
}

constexpr shell::option options[] = {
    {"show", show}, {"out", primate_uart_show_output}, {"flush", primate_uart_flush}, {}};

}

int primate_uart_cmd(Tcl_Interp* interp, args words) {
    const shell::option* const option = words.empty() ? nullptr : shell::find_row(nullptr, words[0], options);
    if (option) return option->run(interp, words.subspan(1));

    shell::print(usage);
    return words.empty() ? TCL_OK : TCL_ERROR;
}
