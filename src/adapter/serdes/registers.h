// The stored values of a SerDes core's registers. The core has two devices, PCS and PMD, and four lanes. Some registers
// exist once for all lanes.
#pragma once
#include "adapter/serdes/kind.h"
#include <array>
#include <vector>

namespace adapter::serdes {

constexpr uint8_t lane_count = 4;

class Registers {
public:
    explicit Registers(const Design& of) : design(of) {}

    void clear() { pages = {}; }
    uint16_t& at(Device of, uint8_t lane, uint16_t reg) {
        std::vector<uint16_t>& page = pages[of][is_shared(of, reg) ? 0 : lane][reg / page_size];
        if (page.empty()) page.resize(page_size);
        return page[reg % page_size];
    }
    uint16_t get(Field field, uint8_t lane = 0) { return field.get(at(field.of, lane, field.reg)); }
    void set(Field field, uint8_t lane, uint32_t value) {
        uint16_t& word = at(field.of, lane, field.reg);
        word = field.put(word, value);
    }

private:
    static constexpr uint16_t page_size = 0x1000;

    bool is_shared(Device of, uint16_t reg) const { return of == pcs ? reg < 0xC000 : design.is_shared(reg); }

    const Design& design;
    std::array<std::array<std::array<std::vector<uint16_t>, 16>, lane_count>, 2> pages;
};

}
