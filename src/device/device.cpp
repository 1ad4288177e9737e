#include "device/device.h"
#include "chip/addresses.h"
#include "chip/firmware/manuf.h"
#include "device/access.h"
#include "device/adapter.h"
#include "device/env.h"
#include "formats/firmware/anchors.h"
#include "formats/maker.h"
#include "formats/pci_cfg.h"
#include "shell/print.h"
#include <algorithm>

namespace {

using device::any, device::any_id;

std::vector<pci_dev_info_t> functions; // must not be resized while `devices` and `current` point into it
std::vector<pci_dev_info_t*> devices;
pci_dev_info_t* current = nullptr;
bool scanned = false, no_pci_mode = false;

void read_extras(pci_dev_info_t& function) {
    if (function.pci_info.vendor_id != maker::vendor_id) return;

    platform::PciFunction& io = *function.pci_info.io;
    io.config_read(pci_cfg::device_control, 4, function.device_control);
    const int cap = os_if_pci_find_sriov_cap(io);
    if (cap <= 0) return;

    uint32_t total_vfs = 0;
    function.sriov_cap = static_cast<uint32_t>(cap);
    if (io.config_read(function.sriov_cap + pci_cfg::sriov::total_vfs, 2, total_vfs) == 0)
        function.max_vfs = static_cast<uint16_t>(total_vfs);
    for (uint32_t i = 0; i < std::size(function.vf_bar); ++i)
        io.config_read(function.sriov_cap + pci_cfg::sriov::vf_bars + 4 * i, 4, function.vf_bar[i]);
}

bool is_wanted(const pci_dev_info_t& function, uint32_t segment, uint32_t bus) {
    const platform::Location& at = function.pci_info.location;
    return function.pci_info.vendor_id == maker::vendor_id && (bus == any || at.bus == bus) &&
           (segment == any || at.segment == segment);
}

}

int dg_pci_scan(uint32_t segment, uint32_t bus) {
    if (scanned) return 0;

    msg_printf(no_colour, print_inform, "Scan PCI devices !!!\n");
    const std::vector<pci_dev_rec_t> records = os_if_pci_scan(maker::vendor_id);
    functions = std::vector<pci_dev_info_t>(records.size());
    uint8_t boards = 0;
    for (size_t i = 0; i < records.size(); ++i) {
        pci_dev_info_t& function = functions[i];
        function.pci_info = records[i];
        read_extras(function);
        if (!is_wanted(function, segment, bus)) continue;

        const platform::Location& at = records[i].location;
        if (!maker::find_part(records[i].device_id)) {
            msg_printf(no_colour, print_inform, "Found not supported Corvaine device at %d:%d:%d:%d\n", at.segment,
                       at.bus, at.device, at.function);
            continue;
        }
        const auto neighbour = std::ranges::find_if( // functions of another segment may come between them
            devices, [&](const pci_dev_info_t* other) { return other->pci_info.location.shares_bus(at); });
        function.board_idx = neighbour != devices.end() ? (*neighbour)->board_idx : boards++;
        function.idx = static_cast<uint32_t>(devices.size());
        function.device = std::make_unique<lm_device>(*records[i].io);
        msg_printf(no_colour, print_inform, "br_devices[%u]=%zu present=1\n", function.idx, i);
        devices.push_back(&function);
    }
    scanned = true;
    return 0;
}

void device::forget_all() {
    current = nullptr;
    devices.clear();
    functions.clear();
    scanned = false;
}

std::span<pci_dev_info_t> dg_pci_devices() { return functions; }
std::span<pci_dev_info_t* const> br_devices() { return devices; }

pci_dev_info_t* dg_dev_info_by_idx(uint32_t number, uint32_t vf) {
    if (number == 0 || number > devices.size()) return nullptr;

    pci_dev_info_t* const device = devices[number - 1];
    if (vf == 0) return device;
    return vf <= device->vf_devices.size() ? &device->vf_devices[vf - 1] : nullptr;
}

std::vector<pci_dev_rec_t> dg_pci_list(bool with_vfs) {
    std::vector<pci_dev_rec_t> records;
    for (const pci_dev_info_t& function : functions) {
        records.push_back(function.pci_info);
        if (!with_vfs) continue;
        for (const pci_dev_info_t& vf : function.vf_devices) records.push_back(vf.pci_info);
    }
    return records;
}

std::vector<pci_dev_rec_t> dg_pci_search(uint32_t device_id, uint32_t vendor_id, uint32_t class_code) {
    std::vector<pci_dev_rec_t> found;
    for (const pci_dev_rec_t& record : dg_pci_list(false)) {
        if (device_id != any_id && record.device_id != device_id) continue;
        if (vendor_id != any_id && record.vendor_id != vendor_id) continue;
        if (class_code == any || record.class_code == class_code) found.push_back(record);
    }
    return found;
}

