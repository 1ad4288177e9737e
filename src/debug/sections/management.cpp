// `cdbg decode`, `cdbg dflag` and `cdbg reg`: show the management firmware's records, and show or change its log flags
// and registers.
#include "formats/firmware/management.h"
#include "chip/addresses.h"
#include "debug/anchors.h"
#include "debug/memory/mailbox.h"
#include "debug/sections/lines.h"
#include "debug/structures/printer.h"
#include "debug/text.h"
#include "formats/firmware/functions.h"
#include "formats/firmware/ports.h"
#include "shell/display.h"
#include "shell/print.h"

namespace {

using namespace firmware;
using debug::fetch_bytes;
using debug::firmware_view;
using debug::print_structure;
using debug::view;
using shell::args;
using shell::refuse;

bool is_record(uint32_t address) { return address != 0 && cdbg_addr_valid(firmware_view(), address); }

void show_function(formats::bytes shared, uint32_t number) {
    const uint32_t address = get(shared, mgmt_shmem["pf_info"], number);
    if (!is_record(address)) return;

    const auto record = fetch_bytes(firmware_view(), address, pf_info.size);
    say("======CDEV.pf_data[%d]\n", number);
    print_structure(pf_info, record, 1);
}

void show_management_port(formats::bytes shared, uint32_t number) {
    constexpr const member& ports = mgmt_shmem["port_data"];
    if (number >= ports.holds.count || !is_record(get(shared, ports, number))) return;

    const auto record = fetch_bytes(firmware_view(), get(shared, ports, number), mgmt_port_info.size);
    say("\n======MGMT_SHARED(port_data[%d])\n", number);
    print_structure(mgmt_port_info, record, 0);
}

void show_port(formats::bytes shared, uint32_t number) {
    const uint32_t address = get(shared, mgmt_shmem["port_info"], number);
    if (!is_record(address)) return;

    say("base=%08x view=%d\n", address, static_cast<int>(firmware_view()));
    const auto record = fetch_bytes(firmware_view(), address, port_info.size);
    say("------CDEV.port_data[%d].pm_info\n", number);
    print_structure(pm_phy_cfg, bytes_of(record, port_info["pm_info"]), 0);
    say("\n======CDEV.port_data[%d]\n", number);
    print_structure(port_info, record, 0);
    show_management_port(shared, number);
}

void show_shared(formats::bytes shared, uint32_t) {
    say("======MGMT_SHARED()\n");
    print_structure(mgmt_shmem, shared, 1);
}

struct record_kind {
    const char* name;
    void (*show)(formats::bytes shared, uint32_t number);
    uint32_t count; // 0 if there is only one record of this kind
};
constexpr record_kind record_kinds[] = {{"sh", show_shared, 0},
                                        {"port", show_port, mgmt_shmem["port_info"].holds.count},
                                        {"pf", show_function, mgmt_shmem["pf_info"].holds.count},
                                        {}};

// Prints a record of the management firmware. If the firmware has no such records, nothing is printed, and that is no
// error.
void cdbg_decode_cdev(const record_kind& kind, uint32_t number) {
    const auto shared = debug::find_management_memory();
    if (!shared.bytes.empty()) kind.show(shared.bytes, number);
}

int cdbg_reg_read(uint32_t address, uint32_t count, bool srt) {
    if (!cdbg_check_reg_addr(firmware_view(), address, count)) return TCL_ERROR;

    std::vector<uint32_t> registers(count);
    if (const int code = fw_mem_op(mem_op::read, address, count * 4, 4, formats::bytes_of_row(registers), srt))
        return refuse(format("Reg read failed, addr 0x%x, num_regs %u, rv %d\n", address, count, code));
    shell::print(disp_32bit_array(registers, address, chip::dead_register));
    return TCL_OK;
}

int read_registers(uint32_t address, args words, bool srt) {
    uint32_t count = 1;
    if (!words.empty() && !shell::number(nullptr, words[0], count)) return refuse("Invalid num_regs argument\n");
    return cdbg_reg_read(address, count, srt);
}

int write_register(uint32_t address, args words, bool srt) {
    uint32_t value = 0;
    if (words.empty()) return refuse("Missing data argument\n");
    if (!shell::number(nullptr, words[0], value)) return refuse("Invalid data argument\n");
    if (!cdbg_check_reg_addr(firmware_view(), address, 1)) return TCL_ERROR;

    const int code = fw_mem_op(mem_op::write, address, 4, 4, formats::bytes_of(value), srt);
    return code ? refuse(format("Reg write failed, addr 0x%x, rv %d\n", address, code)) : TCL_OK;
}

}

bool cdbg_check_reg_addr(view from, uint32_t address, uint32_t count) {
    constexpr uint32_t first = 0x57000000, size = 0x2000;

    const char* reason = nullptr;
    if (address % 4 != 0) {
        reason = "Address not aligned\n";
    } else if (from != view::primate || address - first >= size) {
        reason = "Address not valid\n";
    } else if (count < 1 || count > (first + size - address) / 4) {
        reason = "Address out of range\n";
    }
    if (reason) shell::print(reason);
    return !reason;
}

int cdbg_decode(args words, debug::section_flags) {
    const record_kind* const kind = words.empty() ? nullptr : shell::find_row(nullptr, words[0], record_kinds);
    uint32_t number = 0;
    if (!kind || (kind->count && (words.size() < 2 || !shell::number(nullptr, words[1], number))))
        return refuse("  >decode requires sh|port <num>|pf <num>\n");
    if (kind->count && number >= kind->count) return refuse(format("Invalid %s number %d\n", kind->name, number));

    cdbg_decode_cdev(*kind, number);
    return TCL_OK;
}

void cdbg_dflag(uint32_t value) {
    constexpr uint32_t offset = 0x38, address = ape::ncsi_address + offset;

    say("offset = 0x%x\n", address);
    if (value) debug::store(view::ape, address, value);
    const uint32_t flags = debug::fetch(view::ape, address);
    say("  logging dlog: b0-ingress b1-egress b2-smbus b3-evalPt\n"
        "                b4-lldp b5-ncsiPldmDbg b6-pldmFwUpdtDbg b7-pldmMonCtrlDbg\n"
        "                b8-setCmdOnly b9-hwrm b10-pldRdeDbg b11-pldmRdePkt\n"
        "                b12-ingrCtrlPkt b13-egrCtrlPkt b14-ingrPtPkt b15-egrPtPkt\n"
        "          mlog: b16-smbusPkt b17-vdm b18-vdmPktt\n"
        "                b20-mctpMsgDebug b21-mctpMsgError\n");
    say("dbgLogFlags[%08x]@%x|%s\n", flags, offset, debug::reg{flags}.numbers("b%d ", 32).c_str());
}

int cdbg_reg(args words, debug::section_flags flags) {
    const std::string_view what = words.empty() ? "help" : shell::view(words[0]);
    if (what == "help") {
        say("cdbg [cpu] reg read <addr> [<num_regs>]\ncdbg [cpu] reg write <addr> <data>\n #cpu register command\n");
        return TCL_OK;
    }
    if (what != "read" && what != "write") return refuse("Unknown command argument\n");

    uint32_t address = 0;
    if (words.size() < 2) return refuse("Missing address argument\n");
    if (!shell::number(nullptr, words[1], address)) return refuse("Invalid address argument\n");
    return (what == "read" ? read_registers : write_register)(address, words.subspan(2), flags.has(view::srt));
}
