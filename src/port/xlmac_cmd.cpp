// The command `xlmac`: reads and writes the 64-bit registers of the port's MAC. It doesn't need the driver, and also
// works in no-PCI mode.
#include "device/access.h"
#include "device/commands/show.h"
#include "device/current.h"
#include "host/console.h"
#include "port/commands.h"
#include "port/pm_intf.h"
#include "registers/registers.h"
#include "shell/print.h"
#include "shell/yield.h"

namespace {

using port::pm_address, port::pm_command, port::pm_control, port::pm_read_data, port::pm_status, port::pm_write_data;
using shell::args;

constexpr uint32_t request_access = 2, end_access = 0x200, granted = 1 << 17, data_pending = 1;
constexpr char write_words[] = "reg write <addr> <hi_word value> <lo_word value>";

// In a real chip, the MAC's registers begin at number 0x600 of the port macro. An emulated chip has only the MAC.
uint32_t platform_offset(Tcl_Interp* interp) {
    return shell::get(interp, "::current", "CHIP_BUILD") == "ASIC" ? 0x600 : 0;
}

// Reserves the command block of the port macro. If the block doesn't become free, the access is tried anyway.
void xlmac_pa_wait() {
    constexpr int polls = 5000;
    dg_reg_write(pm_control, request_access);
    uint32_t control = 0;
    for (int poll = 0; poll < polls && dg_reg_read(pm_control, &control) == 0 && !(control & granted); ++poll)
        dg_delay_ms_yield(1);
}

bool drain() {
    constexpr int most_words = 10;
    for (int word = 0; word < most_words; ++word) {
        uint32_t status, left_over;
        if (dg_reg_read(pm_status, &status) != 0) break;
        if (!(status & data_pending)) return true;
        dg_reg_read(pm_read_data, &left_over);
    }
    say("PA block hangs!\n");
    return false;
}

bool select(Tcl_Interp* interp, uint32_t number) {
    const uint32_t address = (number + platform_offset(interp)) << 8 | current_number(interp, "PORT_ID");
    return dg_reg_write(pm_command, port::pm_register_command) == 0 && dg_reg_write(pm_address, address) == 0;
}

bool xlmac_pa_read(Tcl_Interp* interp, uint32_t number, uint32_t& low, uint32_t& high) {
    const host::hold_ctrl_c until_released;
    xlmac_pa_wait();
    const bool read = drain() && select(interp, number) && dg_reg_read(pm_read_data, &low) == 0 &&
                      dg_reg_read(pm_read_data, &high) == 0;
    dg_reg_write(pm_control, end_access);
    return read;
}

int tcl_al_xlmac_read(Tcl_Interp* interp, args words) {
    constexpr size_t longest_text = 5000;
    uint32_t number, low, high;
    if (!shell::number(interp, words[0], number)) return TCL_ERROR;
    if (!xlmac_pa_read(interp, number, low, high)) return shell::fail(interp, "Bad device or address");

    if (words.size() < 2 || shell::view(words[1]) != "-detail") {
        Tcl_Obj* const halves[] = {shell::hex(high), shell::hex(low)};
        return shell::answer(interp, Tcl_NewListObj(2, halves));
    }
    const std::string_view text = regdec_xlmac(number, low, high);
    shell::print(text.size() < longest_text ? std::string(text)
                                            : format("Test string is %zu >= %zu\n", text.size(), longest_text));
    return TCL_OK;
}

int tcl_al_xlmac_show(Tcl_Interp* interp, args words) {
    static uint32_t last_start = 0, last_count = 1;
    uint32_t start = last_start + last_count, count = words.empty() ? last_count : 1;
    if (words.size() > 0 && !shell::number(interp, words[0], start)) return TCL_ERROR;
    if (words.size() > 1 && !shell::number(interp, words[1], count)) return TCL_ERROR;

    const uint32_t limit = device::shows_bytes(interp) ? 216 : 432;
    count = static_cast<uint32_t>(device::shown_size(std::min(count, limit) * 8, limit) / 8);
    std::vector<uint32_t> dwords(2 * count);
    for (uint32_t i = 0; i < count; ++i) {
        if (!xlmac_pa_read(interp, start + i, dwords[2 * i], dwords[2 * i + 1]))
            return shell::fail(interp, "Bad device or address");
    }

    device::print_block(interp, start + platform_offset(interp), dwords);
    last_start = start;
    last_count = count;
    return TCL_OK;
}

int tcl_al_xlmac_write(Tcl_Interp* interp, args words) {
    uint32_t number, high, low;
    if (!shell::number(nullptr, words[0], number) || !shell::number(nullptr, words[1], high) ||
        !shell::number(nullptr, words[2], low))
        return shell::fail_args(interp, write_words);

    const host::hold_ctrl_c until_released;
    xlmac_pa_wait();
    const bool written =
        select(interp, number) && dg_reg_write(pm_write_data, low) == 0 && dg_reg_write(pm_write_data, high) == 0;
    dg_reg_write(pm_control, end_access);
    return written && device::answers() ? TCL_OK : shell::fail(interp, "Bad device or address");
}

constexpr shell::option options[] = {
    {"read", tcl_al_xlmac_read, 1, shell::many, "reg read <addr> <-detail>"},
    {"show", tcl_al_xlmac_show, 0, 2, "reg show [<begin addr> [<num of 64-byte words>] ]"},
    {"write", tcl_al_xlmac_write, 3, 3, write_words},
    {}};

}

int tcl_al_xlmac_cmd(ClientData, Tcl_Interp* interp, int argc, Tcl_Obj* const argv[]) {
    return shell::dispatch(interp, shell::arguments(argc, argv), options, "reg read|write|show <args>");
}
