// Prints the list of devices for the command `device`: as a table, or as XML for a program that controls the tool.
#include "chip/chip_id.h"
#include "chip/firmware/manuf.h"
#include "chip/firmware/requests.h"
#include "device/access.h"
#include "device/commands.h"
#include "device/commands/device_cmd.h"
#include "device/device.h"
#include "device/selection.h"
#include "device/vpd.h"
#include "formats/maker.h"
#include "formats/nvram/vpd.h"
#include "shell/display.h"
#include "shell/print.h"
#include "shell/tcl.h"
#include <string>

namespace {

// The beginnings of the error messages that `vpd read` may return in place of a value.
constexpr std::string_view vpd_errors[] = {"Requested tag is not found in VPD info!", " Get HWRM version failed.",
                                           "VPD field ", "Unknown VPD field"};

unsigned shown_base(uint64_t bar) { return bar >> 16 & 0xFFFF; }

bool is_version(const std::string& text) { return !text.empty() && !text.starts_with("0.0.0"); }

std::string family_version_of(const pci_dev_info_t& device) {
    const platform::Location before = pcicfg_dut_get_bdf();
    pcicfg_dut_set_bdf(device.pci_info.location);
    const std::string version = dg_read_vpd_family_version();
    pcicfg_dut_set_bdf(before);
    return version;
}

// Returns the family version from the VPD, if there is one. Otherwise it is the firmware's version: the first function
// of the adapter asks the firmware, and the other functions show the same version.
std::string shown_version(const pci_dev_info_t& device, const um_dev_info_t& info) {
    static chip::fw_version last{};
    static platform::Location asked{};

    if (!chip::is_real(device.device->chip_id)) return info.fw_version;
    if (const std::string family = family_version_of(device); !family.empty())
        return is_version(family) ? family : info.fw_version;

    const platform::Location& at = device.pci_info.location;
    if (at.device == 0 && at.function == 0) {
        asked = at;
        if (device.hidden || fw_get_hwrm_version(*device.device, last) != chip::ok) last = {};
    }
    if (!at.shares_bus(asked)) return info.fw_version;

    const std::string version = format("%d.%d.%d.%d", last.fw_maj, last.fw_min, last.fw_bld, last.fw_rsvd);
    return is_version(version) ? version : info.fw_version;
}

bool is_vpd_text(std::string_view text) {
    return std::ranges::none_of(vpd_errors, [&](std::string_view error) { return text.starts_with(error); });
}

// Returns the family version from the VPD in the NVRAM. Boards that are made for some customers have it in the field VA
// instead of V0. The manufacturer's id, in the field MN, shows which boards these are.
std::string stored_family_version(Tcl_Interp* interp) {
    constexpr size_t longest = 15;
    const std::string oem = format("%04x", maker::oem_vendor_id);
    if (shell::run(interp, {"vpd", "read", "MN"}) != TCL_OK) return {};
    std::string_view id = Tcl_GetStringResult(interp);
    if (!is_vpd_text(id)) return {};
    const bool other_field = id.starts_with(oem) || id.starts_with("01");
    if (shell::run(interp, {"vpd", "read", other_field ? "VA" : "V0"}) != TCL_OK) return {};

    std::string_view version = Tcl_GetStringResult(interp);
    if (!is_vpd_text(version)) return {};
    return std::string(formats::without_version_prefix(version).substr(0, longest));
}

std::string xml_text(std::string_view text) {
    std::string written;
    for (const char c : formats::printable(text))
        written += c == '&' ? "&amp;" : c == '<' ? "&lt;" : c == '>' ? "&gt;" : std::string(1, c);
    return written;
}

int list_device_xml(Tcl_Interp* interp, const pci_dev_info_t& device) {
    const int number = static_cast<int>(device.idx) + 1;
    um_dev_info_t info;
    if (!dg_get_dev_info(device, info)) {
        say("Invalid device number %d. Check configuration.\n", number);
        return TCL_ERROR;
    }

    const pci_dev_rec_t& record = device.pci_info;
    const platform::Location& at = record.location;
    say("<dev%d>\n", number);
    if (at.function == 0) say("\t<handle>%d</handle>\n", number);
    say("\t<dbdf>%02x:%02x:%02x:%02x</dbdf>\n", at.segment, at.bus, at.device, at.function);
    say("\t<vid>%04x</vid>\n\t<did>%04x</did>\n\t<ssvid>%04x</ssvid>\n\t<ssdid>%04x</ssdid>\n", record.vendor_id,
        record.device_id, record.subsystem_vendor_id, record.subsystem_id);

    int code = shell::run(interp, {"device", std::to_string(number)});
    if (code == TCL_OK) code = shell::run(interp, {"nvm", "cfg", "1="});
    if (code != TCL_OK) return code;
    say("\t<mac>%17s</mac>\n", Tcl_GetStringResult(interp));

    const std::string family = stored_family_version(interp);
    if (!family.empty()) say("\t<family_version>%-8s</family_version>\n", xml_text(family).c_str());

    code = shell::run(interp, {"vpd", "read", "SN"});
    if (code != TCL_OK) return code;
    const std::string_view serial = Tcl_GetStringResult(interp);
    say("\t<serial_number>%s</serial_number>\n</dev%d>\n",
        xml_text(is_vpd_text(serial) ? serial : "Serial Number not found/corrupted").c_str(), number);
    return TCL_OK;
}

int list_xml(Tcl_Interp* interp) {
    say("<device_list>\n");
    for (const pci_dev_info_t* device : br_devices()) {
        if (const int code = list_device_xml(interp, *device)) return code;
    }
    say("</device_list>\n");
    Tcl_ResetResult(interp);
    return TCL_OK;
}

}

