// Prints the chip as the host sees it: its PCIe functions, their MAC addresses and ROMs, and the settings for
// vendor-defined PCIe messages (VDM).
#include "chip/lm_device.h"
#include "debug/sections/control/sideband.h"
#include "debug/sections/endpoint.h"
#include "debug/text.h"
#include "device/current.h"
#include "device/device.h"
#include "formats/frames/fields.h"
#include "shell/tcl.h"

using namespace debug;
using namespace debug::endpoint;
using chip::pcie_ep_fid;

namespace {

constexpr uint32_t ape_kcs_func_decode = 0x2054, debug_mode2 = 0x304C, pcies_alt_clk_select = 0x04010174;

constexpr const char* payload_sizes[] = {"0)128b",  "1)256b",  "2)512b", "3)1024b",
                                         "4)2048b", "5)4096b", "6)res",  "7)res"};

// Which PCIe functions are hidden from the host, and which ones belong to the two ports of the APE processor: a serial
// port (URD), and a port that works like a keyboard controller (KCS).
struct roles {
    reg hidden = host_reg(tl_status_0), uart = host_reg(ape_uart_func_decode), kcs = host_reg(ape_kcs_func_decode);

    bool hides(uint32_t function) const { return function > 0 && hidden[function - 1]; }
    const char* port_of(uint32_t function) const { // null if the PCI function is neither of these ports
        if (function == 0 || hides(function)) return nullptr;
        if (uart[4] && uart(0, 3) == function) return "URD";
        return kcs[4] && kcs(0, 3) == function ? "KCS" : nullptr;
    }
};

void show_endpoint(reg selected, const roles& role) {
    const reg hide_low = host_reg(tl_control_1), hide_high = host_reg(tl_control_6);
    const reg device = host_reg(device_status), link = host_reg(link_status);
    const reg capabilities = host_reg(extended_capabilities), clock = host_reg(pcies_alt_clk_select);
    print(" ipc_pcie_altclk_sel[%08x]@174| bypassOtp=%d\n\n", clock, clock[0]);
    print(" epFid[%08x]@2000|vfValid = %d vfNum = %d pfNum = %d\n", selected, selected[16], selected(8, 15),
          selected(0, 7));
    print(" urdFunc[%08x]@2050|en = %d urdFunc = %d\n", role.uart, role.uart[4], role.uart(0, 3));
    print(" kcsFunc[%08x]@2054|en = %d kcsFunc = %d\n", role.kcs, role.kcs[4], role.kcs(0, 3));
    print(" devSt[%08x]@00b4|maxPktSz = %s\n", device, payload_sizes[device(5, 7)]);
    print(" lnkSt[%08x]@00bc|gen%dx%d\n", link, link(16, 19), link(20, 25));
    print(" tlCtl1[%08x]@0804|hideFunc1-7 = %x\n", hide_low, hide_low(11, 17));
    print(" tlCtl6[%08x]@083c|hideFunc8-15 = %x\n", hide_high, hide_high(0, 7));
    print(" tlSt0[%08x]@0874|!hiddenFunc = 0 %s\n", role.hidden,
          reg{~role.hidden.all << 1}.numbers("%d ", chip_sizes().functions));
    print(" cap[%08x]@0500| %s %s %s %s\n", capabilities, capabilities.when(26, "26)ari "),
          capabilities.when(27, "27)sriov "), capabilities.when(28, "28)barReSz "), capabilities.when(29, "29)ats "));
}

void show_selected_function(uint32_t function, const roles& role) {
    const registers r(view::host, 0, {{device_ids, 4}, {vf_count, 3}, {vf_block, 2}});
    const char* const port = role.port_of(function);
    const char* const type = port ? port : role.hides(function) ? "---" : "PF ";
    print("%02d:%s %04x:%04x %04x:%04x", function, type, r[device_ids](16, 31), r[device_ids](0, 15),
          r[subsystem_ids](0, 15), r[subsystem_ids](16, 31));
    if (port) return print("\n");
    print(" %3d %3d %3d %04x %04x %08x %02x\n", r[vf_count](0, 15), r[first_vf](0, 15) * 8, r[vf_ids](0, 15) + function,
          r[vf_ids](16, 31), r[offered_capabilities](0, 15), r[vf_bar], r[vf_block]);
}

// Returns the text for a size that a register gives as a code. The size is UNIT KiB, doubled CODE times: with a UNIT of
// 32, code 1 is "64k" and code 2 is "128k". Code 0 means that there is no size, and its text is "--".
std::string size_name(uint32_t code, uint32_t unit) {
    if (code == 0) return "--";

    const uint32_t size = unit << code;
    return size >> 20 ? format("%ug", size >> 20) : size >> 10 ? format("%um", size >> 10) : format("%uk", size);
}

// While an object of this class exists, `nvm cfg` doesn't work on the selected function, but on the one that is given
// to `configure`: 0 stands for the selected function, 1 for the function after it.
class other_functions {
public:
    other_functions() { shell::set(cdbg_interp, "::current", "IS_SPECIAL_NVM_MODE", "1"); }
    ~other_functions() { shell::set(cdbg_interp, "::current", "IS_SPECIAL_NVM_MODE", "0"); }
    other_functions(const other_functions&) = delete;

