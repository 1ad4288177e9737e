// pci: the host's PCI functions, and the configuration space of the selected adapter after a reset.
#include "device/access.h"
#include "device/adapter.h"
#include "device/commands.h"
#include "device/commands/eye_scan.h"
#include "device/selection.h"
#include "shell/print.h"
#include "shell/util.h"
#include "shell/words.h"
#include <algorithm>
#include <iterator>
#include <string>

uint32_t asic_count = 1;

const char tcl_al_pci_usage[] = "Search for PCI devices and their information\n\n"
                                "Usage: pci init\n"
                                "       pci scan\n"
                                "       pci search[-did <deviceID>] [-vid <vendorID>] [-class <class>]\n"
                                "       pci setdut [domain>] <bus> <device> <function>\n"
                                "Note: \n"
                                "pci init   - restores PCI related information back to the device.\n"
                                "pci scan   - scan for all PCI devices in the system.\n"
                                "pci init   - search for a device with deviceID or with vendorID or of class.\n"
                                "pci setdut - Sets the PCI address for device to be used with \"pcicfg\" command.\n"
                                "             By default domain is 0.\n";

namespace {

using shell::args;

int restore_function(const pci_dev_info_t& saved) {
    constexpr uint32_t memory_space = 0x2, bus_master = 0x4, serr_enable = 0x100;
    const pci_dev_rec_t& record = saved.pci_info;

    uint32_t ids = UINT32_MAX, command = 0, power = 0;
    if (pcicfg_dut_read(0x00, 4, &ids) != 0 || (ids & 0xFFFF) == 0xFFFF || ids >> 16 == 0xFFFF) {
        say("Cannot detect UUT for device\n");
        return -1;
    }

    for (uint32_t i = 0; i < std::size(record.bar); ++i) pcicfg_dut_write(0x10 + 4 * i, 4, record.bar[i]);
    pcicfg_dut_write(0x3C, 4, record.interrupt_line);
    pcicfg_dut_write(0x0C, 4, record.cache_line_size);

    pcicfg_dut_read(0x04, 4, &command);
    pcicfg_dut_write(0x04, 4, (command & 0xFFFF) | memory_space | bus_master | serr_enable);
    command = 0;
    pcicfg_dut_read(0x04, 4, &command);
    if (!(command & memory_space)) {
        say("** Error: Cannot enable Memory Space in PCI config.\n");
        return -1;
    }
    if (!(command & bus_master)) {
        say("** Error: Cannot enable Bus Master in PCI config.\n");
        return -1;
    }

    pcicfg_dut_read(0x4C, 4, &power);
    pcicfg_dut_write(0x4C, 4, power & 0x7FFC); // full power, no pending wake-up event
    pcicfg_dut_write(0xB4, 4, saved.saved_b4);
    return 0;
}

// Every function of the selected adapter; the last one stays selected.
int restore_pci_cfg() {
    if (!dg_current()) {
        say("restore_pci_cfg: QDIAG_CUR_DEV_IS_VALID is not valid!!\n");
        return -1;
    }
    const uint32_t functions = dg_num_adapter_funcs();
    msg_printf(no_colour, print_inform, "restore_pci_cfg: total_func is %d\n", functions);
    for (uint32_t i = 0; i < functions; ++i) {
        if (restore_function(*dg_current()) != 0) return -1;
        if (functions > 1 && dg_select_other_func() != 0) {
            say("Failed to select another function\n");
            return -1;
        }
    }
    return 0;
}

int pci_init(Tcl_Interp* interp, args words) {
    if (!cmd_has_full_access(interp)) return TCL_ERROR;
    if (!words.empty()) return shell::fail_args(interp, "");
    pci_dev_info_t* const selected = dg_current();
    int status = restore_pci_cfg();
    if (selected) dg_select_dev(*selected);

    if (selected && asic_count == 2) {
        if (dg_select_other_asic() == 0) {
            status |= restore_pci_cfg();
        } else {
            say("Failed to select other asic\n");
            status = -1;
        }
        dg_select_dev(*selected);
    }
    return status == 0 ? TCL_OK : TCL_ERROR;
}

void pci_dev_disp(std::span<const pci_dev_rec_t> records) {
    std::string text = "Domain Bus Dev Func  Vendor ID Device ID    Class     Base/IO Address    IRQ\n"
                       "====== === === ====  ========= =========  ==========  =================  ===\n";
    for (const pci_dev_rec_t& record : records) {
        const platform::Location& at = record.location;
        const uint32_t kind = record.class_code;
        text += format("%4d%4d%4d%4d       %04X      %04X     %02X:%02X:%02X   %08X:%08X  %d\n", at.segment, at.bus,
                       at.device, at.function, record.vendor_id, record.device_id, kind >> 16 & 0xFF, kind >> 8 & 0xFF,
                       kind & 0xFF, record.bar[1], record.bar[0], record.interrupt_line);
    }
    say("%s", text.c_str());
}

int pci_scan(Tcl_Interp* interp, args words) {
    if (!words.empty() && shell::view(words[0]) != "vf") {
        return shell::fail(interp, "Unknown option of \"pci scan\"");
    }
    std::vector<pci_dev_rec_t> records;
    for (const pci_dev_info_t& device : dg_pci_devices()) {
        records.push_back(device.pci_info);
        if (words.empty()) continue;
        for (const pci_dev_info_t& vf : device.vf_devices) records.push_back(vf.pci_info);
    }
    pci_dev_disp(records);
    return TCL_OK;
}

int pci_search(Tcl_Interp* interp, args words) {
    struct filter {
        std::string_view option;
        uint32_t any, wanted;
    };
    filter filters[] = {{"-did", 0xFFFF, 0xFFFF}, {"-vid", 0xFFFF, 0xFFFF}, {"-class", UINT32_MAX, UINT32_MAX}};
    if (words.empty() || words.size() % 2) {
        return shell::fail_args(interp, "?-did deviceID? ?-vid vendorID? ?-class class?");
    }
    for (size_t i = 0; i < words.size(); i += 2) {
        const std::string_view option = shell::view(words[i]);
        filter* const chosen = std::ranges::find(filters, option, &filter::option);
        if (chosen == std::end(filters)) return shell::fail(interp, "Unknown option: " + std::string(option) + ".");
        if (!shell::number(interp, words[i + 1], chosen->wanted)) return TCL_ERROR;
    }

    Tcl_Obj* found = Tcl_NewListObj(0, nullptr);
    for (const pci_dev_info_t& device : dg_pci_devices()) {
        const pci_dev_rec_t& record = device.pci_info;
        const uint32_t values[] = {record.device_id, record.vendor_id, record.class_code};
        bool matches = true;
        for (size_t i = 0; i < std::size(filters); ++i) {
            matches &= filters[i].wanted == filters[i].any || filters[i].wanted == values[i];
        }
        if (!matches) continue;
        const platform::Location& at = record.location;
        Tcl_Obj* place[] = {Tcl_NewIntObj(at.segment), Tcl_NewIntObj(at.bus), Tcl_NewIntObj(at.device),
                            Tcl_NewIntObj(at.function)};
        Tcl_ListObjAppendElement(interp, found, Tcl_NewListObj(std::size(place), place));
    }
    return shell::answer(interp, found);
}

std::string dut_text() {
    const platform::Location at = pcicfg_dut_get_bdf();
    return format("%d %d %d %d", at.segment, at.bus, at.device, at.function);
}

int pci_setdut(Tcl_Interp* interp, args words) {
    if (!cmd_has_full_access(interp)) return TCL_ERROR;
    struct part {
        const char* name;
        uint32_t bound;
    };
    constexpr part parts[] = {{"domain", 0x10000}, {"bus", 256}, {"device", 32}, {"function", 8}};
    if (words.empty()) return shell::answer(interp, dut_text());
    if (words.size() != 3 && words.size() != 4) {
        return shell::fail_args(interp, "pci setdut [<domain>] <bus> <device> <function>");
    }

    uint32_t numbers[4] = {};
    const size_t skipped = 4 - words.size();
    for (size_t i = skipped; i < 4; ++i) {
        if (!shell::number(nullptr, words[i - skipped], numbers[i])) {
            say("Bad integer format in %s number\n", parts[i].name);
            return TCL_ERROR;
        }
        if (numbers[i] >= parts[i].bound) {
            say("Bad %s number: must be less than 0x%x\n", parts[i].name, parts[i].bound);
            return TCL_ERROR;
        }
    }

    dg_unselect_dev();
    pcicfg_dut_set_bdf({static_cast<uint16_t>(numbers[0]), static_cast<uint8_t>(numbers[1]),
                        static_cast<uint8_t>(numbers[2]), static_cast<uint8_t>(numbers[3])});
    tcl_al_update_cur_dev(interp, 0);
    set_tcl_prompt(interp);
    return shell::answer(interp, dut_text());
}

constexpr shell::option options[] = {{"init", pci_init},       {"scan", pci_scan},     {"search", pci_search},
                                     {"eyescan", pci_eyescan}, {"setdut", pci_setdut}, {}};

}

int tcl_al_pci_cmd(ClientData, Tcl_Interp* interp, int argc, Tcl_Obj* const argv[]) {
    return shell::dispatch(interp, shell::arguments(argc, argv), options, "pci init|scan|search|eyescan");
}
