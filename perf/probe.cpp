// A Tcl interpreter for perf/figures.tcl. Its commands do single pieces of work that no command of the tool does alone,
// so that these pieces can be timed.
#include "../tests/bench.h"
#include "adapter/blocks.h"
#include "adapter/chip.h"
#include "chip/chip_id.h"
#include "host/pci.h"
#include "platform/heap.h"
#include "registers/registers.h"
#include "shell/tcl.h"
#include <algorithm>
#include <array>
#include <cstdio>
#include <iostream>

namespace {

constexpr uint32_t chip_top = 0x4010348, chip_top_value = 0x127;
constexpr int calls = 1000; // so many that the time for the Tcl command doesn't matter

Bench* bench;
std::vector<std::unique_ptr<adapter::Board>> boards;
char printed[REGDEC_TEXT_SIZE];

void print_chip_top() {
    std::snprintf(printed, sizeof printed,
                  "\nIPC_CHIP_TOP: %05x=%08x(ACCESS:  DataWidth:9)\nMulti Field Register. %-40s 0x%x (%d decimal)"
                  "  %-40s 0x%x (%d decimal)\n",
                  chip_top, chip_top_value, "\n    Debug\n      debug_cm (5:0) :", 0x27, 39,
                  "\n    Debug\n      debug_byp (8:8) :", 1, 1);
}

int print_1000(ClientData, Tcl_Interp* interp, int, Tcl_Obj* const[]) {
    for (int i = 0; i < calls; ++i) print_chip_top();
    if (regdec_decode_reg(chip_top, chip_top_value) != printed) return shell::fail(interp, "the texts differ");
    return TCL_OK;
}

int decode_1000(ClientData, Tcl_Interp*, int, Tcl_Obj* const[]) {
    for (int i = 0; i < calls; ++i) regdec_decode_reg(chip_top, chip_top_value);
    return TCL_OK;
}

// Creates a simulated chip with only some of its blocks. LIVING adds the blocks that simulate the running firmware, and
// OTHERS adds all other blocks. Returns null if the NVRAM can't be opened.
std::unique_ptr<adapter::Chip> new_chip(bool living, bool others) {
    using namespace adapter;
    constexpr std::array of_firmware = {
        add_ape, add_cores, add_history, add_mailbox, add_memories, add_operating_system, add_processor, add_records};

    auto chip = std::make_unique<Chip>(bench->board->inside().model, bench->clock, bench->memory);
    if (!chip->nvram.open(bench->folder / "nimbra.nvram", chip->model).empty()) return nullptr;
    for (const auto add : blocks) {
        if (std::ranges::count(of_firmware, add) ? living : others) add(*chip);
    }
    return chip;
}

int start_firmware(ClientData, Tcl_Interp* interp, int, Tcl_Obj* const[]) {
    return new_chip(true, false) ? TCL_OK : shell::fail(interp, "the NVRAM can't be opened");
}

template <bool living> int read_1000(ClientData, Tcl_Interp* interp, int, Tcl_Obj* const[]) {
    static const auto chip = new_chip(living, true);
    if (!chip) return shell::fail(interp, "the NVRAM can't be opened");
    for (int i = 0; i < calls; ++i) chip->registers.read(GRC_CHIP_NUM);
    return TCL_OK;
}

int plug_256(ClientData, Tcl_Interp*, int, Tcl_Obj* const[]) {
    while (os_if_pci_scan(0).size() < 256) { // disabled virtual functions aren't counted
        boards.push_back(std::make_unique<adapter::Board>(bench->clock, bench->memory, "", bench->folder));
        boards.back()->plug_into(bench->host.functions, bench->host.serial);
    }
    return TCL_OK;
}

int scan_pci(ClientData, Tcl_Interp* interp, int, Tcl_Obj* const[]) {
    dg_cleanup();
    dg_pci_scan(0xFFFFFFFF, 0xFFFFFFFF);
    return dg_pci_devices().size() < 256 ? shell::fail(interp, "not all functions were found") : TCL_OK;
}

constexpr std::pair<const char*, Tcl_ObjCmdProc*> commands[] = {
    {"print_1000", print_1000},
    {"decode_1000", decode_1000},
    {"start_firmware", start_firmware},
    {"read_1000_living", read_1000<true>},
    {"read_1000_lifeless", read_1000<false>},
    {"plug_256", plug_256},
    {"scan_pci", scan_pci},
};

}

int main() {
    platform::expect_heap_use(16 << 20); // as the tool does when it starts. Otherwise, page faults are timed
    Bench host;
    bench = &host;
    Tcl_Interp* const interp = shell::interpreter();
    for (const auto& [name, run] : commands) Tcl_CreateObjCommand(interp, name, run, nullptr, nullptr);
    for (std::string line; std::getline(std::cin, line);) Tcl_Eval(interp, line.c_str());
}
