#include "adapter/config_space.h"
#include "adapter/chip.h"
#include "formats/maker.h"

namespace adapter {

namespace {

struct row {
    uint32_t offset, value, writable;
};

// A capability's first word holds its id and the offset of the next one.
constexpr row common[] = {
    {0x04, 0x00100006, 0x0547}, // memory and bus master on, as the host's start leaves them; it has capabilities
    {0x0C, 0, 0xFF},            // cache line size
    {0x34, 0x48, 0},
    {0x48, 0x00035001, 0}, // power management
    {0x4C, 0x00000008, 0x1F03},
    {vpd_capability, 0x00005803, 0xFFFF0000},
    {0x58, 0x0080A005, 0x00710000}, // MSI
    {0x5C, 0, ~3u},
    {0x60, 0, ~0u},
    {0x64, 0, 0xFFFF},
    {window_mode, 0, ~0u},
    {msix_capability, 0x002FAC11, 0xC0000000}, // MSI-X: 48 vectors, their table in BAR 2
    {0xA4, 0x00000004, 0},
    {0xA8, 0x00001004, 0},
    {0xAC, 0x00020010, 0}, // PCI Express
    {0xB0, 0x10008002, 0},
    {0xB4, 0x00002810, 0x7FFF},
    {0xD4, 0, 0xFFFF},
    {0x100, 0x13C10001, 0}, // error reporting
    {0x108, 0, 0x001FF030},
    {0x10C, 0x00062030, 0x001FF030},
    {0x13C, 0x15010003, 0}, // serial number
    {0x150, 0x16010004, 0}, // power budgeting
    {0x160, 0x18010002, 0}, // virtual channel
    {0x180, 0x1B01000B, 0}, // vendor specific
    {0x184, 0x01C00000, 0},
    {0x1B0, 0x1B810018, 0}, // latency tolerance
    {0x1B8, 0x1C01000E, 0}, // alternative routing ids
    {0x1C0, 0x00010010, 0}, // SR-IOV
    {sriov_control, 0, 0x1F},
    {sriov_num_vfs, 0, 0xFFFF},
};

constexpr uint32_t ethernet = 0x020000, bridge = 0x060000;

uint32_t mask_of(int width) { return width == 4 ? ~0u : (1u << width * 8) - 1; }

uint8_t revision_of(const Model& model) { return static_cast<uint8_t>(model.revision << 4 | model.metal); }

bool fits(uint32_t offset, int width) {
    return (width == 1 || width == 2 || width == 4) && offset < 4096 && offset % static_cast<uint32_t>(width) == 0;
}

void set_identity(ConfigSpace& config, uint16_t vendor_id, uint16_t device_id, uint32_t class_code, uint8_t revision) {
    const uint32_t ids = uint32_t{device_id} << 16 | vendor_id;
    config.set(0x00, ids);
    config.set(0x08, class_code << 8 | revision);
    config.set(0x2C, ids);
}

void set_bar(ConfigSpace& config, uint32_t offset, uint32_t address, uint32_t size) {
    constexpr uint32_t prefetchable_64_bit = 0xC;
    config.set(offset, address | prefetchable_64_bit, ~(size - 1));
    config.set(offset + 4, 0, ~0u);
}

}

int ConfigSpace::read(uint32_t offset, int width, uint32_t& value) const {
    if (!fits(offset, width)) return -1;

    value = words[offset / 4] >> offset % 4 * 8 & mask_of(width);
    return 0;
}

int ConfigSpace::write(uint32_t offset, int width, uint32_t value) {
    if (!fits(offset, width)) return -1;

    const uint32_t shift = offset % 4 * 8, mask = mask_of(width) << shift & writable[offset / 4];
    words[offset / 4] = (words[offset / 4] & ~mask) | (value << shift & mask);
    return 0;
}

ConfigSpace physical_function(const Model& model, uint8_t function) {
    ConfigSpace config;
    for (const row& r : common) config.set(r.offset, r.value, r.writable);
    set_identity(config, maker::vendor_id, model.device_id, ethernet, revision_of(model));
    config.set(0x3C, (function + 1u) << 8 | (function + 10u), 0xFF); // interrupt pin and line
    const uint32_t link = uint32_t{model.link_width} << 4 | model.link_speed;
    config.set(0xB8, link);
    config.set(link_state, link << 16, 0x0FFB);
    config.set(link_target, model.link_speed, 0xF);

    const uint32_t base = 0xC0000000 + function * 0x1000000u;
    set_bar(config, 0x10, base, bar_sizes[0]);
    set_bar(config, 0x18, base + 0x800000, bar_sizes[1]);
    set_bar(config, 0x20, base + 0x900000, bar_sizes[2]);

    constexpr uint32_t stride = 1;
    config.set(0x1CC, uint32_t{model.vfs} << 16 | model.vfs);
    config.set(0x1D4, stride << 16 | (first_vf(model, function) - uint32_t{function}));
    config.set(0x1D8, uint32_t{maker::vf_device_id} << 16);
    for (uint32_t bar = 0; bar < 3; ++bar) {
        set_bar(config, 0x1E4 + bar * 8, base + 0xA00000 + bar * 0x100000, vf_bar_size);
    }
    return config;
}

ConfigSpace virtual_function(const Model& model) {
    ConfigSpace config;
    set_identity(config, maker::vendor_id, maker::vf_device_id, ethernet, revision_of(model));
    config.set(0x04, 0x00100000, 0x0004);
    config.set(0x34, msix_capability);
    config.set(window_mode, 0, ~0u);
    config.set(msix_capability, 0x002F0011, 0xC0000000);
    return config;
}

ConfigSpace host_bridge() {
    ConfigSpace config;
    set_identity(config, 0x7D5F, 0x0001, bridge, 0);
    config.set(0x04, 0, 0x0547);
    return config;
}

uint8_t first_vf(const Model& model, uint8_t function) { return static_cast<uint8_t>(16 + function * model.vfs); }

}
