#include "device/vf.h"
#include "chip/firmware/iov.h"
#include "device/env.h"
#include "formats/maker.h"
#include "formats/pci_cfg.h"
#include "host/console.h"
#include "host/time.h"
#include "shell/print.h"

namespace {

using namespace pci_cfg::sriov;

constexpr uint32_t enabled = 1, vfs_on = enabled | 0x18; // also enables the functions' memory and the ARI hierarchy

struct vf_layout {
    uint32_t count = 0, first_offset = 0, stride = 0, device_id = 0;
    std::array<uint64_t, 3> bar{}, bar_size{}; // of the first virtual function; the others follow it
};

int um_vf_disable(lm_device& pf) {
    hwrm_iov_disable(pf);
    const int cap = os_if_pci_find_sriov_cap(pf.pci_io);
    if (cap <= 0) return -1;

    constexpr uint32_t patience_ms = 1000; // PCI Express allows a device this time
    const uint32_t offset = static_cast<uint32_t>(cap) + control;
    if (pf.pci_io.config_write(offset, 4, 0) != 0) return -1;
    for (uint32_t ms = 0, answer = 0; ms <= patience_ms; ++ms) {
        if (pf.pci_io.config_read(offset, 4, answer) != 0) return -1;
        if (!(answer & vfs_on)) return 0;
        os_if_mdelay(1);
    }
    return -1;
}

int um_vf_enable(lm_device& pf, uint32_t cap, uint16_t count) {
    uint32_t selected = 0, answer = 0;
    if (um_grc_read(pf, chip::pcie_ep_fid, &selected) != 0) return -1;
    chip::admit_function(pf, pf.func_num);
    lm_reg_wr(pf, chip::pcie_ep_fid, selected);

    platform::PciFunction& io = pf.pci_io;
    if (io.config_read(cap + control, 4, answer) != 0) return -1;
    // Another program has enabled virtual functions. Their number can only be changed while they are disabled.
    if (answer & enabled && um_vf_disable(pf) != 0) return -1;
    if (io.config_write(cap + vf_count, 2, count) != 0 || io.config_write(cap + control, 4, vfs_on) != 0) return -1;
    if (io.config_read(cap + control, 4, answer) != 0) return -1;
    os_if_mdelay(100); // PCI Express forbids accesses to the new functions before
    return hwrm_iov_enable(pf, count) == 0 ? 0 : -1;
}

// Reads a BAR's address and its size. To read the size, it writes all ones: the bits that stay 0 show the size.
int read_bar(platform::PciFunction& io, uint32_t offset, uint64_t& address, uint64_t& size) {
    constexpr uint32_t ones = 0xFFFFFFFF;

    uint32_t low = 0, high = 0, low_mask = 0, high_mask = 0;
    if (io.config_read(offset, 4, low) != 0 || io.config_read(offset + 4, 4, high) != 0) return -1;
    io.config_write(offset, 4, ones);
    io.config_write(offset + 4, 4, ones);
    const bool read = io.config_read(offset, 4, low_mask) == 0 && io.config_read(offset + 4, 4, high_mask) == 0;
    io.config_write(offset, 4, low);
    io.config_write(offset + 4, 4, high);
    if (!read) return -1;

    const uint64_t mask = pci_cfg::bar_address(low_mask, high_mask);
    address = pci_cfg::bar_address(low, high);
    size = mask & (~mask + 1);
    return 0;
}

int um_get_vfs_pci_info(platform::PciFunction& io, uint32_t cap, vf_layout& layout) {
    if (io.config_read(cap + vf_count, 2, layout.count) != 0 ||
        io.config_read(cap + first_offset, 2, layout.first_offset) != 0 ||
        io.config_read(cap + stride, 2, layout.stride) != 0 ||
        io.config_read(cap + vf_device_id, 2, layout.device_id) != 0)
        return -1;

    for (uint32_t bar = 0; bar < layout.bar.size(); ++bar) {
        const uint32_t offset = cap + vf_bars + pci_cfg::bar_stride * bar;
        if (read_bar(io, offset, layout.bar[bar], layout.bar_size[bar]) != 0) return -1;
    }
    return 0;
}

// Sets up a virtual function from the SR-IOV capability of its physical function, because a virtual function's own
// configuration space doesn't have these values.
int set_up_vf(pci_dev_info_t& vf, const pci_dev_info_t& pf, const vf_layout& layout) {
    constexpr uint8_t interrupt_line = 10;

    const platform::Location parent = pf.pci_info.location;
    const uint32_t routing = parent.function + layout.first_offset + vf.idx * layout.stride;
    pci_dev_rec_t& record = vf.pci_info;
    record.location = {parent.segment, static_cast<uint8_t>(parent.bus + (routing >> 8)),
                       static_cast<uint8_t>(routing >> 3 & 0x1F), static_cast<uint8_t>(routing & 7)};
    record.vendor_id = record.subsystem_vendor_id = maker::vendor_id;
    record.device_id = record.subsystem_id = static_cast<uint16_t>(layout.device_id);
    record.class_code = 6;
    record.interrupt_line = interrupt_line;
    std::array<uint64_t, 3> bars;
    for (size_t bar = 0; bar < bars.size(); ++bar) bars[bar] = layout.bar[bar] + vf.idx * layout.bar_size[bar];
    record.io = host::virtual_function(record.location, bars);
    if (!record.io) return -1;

    vf.device = std::make_unique<lm_device>(*record.io);
    lm_device& device = *vf.device;
    device.is_vf = true;
    device.parent = parent;
    device.pf_num = parent.function;
    device.vf_num = static_cast<uint8_t>(vf.idx);
    device.vendor_id = device.subsys_vendor_id = record.vendor_id;
    device.device_id = device.subsys_id = record.device_id;
    device.bar_addr = bars;
    for (size_t i = 0; i < std::size(record.bar); ++i) {
        record.bar[i] = static_cast<uint32_t>(device.bar_addr[i / 2] >> (i % 2 * 32));
    }
    return um_setup_drv(device);
}

int set_up(pci_dev_info_t& pf, const vf_layout& layout) {
    pf.vf_devices = std::vector<pci_dev_info_t>(layout.count);
    for (uint32_t i = 0; i < layout.count; ++i) {
        pci_dev_info_t& vf = pf.vf_devices[i];
        vf.idx = i;
        vf.parent_pf_dev = &pf;
        if (set_up_vf(vf, pf, layout) == 0) continue;

        const platform::Location& at = vf.pci_info.location;
        say("Failed to initialize the driver for device at %d:%d:%d:%d\n", at.segment, at.bus, at.device, at.function);
        return -1;
    }
    return 0;
}

}

