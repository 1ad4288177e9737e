// A PCI function's configuration space: what it shows, and which bits can be written.
#pragma once
#include <array>
#include <cstdint>

namespace adapter {

struct Model;

struct ConfigSpace {
    std::array<uint32_t, 1024> words{}, writable{};

    void set(uint32_t offset, uint32_t value, uint32_t mask = 0) {
        words[offset / 4] = value;
        writable[offset / 4] = mask;
    }
    int read(uint32_t offset, int width, uint32_t& value) const;
    int write(uint32_t offset, int width, uint32_t value);
};

inline constexpr uint32_t bar_sizes[] = {0x800000, 0x100000, 0x10000}; // registers, doorbells, MSI-X
inline constexpr uint32_t vf_bar_size = 0x4000;
inline constexpr uint32_t window_mode = 0x78, window_data = 0x80; // registers through the configuration space
inline constexpr uint32_t link_state = 0xBC, link_target = 0xDC;  // control and status; the speed to train for
inline constexpr uint32_t vpd_capability = 0x50, msix_capability = 0xA0, sriov_control = 0x1C8, sriov_num_vfs = 0x1D0;

ConfigSpace physical_function(const Model& model, uint8_t function);
ConfigSpace virtual_function(const Model& model);
ConfigSpace host_bridge(); // some other maker's

uint8_t first_vf(const Model& model, uint8_t function); // its number on the bus: device * 8 + function

}