void disp_devices() {
    const bool family = dg_current() && is_version(family_version_of(*dg_current()));
    say("%s: %5s:%-5s %-9s %-5s %5s %-6s %3s %s %-8s %s\n", "C ", "Brd", "Rv", "Bus", "PCI", "Spd", "Base", "IRQ",
        "     MAC    ", family ? "FamVer" : "FmwVer", "Config.");
}

void disp_dev_line(const pci_dev_info_t& device, bool firmware_answers, uint32_t colour) {
    um_dev_info_t info;
    if (!dg_get_dev_info(device, info)) {
        say("Invalid device number %d. Check configuration.\n", device.idx);
        return;
    }
    const platform::Location& at = device.pci_info.location;
    if (device.hidden) colour = colour::hidden;
    const std::string line =
        format("%1d%s:%6s:%-2s %02X:%02X:%02X:%02X %-7s %4s 0x%04X %-3d", device.idx + 1, device.hidden ? "H" : " ",
               info.part_name.c_str(), info.revision.c_str(), at.segment, at.bus, at.device, at.function,
               info.bus_type.c_str(), info.pcie_speed.c_str(), shown_base(info.bar[0]), info.irq);

    if (info.fw_version.empty()) {
        msg_printf(colour, print_error, "%sInvalid NVM content\n", line.c_str());
    } else {
        const char protocol[] = {'M', info.m_letter, ',', 0};
        const std::string version = firmware_answers ? shown_version(device, info) : info.fw_version;
        // If the firmware hasn't reported the address, info.mac is a default that the board doesn't have.
        const bool knows_mac = device.device->manuf_valid & chip::mac_valid;
        msg_printf(colour, print_error, "%s %12s %-8s %s%s%s%s\n", line.c_str(), knows_mac ? info.mac.c_str() : "",
                   version.c_str(), info.flag_w ? "W," : "", info.flag_m ? protocol : "", info.flag_mf ? "MF," : "",
                   info.link_speed.c_str());
    }

    const unsigned base = shown_base(info.bar[1]);
    if (device.vf_devices.empty()) {
        msg_printf(colour, print_error, "%-38s0x%04X\n", " ", base);
    } else {
        msg_printf(colour, print_error, "%9s:%zu%-28s0x%04X\n", "VFs", device.vf_devices.size(), " ", base);
    }
}

int device::list_devices(Tcl_Interp* interp) {
    if (reprog_mode) return list_xml(interp);
    disp_devices();
    for (const pci_dev_info_t* device : br_devices()) {
        if (!device->hidden) disp_dev_line(*device);
    }

    const std::string build = shell::get(interp, "::current", "CHIP_CFG_COMPILE");
    if (!br_devices().empty() && shell::get(interp, "::current", "CHIP_CFG") != build) {
        say("Warning: One or more devices are not for this build (%s) of the tool.\n", build.c_str());
    }
    return TCL_OK;
}

int device::list_all_devices(Tcl_Interp*, shell::args) {
    disp_devices();
    for (const pci_dev_info_t* device : br_devices()) disp_dev_line(*device);
    // The prompt of a hidden device has this colour.
    if (dg_current() && dg_current()->hidden) dg_os_set_color(colour::hidden);
    return TCL_OK;
}
