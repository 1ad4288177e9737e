// The boards that can be simulated. Each is a row of the table `models`.
#pragma once
#include "formats/chip_cfg.h"
#include "formats/maker.h"
#include <algorithm>
#include <string_view>

namespace adapter {

inline constexpr uint32_t port_mbps[] = {1000, 10'000, 25'000, 40'000, 50'000, 100'000, 200'000};

struct Model {
    std::string_view name;
    chip_cfg::id chip;
    uint16_t device_id;
    uint8_t functions, vfs;  // vfs: virtual functions of each physical function
    uint8_t revision, metal; // 1 and 0 stand for the chip revision B0
    uint32_t release_id;
    uint32_t window_base; // offset in BAR 0 of the registers that choose what the windows show
    uint8_t link_speed, link_width;
    uint32_t port_speeds; // the speeds of the ports, with a bit for each of port_mbps

    // Whether the firmware runs on a Dazorez, the management processor of the newer chips.
    bool has_dazorez() const { return chip == chip_cfg::tavik || chip == chip_cfg::quillet; }
    // Whether the Dazorez, the management processor, runs a second firmware image. This image, SRT, is stored in a
    // separate memory.
    bool has_srt() const { return chip == chip_cfg::tavik; }

    // Returns the number of the first virtual function that belongs to a physical function. A function's number is its
    // PCI device * 8 + its PCI function.
    uint8_t first_vf(uint8_t function = 0) const { return static_cast<uint8_t>(16 + function * vfs); }
};

// clang-format off
inline constexpr Model models[] = {
    // The first board is the default.
    // name     chip                device id                  functions revision release  window PCIe   speeds
    {"nimbra",  chip_cfg::nimbra_b, maker::simulated::nimbra,  2, 8,     1, 0,    0,       0x400, 3, 8,  0b0000111},
    {"skarrow", chip_cfg::skarrow,  maker::simulated::skarrow, 2, 8,     1, 0,    0,       0x400, 3, 16, 0b0110110},
    {"tavik",   chip_cfg::tavik,    maker::simulated::tavik,   2, 8,     1, 0,    0,       0x400, 4, 16, 0b0110110},
    {"quad",    chip_cfg::tavik,    maker::simulated::quad,    4, 8,     1, 0,    0,       0x400, 4, 16, 0b0110110},
    {"quillet", chip_cfg::quillet,  maker::simulated::quillet, 1, 8,     0, 0,    0x30000, 0x3FC, 4, 16, 0b1110000},
};
// clang-format on
static_assert(std::ranges::all_of(models,
                                  [](const Model& model) {
                                      return std::ranges::count(maker::parts, model.device_id, &maker::part::device_id);
                                  }),
              "the device id of each simulated board needs a row in maker::parts");

}
