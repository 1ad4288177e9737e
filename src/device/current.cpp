// Fills the Tcl array ::current, from which scripts and commands learn what the selected device is.
#include "device/current.h"
#include "chip/chip_id.h"
#include "device/commands.h"
#include "device/device.h"
#include "device/selection.h"
#include "formats/maker.h"
#include "formats/text.h"
#include "shell/print.h"
#include "shell/tcl.h"
#include <algorithm>
#include <string>

namespace {

constexpr const char* array = "::current";

void set(Tcl_Interp* interp, const char* entry, std::string_view value) { shell::set(interp, array, entry, value); }

void set(Tcl_Interp* interp, const char* entry, uint32_t number) { set(interp, entry, std::to_string(number)); }

bool dg_cur_dev_is_smartnic(const um_dev_info_t& info) { return maker::has(info.chip_id >> 16, maker::smartnic); }

std::string net_speed(const um_dev_info_t& info) {
    constexpr uint16_t known[] = {1, 10, 25, 40, 50, 100};
    if (chip::is_fpga(info.chip_id) || info.chip_cfg_id == chip_cfg::tavik_platform) return "100M";
    if (std::ranges::find(known, info.max_net_speed) == std::end(known)) return "UNKNOWN";
    return std::to_string(info.max_net_speed) + "G";
}

uint32_t ports_in(uint32_t port_map) {
    constexpr uint32_t none = 0xF;
    uint32_t ports = 0;
    for (int shift = 0; shift < 32; shift += 4) ports += (port_map >> shift & 0xF) != none;
    return ports;
}

void publish_chip(Tcl_Interp* interp, const um_dev_info_t& info) {
    set(interp, "CHIP_REV", info.revision);
    set(interp, "CHIP_NUM", info.part_name);
    set(interp, "CHIP_CFG", device::configuration_name(info.chip_id, info.chip_cfg_id));
    set(interp, "CHIP_BUILD", chip::is_real(info.chip_id) ? "ASIC" : chip::is_fpga(info.chip_id) ? "FPGA" : "PLDM");
    set(interp, "IS_SMARTNIC", dg_cur_dev_is_smartnic(info));
    set(interp, "CPU", "NONE");
    set(interp, "NVM_SIZE", "0");
    set(interp, "NVM_TYPE", "NONBUFFERED");
    set(interp, "IS_VPD_IMAGE", info.vpd_present);
}

void publish_port(Tcl_Interp* interp, const um_dev_info_t& info) {
    set(interp, "PHY_TYPE", info.phy_type);
    set(interp, "PHY_ADDR", "0");
    set(interp, "PHY_MODE", "CL47");
    set(interp, "MAX_NET_SPD", net_speed(info));
    set(interp, "MAC_ADDR", info.mac);
    set(interp, "PORT_SWAP", format("0x%x", info.port_map));
    set(interp, "PORT_MAX", ports_in(info.port_map));
}

// For a virtual function, the ids are its own, but the place on the PCI bus is that of its physical function.
void publish_pci(Tcl_Interp* interp, const um_dev_info_t& info, const pci_dev_info_t& physical) {
    set(interp, "PCI_SPEED", info.pcie_speed);
    set(interp, "BUS_TYPE", info.bus_type);
    set(interp, "VID", info.vendor_id);
    set(interp, "DID", info.device_id);
    if (info.device_id) set(interp, "DEFAULT_DID", info.device_id);
    Tcl_SetVar2Ex(interp, array, "SDID", shell::hex(info.subsys_id), TCL_GLOBAL_ONLY);
    Tcl_SetVar2Ex(interp, array, "SVID", shell::hex(info.subsys_vendor_id), TCL_GLOBAL_ONLY);
    set(interp, "FUNC", info.pci_devfn);
    set(interp, "PCI_FUNC", physical.pci_info.location.function);
    set(interp, "BUS", physical.pci_info.location.bus);
    set(interp, "CARD_IDX", physical.board_idx);
}

void publish_device(Tcl_Interp* interp, const pci_dev_info_t& device) {
    const um_dev_info_t info = dg_get_info();
    const pci_dev_info_t* const parent = device.parent_pf_dev;
    publish_chip(interp, info);
    publish_port(interp, info);
    publish_pci(interp, info, parent ? *parent : device);

    set(interp, "TOTAL_DEV", static_cast<uint32_t>(br_devices().size()));
    set(interp, "DRV_STATE", dg_get_drv_state());
    set(interp, "INTR_TEST_MODE", "NONE");
    set(interp, "HWRM", hwrm_get_mode() ? "1" : "0");
    set(interp, "PORT_ID", parent ? parent->device->func_num : info.pci_devfn);
    if (parent) {
        set(interp, "GLOBAL_VF_ID", device.device->vf_index);
        Tcl_UnsetVar2(interp, array, "TOTAL_VFS", TCL_GLOBAL_ONLY);
    } else {
        set(interp, "TOTAL_VFS", device.max_vfs);
        set(interp, "IS_MAC_PARTITION", "0");
        set(interp, "IS_NIV", "0");
        Tcl_UnsetVar2(interp, array, "GLOBAL_VF_ID", TCL_GLOBAL_ONLY);
    }
}

void publish_none(Tcl_Interp* interp) {
    constexpr const char* unknown[] = {"DRV_STATE", "INTR_TEST_MODE", "CHIP_REV", "PHY_TYPE", "MAX_NET_SPD",
                                       "PHY_ADDR",  "PHY_MODE",       "CPU",      "MAC_ADDR", "TOTAL_DEV",
                                       "PCI_SPEED", "BUS_TYPE",       "VID",      "DID",      "SDID",
                                       "SVID",      "FUNC",           "NVM_SIZE", "NVM_TYPE"};
    constexpr const char* values[][2] = {{"PORT_ID", "-1"},      {"PORT_SWAP", "0xffffffff"}, {"PORT_MAX", "0"},
                                         {"IS_NIV", "0"},        {"IS_MAC_PARTITION", "0"},   {"CHIP_CFG", "ZV2"},
                                         {"CHIP_BUILD", "FPGA"}, {"IS_VPD_IMAGE", "0"},       {"HWRM", "0"},
                                         {"TX_RING_ID", "0"},    {"TX_RING_TYPE", "FIX"},     {"TS_DELIM", "\t"}};
    for (const char* entry : unknown) set(interp, entry, "NONE");
    for (const auto& [entry, value] : values) set(interp, entry, value);
}

bool current_begins(Tcl_Interp* interp, const char* entry, std::string_view prefix) {
    return shell::get(interp, array, entry).starts_with(prefix);
}

// Returns an entry of ::current or ::sys as a number, or UNKNOWN if it isn't one.
int integer(Tcl_Interp* interp, const char* from, const char* entry, int unknown = 0) {
    int value = unknown;
    Tcl_Obj* const object = Tcl_GetVar2Ex(interp, from, entry, TCL_GLOBAL_ONLY);
    return object && Tcl_GetIntFromObj(nullptr, object, &value) == TCL_OK ? value : unknown;
}

}