int dg_vf_en(uint16_t count) {
    pci_dev_info_t* const pf = dg_current();
    if (!pf || !pf->device || pf->parent_pf_dev || !pf->vf_devices.empty()) return -1;
    if (count > pf->max_vfs) return device::invalid_parameters;
    if (count == 0) return 0;

    const int cap = os_if_pci_find_sriov_cap(pf->device->pci_io);
    if (cap <= 0) return -1;

    const host::hold_ctrl_c until_set_up;
    vf_layout layout;
    int status = um_vf_enable(*pf->device, static_cast<uint32_t>(cap), count);
    if (status == 0) status = um_get_vfs_pci_info(pf->device->pci_io, static_cast<uint32_t>(cap), layout);
    if (status == 0 && layout.count != count) status = -1;
    if (status == 0) status = set_up(*pf, layout);
    if (status != 0) dg_vfs_cleanup(*pf, true);
    return status;
}

int dg_vfs_cleanup(pci_dev_info_t& pf, bool disable_iov) {
    const pci_dev_info_t* const current = dg_current();
    if (current && current->parent_pf_dev == &pf) dg_unselect_dev();

    const host::hold_ctrl_c until_disabled;
    for (pci_dev_info_t& vf : pf.vf_devices) device::unload(vf);
    pf.vf_devices.clear();
    return disable_iov ? um_vf_disable(*pf.device) : 0;
}
