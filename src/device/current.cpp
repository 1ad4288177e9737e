// ::current, where scripts and commands read what the selected device is.
#include "chip/chip_id.h"
#include "device/commands.h"
#include "device/device.h"
#include "shell/tcl.h"
#include <algorithm>
#include <string>

namespace {

constexpr const char* array = "::current";

void set(Tcl_Interp* interp, const char* entry, std::string_view value) { shell::set(interp, array, entry, value); }

void set(Tcl_Interp* interp, const char* entry, uint32_t number) { set(interp, entry, std::to_string(number)); }

const char* configuration_name(const um_dev_info_t& info) {
    constexpr const char* names[] = {nullptr, "KQ2_A", nullptr, "NJB_A", "KQ_E",  "KQ_A",  "TQ_E",  "TQ_A",  "QJ_E",
                                     "QJ_A",  nullptr, nullptr, "KQ2_E", "KQ2_E", "KQ2_E", "KQ2_E", nullptr, "KQ2_A"};
    if (info.chip_cfg_id < std::size(names) && names[info.chip_cfg_id]) return names[info.chip_cfg_id];

    const uint32_t revision = chip::revision(info.chip_id);
    return revision == 0xC || revision == 0xD ? "NJB_E" : "NJ_A";
}

std::string net_speed(const um_dev_info_t& info) {
    constexpr uint16_t known[] = {1, 10, 25, 40, 50, 100};
    if (chip::is_fpga(info.chip_id) || info.chip_cfg_id == chip_cfg::tavik_platform) return "100M";
    if (std::ranges::find(known, info.max_net_speed) == std::end(known)) return "UNKNOWN";
    return std::to_string(info.max_net_speed) + "G";
}

void publish_device(Tcl_Interp* interp, const pci_dev_info_t& device, uint32_t number) {
    const um_dev_info_t info = dg_get_info();
    const bool is_vf = device.parent_pf_dev;
    set(interp, "DRV_STATE", dg_get_drv_state());
    set(interp, "INTR_TEST_MODE", "NONE");

    const uint32_t revision = chip::revision(info.chip_id), chip_num = info.chip_id >> 16;
    set(interp, "CHIP_REV", info.revision);
    set(interp, "CHIP_NUM", info.part_name);
    set(interp, "CHIP_CFG", configuration_name(info));
    set(interp, "CHIP_BUILD", chip::is_fpga(info.chip_id) ? "FPGA" : revision >= 0xC ? "PLDM" : "ASIC");
    set(interp, "IS_SMARTNIC", chip_num == 0xD802 || chip_num == 0xD804 || chip_num == 0xD808);

    set(interp, "PHY_TYPE", info.phy_type == 0 ? "SERDES" : info.phy_type == 1 ? "COPPER" : "UNKNOWN");
    set(interp, "MAX_NET_SPD", net_speed(info));
    set(interp, "PHY_ADDR", "0");
    set(interp, "PHY_MODE", "CL47");
    set(interp, "CPU", "NONE");
    set(interp, "MAC_ADDR", info.mac);

    set(interp, "TOTAL_DEV", static_cast<uint32_t>(br_devices().size()));
    set(interp, "PCI_SPEED", info.pcie_speed);
    set(interp, "BUS_TYPE", info.bus_type);
    set(interp, "VID", info.vendor_id);
    set(interp, "DID", info.device_id);
    if (info.device_id) set(interp, "DEFAULT_DID", info.device_id);
    Tcl_SetVar2Ex(interp, array, "SDID", shell::hex(info.subsys_id), TCL_GLOBAL_ONLY);
    Tcl_SetVar2Ex(interp, array, "SVID", shell::hex(info.subsys_vendor_id), TCL_GLOBAL_ONLY);

    const pci_dev_info_t& physical = is_vf ? *device.parent_pf_dev : device;
    set(interp, "FUNC", info.pci_devfn);
    set(interp, "PCI_FUNC", physical.pci_info.location.function);
    set(interp, "BUS", physical.pci_info.location.bus);
    set(interp, "CARD_IDX", physical.board_idx);
    set(interp, "PORT_ID", is_vf ? number - 1 : info.pci_devfn);
    char port_map[12];
    snprintf(port_map, sizeof port_map, "0x%x", info.port_map);
    set(interp, "PORT_SWAP", port_map);
    uint32_t ports = 0;
    for (int shift = 0; shift < 32; shift += 4) ports += (info.port_map >> shift & 0xF) != 0xF;
    set(interp, "PORT_MAX", ports);

    set(interp, "NVM_SIZE", "0");
    set(interp, "NVM_TYPE", "NONBUFFERED");
    set(interp, "IS_VPD_IMAGE", info.vpd_present);
    set(interp, "HWRM", hwrm_get_mode() ? "1" : "0");
    if (is_vf) {
        set(interp, "GLOBAL_VF_ID", "0");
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

}

void tcl_al_update_cur_dev(Tcl_Interp* interp, uint32_t selection) {
    const uint32_t number = selection >> 16, vf = selection & 0xFFFF;
    set(interp, "CHIP_CFG_COMPILE", "NJB_A");
    set(interp, "DEV", vf ? std::to_string(number) + "." + std::to_string(vf) : std::to_string(number));

    const pci_dev_info_t* const device = number ? dg_current() : nullptr;
    if (device) {
        publish_device(interp, *device, number);
    } else {
        publish_none(interp);
    }
}