pci_dev_info_t* dg_current() { return current; }

lm_device* device::selected() { return current ? current->device.get() : nullptr; }

std::string device::obstacle() {
    if (no_pci_mode) return "this works only over PCI";
    if (!current && devices.empty())
        return "no adapter was found on PCI. With -bus, the tool looks only on that bus. At the bench, \"pci scan\" "
               "also lists adapters that this tool doesn't know";
    if (!current) return "no device is selected: \"device\" lists the devices, \"device N\" selects one";
    if (current->device->state == drv_state::found && !current->hidden)
        return "the device isn't set up: type \"device refresh; device\"";
    if (!answers()) return "the adapter doesn't answer";
    if (!current->hidden) return "";
    return pci_cfg::bar_address(current->pci_info.bar[0], current->pci_info.bar[1]) != 0
               ? "the adapter doesn't answer"
               : "BAR 0 of this device has no address: restart the computer";
}

void dg_select_dev(pci_dev_info_t& device) {
    if (device.parent_pf_dev) {
        msg_printf(no_colour, print_inform, "Checking device %u.%u\n", device.parent_pf_dev->idx, device.idx);
    } else {
        msg_printf(no_colour, print_inform, "Checking device %u\n", device.idx);
    }
    current = &device;
    pcicfg_dut_set_bdf(device.pci_info.location);
}

void dg_unselect_dev() { current = nullptr; }

const char* dg_get_drv_state() {
    constexpr const char* names[] = {"UNLOADED", "FOUND",  "SETUP", "INITIALIZED",           "RUNNING",
                                     "SHUTDOWN", "PAUSED", "WOL",   "CHIP_INITIALIZED_ONLY", "UNLOADING"};
    if (!current) return "";
    return names[current->hidden ? 0 : static_cast<uint32_t>(current->device->state)];
}

bool dg_get_dev_info(const pci_dev_info_t& device, um_dev_info_t& info) {
    if (!device.device) return false;

    info = um_get_dev_info(*device.device);
    return true;
}

um_dev_info_t dg_get_info() {
    um_dev_info_t info;
    if (current && current->hidden) info.nvram_size = dg_get_nvram_size();
    if (current && !current->hidden) dg_get_dev_info(*current, info);
    return info;
}

uint32_t dg_get_nvram_size() {
    constexpr uint32_t smallest = 0x20000;
    uint32_t value = 0;
    return dg_reg_read(chip::nvm_configuration, &value) == 0 ? smallest << (value & 7) : smallest;
}

int dg_refresh_cur_dev() {
    if (!current) return device::invalid_parameters;
    return lm_get_dev_info(*current->device) == 0 ? 0 : -1;
}

void dg_read_dev_info_all() {
    // The last device whose firmware didn't report its version. The other functions of its adapter aren't asked,
    // because they have the same firmware.
    const pci_dev_info_t* silent = nullptr;
    for (const pci_dev_info_t* const device : devices) {
        if (device->hidden) continue;
        if (silent && dg_is_same_adapter(*silent, *device)) {
            device->device->manuf_valid = 0;
        } else if (lm_read_dev_info(*device->device) != 0) {
            silent = device;
        }
    }
}

bool dg_reset_fastboot() {
    constexpr uint32_t mailbox_pointer = 0x3040008, mailbox_space = 0x3000000;
    constexpr uint32_t command = 0x3128000, test_id = 0x3128004, diag = 0x47414944; // "DIAG"
    constexpr uint32_t in_mailbox = 1 << 2;

    if (!current || current->hidden) return false;
    lm_device& device = *current->device;
    uint32_t state = 0;
    if (um_grc_read(device, firmware::control_register, &state) != 0 || !(state & in_mailbox)) return false;
    const uint32_t mailbox = (lm_reg_rd(device, mailbox_pointer) & ~3u) + mailbox_space;
    if (lm_reg_rd(device, mailbox) != diag) return false;

    const uint32_t cmd = lm_reg_rd(device, command), test = lm_reg_rd(device, test_id);
    msg_printf(no_colour, print_inform, "Rodod is in DIAG fastboot mode, cmd=0x%x; testid(0x%x)=0x%x;\n", cmd, test_id,
               test);
    const bool asked_for = (cmd == 5 && test == 39) || (cmd == 1 && test == 8);
    if (!asked_for) lm_reg_wr(device, firmware::control_register, firmware::control_reset);
    return !asked_for;
}

bool dg_get_no_pci_mode() { return no_pci_mode; }
void dg_set_no_pci_mode() { no_pci_mode = true; }
