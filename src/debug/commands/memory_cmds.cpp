// The commands `mem`, `dcache` and `dbgcmd`, which reach the firmware through its mailbox for debug commands.
#include "debug/commands.h"
#include "debug/commands/watchpoints.h"
#include "debug/memory/access.h"
#include "debug/memory/mailbox.h"
#include "debug/structures/printer.h"
#include "debug/text.h"
#include "device/device.h"
#include "formats/firmware/mailbox.h"
#include "shell/print.h"
#include "shell/util.h"

const char tcl_al_dcache_usage[] = "Usage: firmware data cache operations\n"
                                   "    dcache {flush | flush_inv} <cpu_addr> <len>\n"
                                   "    dcache [srt] {flush | flush_inv} all\n";

const char tcl_al_dbgcmd_usage[] = "Usage: dbgcmd shmem commands\n"
                                   "    dbgcmd [srt] shmem\n";

namespace {

using debug::image;
using shell::args;
using shell::refuse;

constexpr char mem_commands[] =
    "Usage: firmware memory operations\n"
    "    mem [OPTIONS] COMMAND\n"
    "\n"
    "OPTIONS := [ -nochk | -srt ]\n"
    "   -nochk      Skip memory address check. It may crash FW!\n"
    "   -srt        Run the command on SRT if FW has SRT/CRT                dual image. Default is CRT\n"
    "\n"
    "COMMAND := read<N> <cpu_addr> [<nbytes>]\n"
    "           write<N> <cpu_addr> <nbytes> <data0> ... \n"
    "           fill<N> <cpu_addr> <nbytes> <data>\n";
constexpr char mem_watch_commands[] = "           watch [ enable | disable | show ]\n"
                                      "           watch [ rd | wr | rw | del ] <cpu_addr> [<nbytes> ]\n";
constexpr char mem_words[] = "\n"
                             "    <N>        Data bit width, 8, 16, 32 (default) and 64\n"
                             "    <cpu_addr> Memory address in CPU view\n"
                             "    <nbytes>   Number of bytes (default 4), must be divisible by N/8\n"
                             "    <data>     Each data has a width of N/8 bytes\n"
                             "               For write, nbytes/(N/8) number of data are needed\n"
                             "               For fill, only one data is needed\n";

std::string mem_usage(bool with_watch) {
    return mem_commands + std::string(with_watch ? mem_watch_commands : "") + mem_words;
}

int show(std::string_view usage) {
    shell::print(usage);
    return TCL_OK;
}

int mem(args words) {
    constexpr std::string_view commands[] = {"read", "write", "fill", "watch"}; // the first three as in mem_op
    if (words.empty()) return show(mem_usage(chip_is_primate_family()));

    bool checked = true, srt = false;
    for (; !words.empty(); words = words.subspan(1)) {
        if (shell::view(words[0]) == "-nochk") {
            checked = false;
        } else if (shell::view(words[0]) == "-srt") {
            srt = true;
        } else {
            break;
        }
    }
    if (words.empty()) return refuse("Error: Missing command\n");

    int bits = -1;
    const int index = find_str_in_table(commands, shell::view(words[0]), &bits);
    if (index < 0) return refuse("Error: Unknown command\n");
    if (bits < 0) bits = 32;
    if (bits != 8 && bits != 16 && bits != 32 && bits != 64) return refuse("Error: Invalid command\n");

    if (commands[index] == "watch") return tcl_al_mem_watch(words.subspan(1), srt ? debug::srt_core : debug::crt_core);
    return tcl_mem_rw_parse(words.subspan(1), static_cast<mem_op>(index), static_cast<uint32_t>(bits) / 8, srt,
                            checked ? fw_mem_op_checked : fw_mem_op);
}

// Removes the name of a processor from the start of WORDS, if there is one. Returns the SRT image if this name is
// "srt", and the CRT image in all other cases.
image take_image(args& words) {
    const uint32_t named = words.empty() ? 0 : cdbg_parse_cpu(words.first(1));
    if (named) words = words.subspan(1);
    return named == debug::bit(debug::view::srt) ? image::srt : image::crt;
}

int dcache(args words, image target) {
    using order = firmware::cache_command;

    const std::string_view operation = shell::view(words[0]);
    if (operation != "flush" && operation != "flush_inv") return refuse("Error: Unknown cache option\n");
    if (words.size() < 2) return refuse("Error: Missing cache address\n");

    uint32_t address = 0, length = 0;
    if (shell::view(words[1]) != "all") {
        if (!shell::number(nullptr, words[1], address)) return refuse("Error: Invalid cache address\n");
        if (words.size() < 3) return refuse("Error: Missing cache len\n");
        if (!shell::number(nullptr, words[2], length, 1, INT32_MAX)) return refuse("Error: Invalid cache len\n");
    }

    const int result =
        fw_dcache_op(address, length, order::flush | (operation == "flush" ? 0 : order::invalidate), target);
    if (result == firmware::no_device) return refuse("Error: Not cached memory\n");
    return result == firmware::done ? TCL_OK : TCL_ERROR;
}

int tcl_al_dbgcmd_shmem(Tcl_Interp* interp, args words, image target) {
    using firmware::fw_dbgcmd_shmem;
    constexpr char none[] = "No debug-command mailbox found in the firmware's memory.";

    const uint32_t address = fw_dbgcmd_shmem_addr(target);
    if (!address) return shell::fail(interp, none);
    if (!words.empty()) return refuse("Error: Unknown shmem option\n");

    const auto mailbox = debug::fetch_bytes(debug::firmware_view(), address, fw_dbgcmd_shmem.size);
    if (firmware::get(mailbox, fw_dbgcmd_shmem["signature"]) != fw_dbgcmd_shmem.signature())
        return shell::fail(interp, none);
    debug::print_structure(fw_dbgcmd_shmem, mailbox, 2);
    return TCL_OK;
}

}

std::string tcl_al_mem_usage() {
    const pci_dev_info_t* const current = dg_current();
    return mem_usage(current && current->device && chip_is_primate_family(current->device->chip_cfg_id));
}

int tcl_al_mem_cmd(ClientData, Tcl_Interp* interp, int argc, Tcl_Obj* const argv[]) {
    if (argc == 1 && !dg_get_no_pci_mode()) return show(tcl_al_mem_usage());
    return debug::on_chip(interp, [&] { return mem(shell::arguments(argc, argv)); });
}

int tcl_al_dcache_cmd(ClientData, Tcl_Interp* interp, int argc, Tcl_Obj* const argv[]) {
    args words = shell::arguments(argc, argv);
    const image target = take_image(words);
    if (words.empty()) return show(tcl_al_dcache_usage);
    return debug::on_chip(interp, [&] { return dcache(words, target); });
}

int tcl_al_dbgcmd_cmd(ClientData, Tcl_Interp* interp, int argc, Tcl_Obj* const argv[]) {
    static constexpr const char* options[] = {"shmem", nullptr};

    args words = shell::arguments(argc, argv);
    const image target = take_image(words);
    if (words.empty()) return show(tcl_al_dbgcmd_usage);
    if (!shell::find_row(interp, words[0], options, "cmd")) return TCL_ERROR;
    return debug::on_chip(interp, [&] { return tcl_al_dbgcmd_shmem(interp, words.subspan(1), target); });
}