    static constexpr uint32_t count = 16;

    int configure(uint32_t index, const std::string& word) const {
        shell::set(cdbg_interp, "::current", "SPECIAL_NVM_MODE_FUNC_NUM", std::to_string(first + index));
        return shell::run(cdbg_interp, {"nvm", "cfg", word});
    }

private:
    const uint32_t first = current_number(cdbg_interp, "FUNC");
};

void show_addresses() {
    const other_functions functions;
    for (uint32_t index = 0; index < functions.count; ++index) {
        print("pf%2d ", index);
        functions.configure(index, "1="); // if this fails, its error message is printed in place of the address
        print("%s\n", Tcl_GetStringResult(cdbg_interp));
    }
}

std::string address_text(uint64_t address) {
    const uint64_t in_network_order = __builtin_bswap64(address << 16);
    return formats::mac_text(formats::bytes_of(in_network_order));
}

void write_addresses(uint64_t first) {
    if ((first + other_functions::count - 1) >> 48)
        throw failure{"Refused: no address was changed, because there are fewer than 16 addresses from " +
                      address_text(first) + " on"};

    const other_functions functions;
    for (uint32_t index = 0; index < functions.count; ++index) {
        const std::string word = "1=" + address_text(first + index);
        print("pf%2d [nvm cfg %s]", index, word);
        const int status = functions.configure(index, word);
        const std::string reason = Tcl_GetStringResult(cdbg_interp);
        print("\n");
        if (status == TCL_OK) continue;

        const std::string written =
            index ? format("the functions up to pf %u have new addresses", index - 1) : "no address was changed";
        throw failure{fill("pfmac stopped at pf %u, and %s%s%s", {index, written, reason.empty() ? "" : ": ", reason})};
    }
}

void show_vdm_routing() {
    const reg selected = host_reg(pcie_ep_fid), control = host_reg(vdm_ctl0), vendors = host_reg(vdm_ctl1);
    const reg mode = host_reg(debug_mode2), device = host_reg(device_status);
    print("    epFid[%08x]@2000|vfValid=%d vfNum=%d pfNum=%d\n", selected, selected[16], selected(8, 15),
          selected(0, 7));
    print("    devSt[%08x]@00b4|maxPktSz=%s\n", device, payload_sizes[device(5, 7)]);
    print(" vdm_ctl0[%08x]@ a20|len:%d ignoreTag:%d,%x ignoreVendorId:%d enable:%d\n", control, control(0, 9),
          control[17], control(12, 15), control[18], control[16]);
    print(" vdm_ctl1[%08x]@ a0c|vendorId1:%04x default:%04x\n", vendors, vendors(16, 31), vendors(0, 15));
    print("dbg_mode2[%08x]@304c|route:%s\n\n", mode, mode.when(0, "1(routeById)", "0(routeToRC)"));
}

void show_vdm_block() {
    // The block's last dword of received data isn't read. The listing shows "--" for it.
    const registers vdm(view::ape, 0x60240D00, {{0x00, 15}, {0x40, 22}});
    const auto header = [&](uint32_t low, uint32_t width) { return cdbg_get_bits(vdm.words, low, width); };
    const auto four = [&](uint32_t at) {
        return fill("%08x %08x %08x %08x", {vdm[at], vdm[at + 4], vdm[at + 8], vdm[at + 12]});
    };
    const auto events = [](reg r) { return fill("[%08x]rcv:%d txThres:%d pciBusNumAttn:%d", {r, r[0], r[1], r[2]}); };
    const reg control = vdm[0x44];

    print("PCIE VDM block@%x   Blks:=256bits\n", vdm.base);
    print("     ctl@44[%08x]txEn:%d rxEn:%d txRst:%d rxRst:%d\n", control, control[3], control[2], control[1],
          control[0]);
    print("     int@90%s\n     msk@94%s\n\n", events(vdm[0x90]), events(vdm[0x94]));
    print("rxCmd@00-1c[%s ..] len=%dDW tagCode=%x padByte=%d\n", four(0x00), header(0, 10), header(16, 4),
          header(20, 2));
    print("           |vendorId=%04x rqstId=%04x tgtId=%04x mctpHdr=%08x\n", header(24, 16), header(56, 16),
          header(72, 16), header(88, 32));
    print("rxDat@20-3c[%s\n            %08x %08x %08x --]\n", four(0x20), vdm[0x30], vdm[0x34], vdm[0x38]);
    print("  rxDrop@40[%08x]drpCnt:%dBlks\n\n", vdm[0x40], vdm[0x40](0, 7));
    print("txDat@60-7c[%s\n            %s]\n", four(0x60), four(0x70));
    print(" txBufFr@80[%08x]bufFreeCnt:%dBlks\n", vdm[0x80], vdm[0x80](0, 7));
    print("  txDrop@84[%08x]drpCnt:%dBlks\n\n", vdm[0x84], vdm[0x84](0, 7));
}

}