const char* device::configuration_name(uint32_t chip_id, uint32_t cfg_id) {
    // clang-format off
    constexpr const char* unnamed = nullptr; // named below: as a Nimbra A, or as a platform of the Nimbra B
    constexpr const char* names[] = { // in the order of chip_cfg::id
        unnamed, "KQ2_A",                   // nimbra_a, skarrow2
        unnamed, "NJB_A", "KQ_E", "KQ_A",   // the platform (an FPGA or an emulator) comes first
        "TQ_E", "TQ_A", "QJ_E", "QJ_A",     // the same for Tavik and Quillet
        unnamed, unnamed,                   // tavik_b0
        "KQ2_E", "KQ2_E", "KQ2_E", "KQ2_E", // platforms of the Skarrow2
        unnamed, "KQ2_A",                   // moss_hollow, skarrow2_full
        unnamed, unnamed, unnamed, unnamed, unnamed, // tavik2
        unnamed,                            // skarrow_large
    };
    // clang-format on
    static_assert(std::size(names) == chip_cfg::count);
    if (names[cfg_id]) return names[cfg_id];
    return chip::is_early_platform(chip_id) ? "NJB_E" : "NJ_A";
}

void tcl_al_update_cur_dev(Tcl_Interp* interp, uint32_t selection) {
    const uint32_t number = selection >> 16, vf = selection & 0xFFFF;
    set(interp, "CHIP_CFG_COMPILE", "NJB_A");
    set(interp, "DEV", device::name_of(number, vf));

    const pci_dev_info_t* const device = number ? dg_current() : nullptr;
    if (device) {
        publish_device(interp, *device);
    } else {
        publish_none(interp);
    }
}

bool is_chip_nimbra_a(Tcl_Interp* interp) { return current_begins(interp, "CHIP_CFG", "NJ_A"); }
bool is_chip_nimbra_b(Tcl_Interp* interp) { return current_begins(interp, "CHIP_CFG", "NJB"); }
bool is_chip_nimbra(Tcl_Interp* interp) { return is_chip_nimbra_a(interp) || is_chip_nimbra_b(interp); }
bool is_chip_skarrow(Tcl_Interp* interp) { return current_begins(interp, "CHIP_CFG", "KQ_"); }
bool is_chip_skarrow2(Tcl_Interp* interp) { return current_begins(interp, "CHIP_CFG", "KQ2"); }
bool is_chip_nimbra_or_skarrow(Tcl_Interp* interp) { return is_chip_nimbra(interp) || is_chip_skarrow(interp); }
bool is_chip_tavik(Tcl_Interp* interp) { return current_begins(interp, "CHIP_CFG", "TQ_"); }
bool is_chip_quillet(Tcl_Interp* interp) { return current_begins(interp, "CHIP_CFG", "QJ_"); }
bool is_chip_fpga(Tcl_Interp* interp) { return current_begins(interp, "CHIP_BUILD", "FPGA"); }
bool is_chip_rev_b(Tcl_Interp* interp) { return current_begins(interp, "CHIP_REV", "B"); }

bool cmd_has_full_access(Tcl_Interp* interp) {
    const bool full = shell::get(interp, "::sys", "OS_DRV") != "1";
    msg_printf(no_colour, print_inform, "Has full access? %d\n", full);
    if (!full) shell::fail(interp, "Error: Device used by OS driver. Command disabled.");
    return full;
}

uint32_t current_number(Tcl_Interp* interp, const char* entry) {
    return static_cast<uint32_t>(std::strtoul(shell::get(interp, array, entry).c_str(), nullptr, 0));
}

bool is_first_port_func(Tcl_Interp* interp) {
    return integer(interp, array, "FUNC", -1) == 0 && integer(interp, array, "PORT_ID", -1) == 0;
}

int get_port_max(Tcl_Interp* interp) { return integer(interp, array, "PORT_MAX"); }

bool can_skip_chip_reset(Tcl_Interp* interp) {
    return integer(interp, "::sys", "NO_CHIP_RESET") != 0 && integer(interp, "::sys", "SYSOP") != 0;
}
