// The configuration space of a simulated PCI function: its content, and which of its bits can be written.
#pragma once
#include "adapter/model.h"
#include "formats/pci_cfg.h"
#include <array>
#include <cstdint>

namespace adapter {

struct ConfigSpace {
    std::array<uint32_t, 1024> words{}, writable{};

    uint32_t& at(uint32_t offset) { return words[offset / 4]; }
    uint32_t at(uint32_t offset) const { return words[offset / 4]; }
    void set(uint32_t offset, uint32_t value, uint32_t mask = 0) {
        at(offset) = value;
        writable[offset / 4] = mask;
    }
    int read(uint32_t offset, int width, uint32_t& value) const;
    int write(uint32_t offset, int width, uint32_t value);
};

enum Bar { register_bar, doorbell_bar, msix_bar };
inline constexpr uint32_t bar_sizes[pci_cfg::bar_count] = {0x800000, 0x100000, 0x10000}, vf_bar_size = 0x4000;

// The host can access BAR 0 through these two registers of the configuration space: window_offset selects a 32-bit word
// of BAR 0, and window_data reads or writes it.
inline constexpr uint32_t window_offset = 0x78, window_data = 0x80;
inline constexpr uint32_t link_state = 0xBC;
inline constexpr uint32_t port_link_state = 0x50, port_link_target = 0x70; // of the root port
inline constexpr uint32_t vpd_capability = 0x50, msix_capability = 0xA0, sriov_control = 0x1C8, sriov_num_vfs = 0x1D0;
inline constexpr uint32_t sriov_first_bar = 0x1E4;

// The PCI addresses that the host reserves for a board: 16 MiB for each physical function.
inline constexpr uint32_t first_address = 0xC0000000, of_function = 0x1000000, of_board = 4 * of_function;

// The host can access a part of a 32-bit word: WIDTH bytes, beginning at OFFSET. mask_at returns a mask that has ones
// for these bytes. part_of returns the value of these bytes.
inline uint32_t mask_at(uint32_t offset, int width) { return ~0u >> (32 - width * 8) << offset % 4 * 8; }
inline uint32_t part_of(uint32_t dword, uint32_t offset, int width) {
    return (dword & mask_at(offset, width)) >> offset % 4 * 8;
}

// Returns the configuration space of a physical function after the host has started: the BARs have PCI addresses. START
// is the board's first PCI address.
ConfigSpace physical_function(const Model& model, uint8_t function, uint32_t start);
// Returns CONFIG without PCI addresses, and with the command register and the interrupt line as at power-on.
ConfigSpace without_addresses(ConfigSpace config);
ConfigSpace virtual_function(const Model& model);
ConfigSpace host_bridge(); // a bridge that doesn't belong to the adapter
// Returns the configuration space of the PCI bridge to which the adapter is connected. START is the first PCI address
// that leads to the adapter.
ConfigSpace root_port(const Model& adapter, uint8_t bus, uint32_t start);

}
