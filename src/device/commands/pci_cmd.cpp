// The command `pci`: lists the PCI functions of the host, and writes the configuration space of the selected adapter
// again after a reset has cleared it.
#include "device/access.h"
#include "device/adapter.h"
#include "device/commands.h"
#include "device/commands/eye_scan.h"
#include "device/current.h"
#include "device/selection.h"
#include "formats/pci_cfg.h"
#include "shell/print.h"
#include "shell/words.h"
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

// Switches on memory access and bus mastering. Returns false, after an error message, if the PCI function doesn't keep
// these bits.
bool enable_function() {
    using namespace pci_cfg;
    uint32_t before = 0, after = 0;
    pcicfg_dut_read(command, 2, &before);
    pcicfg_dut_write(command, 4, before | memory_space | bus_master | serr_enable);
    pcicfg_dut_read(command, 2, &after);
    if (!(after & memory_space)) {
        say("** Error: Cannot enable Memory Space in PCI config.\n");
        return false;
    }
    if (!(after & bus_master)) {
        say("** Error: Cannot enable Bus Master in PCI config.\n");
        return false;
    }
    return true;
}

int restore_function(const pci_dev_info_t& saved) {
    constexpr uint32_t power_state = 0x3, wake_up_event = 0x8000;
    const pci_dev_rec_t& record = saved.pci_info;

    uint32_t ids = 0, power = 0;
    const bool answers = pcicfg_dut_read(pci_cfg::vendor_id, 4, &ids) == 0;
    if (!answers || (ids & 0xFFFF) == pci_cfg::nobody || ids >> 16 == pci_cfg::nobody) {
        say("Cannot detect UUT for device\n");
        return -1;
    }

    for (uint32_t i = 0; i < std::size(record.bar); ++i) pcicfg_dut_write(pci_cfg::bars + 4 * i, 4, record.bar[i]);
    for (uint32_t i = 0; i < std::size(saved.vf_bar) && saved.sriov_cap > 0; ++i)
        pcicfg_dut_write(saved.sriov_cap + pci_cfg::sriov::vf_bars + 4 * i, 4, saved.vf_bar[i]);
    pcicfg_dut_write(pci_cfg::interrupt_line, 4, record.interrupt_line);
    pcicfg_dut_write(pci_cfg::cache_line_size, 4, record.cache_line_size);
    if (!enable_function()) return -1;

    pcicfg_dut_read(pci_cfg::power_control, 2, &power);
    pcicfg_dut_write(pci_cfg::power_control, 4, power & ~(power_state | wake_up_event)); // state 0 is full power
    pcicfg_dut_write(pci_cfg::device_control, 4, saved.device_control);
    return 0;
}

// Restores the configuration space of each function of the selected adapter.
int restore_pci_cfg() {
    const pci_dev_info_t* const selected = dg_current();
    if (!selected) {
        say("restore_pci_cfg: QDIAG_CUR_DEV_IS_VALID is not valid!!\n");
        return -1;
    }
    const pci_dev_info_t& own = selected->parent_pf_dev ? *selected->parent_pf_dev : *selected;
    for (const pci_dev_info_t& function : dg_pci_devices()) {
        if (!dg_is_same_adapter(function, own)) continue;
        pcicfg_dut_set_bdf(function.pci_info.location);
        if (restore_function(function) != 0) return -1;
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
    return status == 0 && device::answers() ? TCL_OK : TCL_ERROR;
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
    if (!words.empty() && shell::view(words[0]) != "vf") return shell::fail(interp, "Unknown option of \"pci scan\"");

    pci_dev_disp(dg_pci_list(!words.empty()));
    return TCL_OK;
}

int pci_search(Tcl_Interp* interp, args words) {
    if (words.empty() || words.size() % 2)
        return shell::fail_args(interp, "?-did deviceID? ?-vid vendorID? ?-class class?");

    uint32_t did = device::any_id, vid = device::any_id, kind = device::any;
    for (size_t i = 0; i < words.size(); i += 2) {
        const std::string_view option = shell::view(words[i]);
        uint32_t* const filter = option == "-did"     ? &did
                                 : option == "-vid"   ? &vid
                                 : option == "-class" ? &kind
                                                      : nullptr;
        if (!filter) return shell::fail(interp, "Unknown option: " + std::string(option) + ".");
        if (!shell::number(interp, words[i + 1], *filter)) return TCL_ERROR;
    }

    Tcl_Obj* const found = Tcl_NewListObj(0, nullptr);
    for (const pci_dev_rec_t& record : dg_pci_search(did, vid, kind)) {
        const platform::Location& at = record.location;
        Tcl_Obj* const place[] = {Tcl_NewIntObj(at.segment), Tcl_NewIntObj(at.bus), Tcl_NewIntObj(at.device),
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
    constexpr struct {
        const char* name;
        uint32_t bound;
    } parts[] = {{"domain", 0x10000}, {"bus", 256}, {"device", 32}, {"function", 8}};

    if (!cmd_has_full_access(interp)) return TCL_ERROR;
    if (words.empty()) return shell::answer(interp, dut_text());
    if (words.size() != 3 && words.size() != 4)
        return shell::fail_args(interp, "pci setdut [<domain>] <bus> <device> <function>");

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
