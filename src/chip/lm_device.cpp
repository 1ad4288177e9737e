#include "chip/lm_device.h"
#include "chip/chip_id.h"
#include "formats/maker.h"
#include "formats/pci_cfg.h"
#include <algorithm>

namespace {

constexpr uint32_t pf_bar_size = 0x10000, vf_bar_size = 0x4000;

int mm_read_pci(lm_device& device, uint32_t offset, uint32_t& value) {
    if (device.pci_io.config_read(offset, 4, value) == 0) return 0;

    chip::trace(device, trace_error, "os_if_read_configuration_dword failed\n");
    return 1;
}

// Lets a virtual function respond to accesses and use DMA. For a physical function the scan of the bus has done this.
int switch_on(lm_device& device) {
    constexpr uint32_t memory_and_master = pci_cfg::memory_space | pci_cfg::bus_master;
    uint32_t value = 0;
    if (mm_read_pci(device, pci_cfg::command, value) != 0) return 1;
    return device.pci_io.config_write(pci_cfg::command, 4, (value & 0xFFFF) | memory_and_master) == 0 ? 0 : 1;
}

int lm_get_pcicfg_info(lm_device& device) {
    uint32_t interrupt = 0, revision = 0;
    if (mm_read_pci(device, pci_cfg::interrupt_line, interrupt) != 0 ||
        mm_read_pci(device, pci_cfg::revision, revision) != 0)
        return 1;
    if ((revision & 0xFF) == 0xFF) return 1;

    device.irq = static_cast<uint8_t>(interrupt);
    if (device.is_vf) return switch_on(device);

    uint32_t ids = 0, subsystem = 0, link = 0;
    if (mm_read_pci(device, pci_cfg::vendor_id, ids) != 0 ||
        mm_read_pci(device, pci_cfg::subsystem_vendor_id, subsystem) != 0 ||
        mm_read_pci(device, pci_cfg::link_control, link) != 0)
        return 1;
    device.vendor_id = static_cast<uint16_t>(ids);
    device.device_id = static_cast<uint16_t>(ids >> 16);
    device.subsys_vendor_id = static_cast<uint16_t>(subsystem);
    device.subsys_id = static_cast<uint16_t>(subsystem >> 16);
    device.pcie_lane_speed = link >> 16 & 0xF;
    device.pcie_lane_width = link >> 20 & 0x3F;
    return 0;
}

int lm_get_bar_offset_direct(lm_device& device, uint32_t bar, uint64_t& address) {
    const uint32_t offset = pci_cfg::bars + pci_cfg::bar_stride * bar;
    uint32_t low = 0, high = 0;
    if (mm_read_pci(device, offset, low) != 0 || mm_read_pci(device, offset + 4, high) != 0) return 1;

    address = pci_cfg::bar_address(low, high);
    return 0;
}

int lm_get_bars_info(lm_device& device) {
    for (uint32_t bar = 0; bar < device.bar_addr.size(); ++bar) {
        if (!device.is_vf && lm_get_bar_offset_direct(device, bar, device.bar_addr[bar]) != 0) return 1;

        const uint32_t size = device.is_vf ? vf_bar_size : pf_bar_size;
        device.bar_size[bar] = device.bar_addr[bar] != 0 ? size : 0;
    }
    if (device.bar_addr[0] != 0) return 0;

    chip::trace(device, trace_error, "Debug Break Message: BAR 0 must be present\n");
    return 1;
}

bool read_identity(lm_device& device) {
    if (lm_get_pcicfg_info(device) != 0 || lm_get_bars_info(device) != 0 || !chip::answers(device)) return false;

    if (!device.is_vf) chip::admit_function(device, device.pf_num);
    lm_update_chip_cfg_id(device);
    return chip::answers(device); // if the adapter has left the bus meanwhile, nothing that was read counts
}

// Returns how many virtual functions belong to the physical functions before this virtual function's parent.
uint32_t first_vf_of_parent(lm_device& device) {
    constexpr uint32_t first_vf_offset = 0x604; // from the selected physical function to its first virtual one
    const uint32_t selected = lm_reg_rd(device, chip::pcie_ep_fid);
    const auto offset_of = [&](uint32_t function) {
        lm_reg_wr(device, chip::pcie_ep_fid, function);
        return lm_reg_rd(device, first_vf_offset);
    };
    const uint32_t of_first = offset_of(0), of_parent = offset_of(device.pf_num);
    lm_reg_wr(device, chip::pcie_ep_fid, selected);
    return device.pf_num + of_parent - of_first;
}

uint8_t count_ports(const lm_device& device) {
    const uint8_t id = device.chip_cfg_id;
    return chip_cfg::is_skarrow(id) || (chip_cfg::is_tavik(id) && !device.is_vf) ? 4 : 2;
}

}

lm_device::lm_device(platform::PciFunction& io) : pci_io(io), parent(io.location()) {
    pf_num = parent.function;
    func_num = parent.device * 8u + parent.function;
}

lm_device::~lm_device() {
    state = drv_state::unloaded;
    um_util_free_resources(*this);
    chip::release_interrupts(*this);
    for (chip::dma_block& block : hwrm.awaited) block.leave();
}

int um_setup_drv(lm_device& device) {
    if (device.state != drv_state::found) {
        chip::trace(device, trace_error, "Illegal driver state transaction\n");
        return -1;
    }
    chip::push_marker(device);
    if (lm_get_dev_info(device) != 0) return -1;

    device.state = drv_state::setup;
    device.setup_settings = device.settings;
    return 0;
}

int lm_get_dev_info(lm_device& device) {
    chip::function_identity& identity = device;
    const chip::function_identity known = identity;
    if (!read_identity(device)) {
        identity = known;
        return 1;
    }

    if (device.is_vf) device.vf_index = static_cast<uint8_t>(device.vf_num + first_vf_of_parent(device));
    device.num_ports = count_ports(device);
    lm_get_shmem_info(device);
    if (device.state <= drv_state::setup) { // a loaded driver keeps its port and its settings
        device.port_num = static_cast<uint8_t>(device.pf_num % device.num_ports);
        chip::default_settings(device);
        chip::validate_params(device);
    }
    if (!device.is_vf) hwrm_mem_alloc(device); // if there is no memory now, the first request tries again
    return 0;
}

void lm_get_shmem_info(lm_device& device) {
    const uint8_t kind = device.is_vf ? 0xFF : 0, parent = device.is_vf ? device.pf_num : 0;
    const uint8_t ordinal = device.is_vf ? device.vf_num : device.func_num & 0xF;
    device.perm_mac = {maker::oui[0], maker::oui[1], maker::oui[2], kind, parent, ordinal};
}

void chip::admit_function(lm_device& device, uint32_t function) {
    constexpr uint32_t endpoint_control = 0x4D8, admit = 0x20000000;
    lm_reg_wr(device, pcie_ep_fid, function);
    lm_reg_wr(device, endpoint_control, admit);
}

void chip::trace(const lm_device& device, host::trace_point code, const char* format, ...) {
    const platform::Location at = device.pci_io.location();
    va_list arguments;
    va_start(arguments, format);
    host::vtrace(code, &at, format, arguments);
    va_end(arguments);
}
