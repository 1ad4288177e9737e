#include "adapter/config_space.h"
#include "formats/maker.h"

namespace adapter {

namespace {

using pci_cfg::command, pci_cfg::capabilities, pci_cfg::bar_stride;

struct Row {
    uint32_t offset, value, writable = 0;
};

constexpr uint32_t link_capability = 0xB8, link_target = 0xDC;
constexpr uint32_t sriov_vfs = 0x1CC, sriov_routing = 0x1D4, sriov_device_id = 0x1D8;

// The first word of a PCI capability holds the capability's id and the offset of the next capability.
// clang-format off
constexpr Row of_physical_function[] = {
    {command,          0x00100006, 0x00000547}, // memory and bus mastering are on, as after the host's start
    {capabilities,     0x48},
    {0x48,             0x00035001},             // power management
    {0x4C,             0x00000008, 0x00001F03},
    {vpd_capability,   0x00005803, 0xFFFF0000},
    {0x58,             0x0080A005, 0x00710000}, // MSI
    {0x5C,             0,          0xFFFFFFFC},
    {0x60,             0,          0xFFFFFFFF},
    {0x64,             0,          0x0000FFFF},
    {window_offset,    0,          0xFFFFFFFC},
    {msix_capability,  0x002FAC11, 0xC0000000}, // MSI-X: 48 vectors, with their table in BAR 2
    {0xA4,             0x00000004},
    {0xA8,             0x00001004},
    {0xAC,             0x00020010},             // PCI Express
    {0xB0,             0x10008002},
    {0xB4,             0x00002810, 0x00007FFF},
    {0xD4,             0,          0x0000FFFF},
    {0x100,            0x13C10001},             // error reporting
    {0x108,            0,          0x001FF030},
    {0x10C,            0x00062030, 0x001FF030},
    {0x13C,            0x15010003},             // serial number
    {0x150,            0x16010004},             // power budgeting
    {0x160,            0x18010002},             // virtual channel
    {0x180,            0x1B01000B},             // vendor specific
    {0x184,            0x01C00000},
    {0x1B0,            0x1B810018},             // latency tolerance
    {0x1B8,            0x1C01000E},             // alternative routing ids
    {0x1C0,            0x00010010},             // SR-IOV
    {sriov_control,    0,          0x0000001F},
    {sriov_num_vfs,    0,          0x0000FFFF},
};

constexpr Row of_virtual_function[] = {
    {command,          0x00100000, 0x00000004},
    {capabilities,     msix_capability},
    {window_offset,    0,          0xFFFFFFFC},
    {msix_capability,  0x002F0011, 0xC0000000},
};
// clang-format on

constexpr uint32_t ethernet = 0x020000, bridge = 0x060000, pci_bridge = 0x060400;

uint8_t revision_of(const Model& model) { return static_cast<uint8_t>(model.revision << 4 | model.metal); }

bool fits(uint32_t offset, int width) {
    return (width == 1 || width == 2 || width == 4) && offset < 4096 && offset % static_cast<uint32_t>(width) == 0;
}

void set_identity(ConfigSpace& config, uint16_t vendor_id, uint16_t device_id, uint32_t class_code, uint8_t revision) {
    config.set(pci_cfg::vendor_id, uint32_t{device_id} << 16 | vendor_id);
    config.set(pci_cfg::subsystem_vendor_id, config.at(pci_cfg::vendor_id));
    config.set(pci_cfg::revision, class_code << 8 | revision);
}

void set_bar(ConfigSpace& config, uint32_t offset, uint32_t address, uint32_t size) {
    constexpr uint32_t prefetchable_64_bit = 0xC;
    config.set(offset, address | prefetchable_64_bit, ~(size - 1));
    config.set(offset + 4, 0, ~0u);
}

// Gives PCI addresses to the BARs of a physical function, from BASE on, and to those of its virtual functions.
void set_bars(ConfigSpace& config, uint32_t base) {
    constexpr uint32_t of_vfs = 0xA00000, mib = 0x100000;

    for (uint32_t bar = 0, address = base; bar < pci_cfg::bar_count; address += bar_sizes[bar++]) {
        set_bar(config, pci_cfg::bars + bar * bar_stride, address, bar_sizes[bar]);
        set_bar(config, sriov_first_bar + bar * bar_stride, base + of_vfs + bar * mib, vf_bar_size);
    }
}

void set_link(ConfigSpace& config, const Model& model) {
    const uint32_t link = uint32_t{model.link_width} << 4 | model.link_speed;
    config.set(link_capability, link);
    config.set(link_state, link << 16, 0x0FDB);
    config.set(link_target, model.link_speed, 0xF);
}

void set_virtual_functions(ConfigSpace& config, const Model& model, uint8_t function) {
    constexpr uint32_t stride = 1;
    config.set(sriov_vfs, uint32_t{model.vfs} << 16 | model.vfs);
    config.set(sriov_routing, stride << 16 | (model.first_vf(function) - uint32_t{function}));
    config.set(sriov_device_id, uint32_t{maker::vf_device_id} << 16);
}

}

int ConfigSpace::read(uint32_t offset, int width, uint32_t& value) const {
    if (!fits(offset, width)) return -1;

    value = part_of(at(offset), offset, width);
    return 0;
}

int ConfigSpace::write(uint32_t offset, int width, uint32_t value) {
    if (!fits(offset, width)) return -1;

    const uint32_t mask = mask_at(offset, width) & writable[offset / 4];
    at(offset) = (at(offset) & ~mask) | (value << offset % 4 * 8 & mask);
    return 0;
}

ConfigSpace physical_function(const Model& model, uint8_t function, uint32_t start) {
    ConfigSpace config;
    for (const Row& r : of_physical_function) config.set(r.offset, r.value, r.writable);
    set_identity(config, maker::vendor_id, model.device_id, ethernet, revision_of(model));
    constexpr uint32_t has_more_functions = 0x800000;
    config.set(pci_cfg::cache_line_size, model.functions > 1 ? has_more_functions : 0, 0xFF);
    // The number of the interrupt line, and in the next byte the interrupt pin.
    config.set(pci_cfg::interrupt_line, (function + 1u) << 8 | (function + 10u), 0xFF);
    set_link(config, model);
    set_bars(config, start + function * of_function);
    set_virtual_functions(config, model, function);
    return config;
}

ConfigSpace without_addresses(ConfigSpace config) {
    for (uint32_t offset = pci_cfg::bars; offset < pci_cfg::bars + pci_cfg::bar_count * bar_stride; offset += 4) {
        config.write(offset, 4, 0);
        config.write(offset - pci_cfg::bars + sriov_first_bar, 4, 0);
    }
    config.write(command, 4, 0);
    config.write(pci_cfg::interrupt_line, 4, 0);
    return config;
}

ConfigSpace virtual_function(const Model& model) {
    ConfigSpace config;
    set_identity(config, maker::vendor_id, maker::vf_device_id, ethernet, revision_of(model));
    config.set(pci_cfg::vendor_id, ~0u); // so a scan of the bus doesn't find the function
    for (const Row& r : of_virtual_function) config.set(r.offset, r.value, r.writable);
    return config;
}

ConfigSpace host_bridge() {
    ConfigSpace config;
    set_identity(config, 0x7D5F, 0x0001, bridge, 0);
    config.set(command, 0, 0x0547);
    return config;
}

ConfigSpace root_port(const Model& adapter, uint8_t bus, uint32_t start) {
    constexpr uint32_t has_capabilities = 0x100000, bridge_header = 0x10000, buses = 0x18, express = 0x40;
    constexpr uint32_t express_root_port = 0x00420010, prefetchable_memory = 0x24, last = of_board - 1;
    ConfigSpace config;
    set_identity(config, 0x7D5F, 0x0002, pci_bridge, 0);
    config.set(command, has_capabilities, 0x0547);
    config.set(pci_cfg::cache_line_size, bridge_header);
    config.set(buses, uint32_t{bus} << 16 | uint32_t{bus} << 8);
    config.set(prefetchable_memory, ((start + last) & 0xFFF00000) | start >> 16); // the last and the first MiB
    config.set(capabilities, express);
    config.set(express, express_root_port);
    config.set(port_link_state, (uint32_t{adapter.link_width} << 4 | adapter.link_speed) << 16, 0x0FFB);
    config.set(port_link_target, adapter.link_speed, 0xF);
    return config;
}

}
