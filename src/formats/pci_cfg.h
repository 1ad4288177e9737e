// Offsets and bits in the configuration space of a PCI function.
#pragma once
#include <cstdint>

namespace pci_cfg {

// The registers that every PCI function has.
inline constexpr uint32_t vendor_id = 0x00, device_id = 0x02, command = 0x04, status = 0x06;
inline constexpr uint32_t revision = 0x08; // the three bytes above it contain the class
// The 32-bit word at 0x0C also contains the latency timer, the header type and the self-test.
inline constexpr uint32_t cache_line_size = 0x0C;
inline constexpr uint32_t header_type = 0x0E, bars = 0x10, subsystem_vendor_id = 0x2C, subsystem_id = 0x2E;
inline constexpr uint32_t capabilities = 0x34, interrupt_line = 0x3C;

// Bits of the command register.
inline constexpr uint32_t memory_space = 1 << 1, bus_master = 1 << 2, serr_enable = 1 << 8;
// What the vendor id and the device id read as if the PCI function has left the bus, or if it is a virtual function.
inline constexpr uint32_t nobody = 0xFFFF;

// The adapter has three BARs, which are address windows of 64 bits each. Its virtual functions have three, too. The
// lowest four bits of a BAR contain its type, not a part of the address.
inline constexpr uint32_t bar_count = 3, bar_stride = 8, bar_type_bits = 0xF;
constexpr uint64_t bar_address(uint32_t low, uint32_t high) { return uint64_t{high} << 32 | (low & ~bar_type_bits); }

// Offsets of registers in the adapter's PCI capabilities.
inline constexpr uint32_t power_control = 0x4C, msix_control = 0xA0, device_control = 0xB4, link_control = 0xBC;

// Offsets from the start of the SR-IOV capability.
namespace sriov {
inline constexpr uint32_t control = 8, total_vfs = 14, vf_count = 16, first_offset = 20, stride = 22;
inline constexpr uint32_t vf_device_id = 26, vf_bars = 36;
}

}
