// The plain storage of a SerDes core: two devices, four lanes, and what the lanes share.
#pragma once
#include "adapter/serdes/kind.h"
#include <array>
#include <bit>
#include <vector>

namespace adapter::serdes {

constexpr uint8_t lane_count = 4;

class Registers {
public:
    uint16_t& at(device of, uint8_t lane, uint16_t reg) {
        std::vector<uint16_t>& page = pages[of][is_shared(of, reg) ? 0 : lane][reg / page_size];
        if (page.empty()) page.resize(page_size);
        return page[reg % page_size];
    }
    uint16_t get(Field field, uint8_t lane = 0) {
        return static_cast<uint16_t>((at(field.of, lane, field.reg) & field.mask) >> std::countr_zero(field.mask));
    }

private:
    static constexpr uint16_t page_size = 0x1000;

    static bool is_shared(device of, uint16_t reg) {
        if (of == pcs) return reg < 0xC000;
        const int row = reg >> 4;
        return (row >= 0xD10 && row <= 0xD12) || row == 0xD14 || row == 0xD18 || (row >= 0xD20 && row <= 0xD22);
    }

    std::array<std::array<std::array<std::vector<uint16_t>, 16>, lane_count>, 2> pages;
};

}