void cdbg_pfs(section_flags flags) {
    borrowed select(view::host, pcie_ep_fid);
    const roles role;
    show_endpoint({select.before()}, role);

    print(" Captions: id4-0)msix 1)msi 2)vpd 3)pm\n"
          "pi TYPE ven/dev   subsys  #VFs 1st/vi vfdev id4  vf_bar/4_ip_blk\n"
          "-- --- ---- ---- ---- ---- --- --- --- ---- ---- -------- --\n");
    for (uint32_t function = 0; function < chip_sizes().functions; ++function) {
        if (role.hides(function) && !flags.verbose) continue;
        select.set(function);
        show_selected_function(function, role);
    }
    print("\n");
    select.give_back();
}

void cdbg_pfmac(std::optional<std::array<uint8_t, 6>> base) {
    if (dg_get_no_pci_mode()) throw failure{"pfmac needs PCI: nvm cfg doesn't work over the debug UART"};

    if (base) {
        write_addresses(formats::big_endian(*base));
    } else {
        show_addresses();
    }
    Tcl_ResetResult(cdbg_interp);
    print("\n");
}

void cdbg_show_exprom(section_flags flags) {
    const registers roms(view::rodod, 0xB0000800, 17);
    const reg enabled = roms[0x40];
    borrowed select(view::host, pcie_ep_fid);
    print("exprom info:\n    en[%08x]@840|PF:%s\n", enabled, enabled.numbers(" %d", chip_sizes().functions));
    print("pi  base     conf2    bar1 rom \n"
          "--  -------- -------- ---- ----\n");
    for (uint32_t function = 0; function < chip_sizes().functions; ++function) {
        if (!enabled[function] && !flags.verbose) continue;
        select.set(function);
        const reg sizes = host_reg(bar_sizes);
        print("%02d  %08x %08x %4s %4s\n", function, roms[4 * function], sizes, size_name(sizes(0, 3), 32),
              size_name(sizes(8, 11), 1));
    }
    select.give_back();
    print("\n");
}

void cdbg_show_pci_vdm(section_flags) {
    if (first_generation()) return print("PCI VDM is available in Nb+/Wdl+ or later\n");
    if (!knows_sideband()) return;

    show_vdm_routing();
    show_vdm_block();
}
