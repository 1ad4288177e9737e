// A PCI function's configuration space.
#pragma once
#include <cstdint>

namespace pci_cfg {

// The header that every function has.
inline constexpr uint32_t vendor_id = 0x00, device_id = 0x02, command = 0x04, status = 0x06;
inline constexpr uint32_t revision = 0x08;        // with the class in the bytes above
inline constexpr uint32_t cache_line_size = 0x0C; // with latency timer, header type and self-test
inline constexpr uint32_t header_type = 0x0E, bars = 0x10, subsystem_vendor_id = 0x2C, subsystem_id = 0x2E;
inline constexpr uint32_t capabilities = 0x34, interrupt_line = 0x3C;

inline constexpr uint32_t memory_space = 1 << 1, bus_master = 1 << 2, serr_enable = 1 << 8; // in command
inline constexpr uint32_t nobody = 0xFFFF; // the ids of a function that is gone, and of a virtual one

// The adapters' three BARs have 64 bits, a virtual function's too. The lowest bits tell their type.
inline constexpr uint32_t bar_count = 3, bar_stride = 8, bar_type_bits = 0xF;
constexpr uint64_t bar_address(uint32_t low, uint32_t high) { return uint64_t{high} << 32 | (low & ~bar_type_bits); }

// Where the adapters keep their capabilities.
inline constexpr uint32_t power_control = 0x4C, msix_control = 0xA0, device_control = 0xB4, link_control = 0xBC;

// The SR-IOV capability, from its start.
namespace sriov {
inline constexpr uint32_t control = 8, total_vfs = 14, vf_count = 16, first_offset = 20, stride = 22;
inline constexpr uint32_t vf_device_id = 26, vf_bars = 36;
}

}
