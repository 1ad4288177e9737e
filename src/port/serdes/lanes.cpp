/*
 * Turns accesses to register fields into bus accesses, and keeps the first error code in a status
 * that all copies of the object share. Reads fetch the whole register and cut the field out of it.
 * Narrow writes go through modify, which has one path for the PMD and another for the other
 * registers.
 */
#include "port/serdes/lanes.h"
#include <algorithm>

namespace serdes {

namespace {

bool is_pmd(bits field) { return (field.address & 0xF0000) == (PHYHUB_REG_PMD & 0xF0000); }

// Returns the error code to report for a failed access. An access to the PMD has one error code for all failures; for
// the PCS, the bus's own error code is kept.
int status_of(bits field, int result) { return result != 0 && is_pmd(field) ? PMD_ACCESS_FAILED : result; }

}

uint32_t lanes::get(bits field) const {
    uint32_t value = 0;
    if (ok()) fail(status_of(field, phyhub_reg_read(where, field.address, value)));
    return ok() ? (value & field.mask()) >> field.low : 0;
}

int32_t lanes::get_signed(bits field) const {
    const int unused = 31 - (field.high - field.low);
    // The shift to the left brings the field's sign bit to bit 31, and the arithmetic shift back
    // copies it down. For a field of 4 bits, `unused` is 28, so 0xF becomes -1.
    return static_cast<int32_t>(get(field) << unused) >> unused;
}

void lanes::set(bits field, uint32_t value) const {
    if (field.mask() != 0xFFFF) return modify(field, field.mask(), value << field.low);
    if (ok()) fail(status_of(field, phyhub_reg_write(where, field.address, value & 0xFFFF)));
}

void lanes::set(std::span<const step> steps) const {
    for (const step& next : steps) set(next.field, next.value);
}

void lanes::set_together(std::initializer_list<std::pair<bits, uint32_t>> fields) const {
    uint16_t mask = 0;
    uint32_t data = 0;
    for (const auto& [field, value] : fields) {
        mask |= field.mask();
        data |= value << field.low & field.mask();
    }
    // Only the first field's address is used, so the list must not be empty, and all its fields
    // must be in one register.
    modify(fields.begin()->first, mask, data);
}

void lanes::modify(bits reg, uint16_t mask, uint32_t data) const {
    if (!ok() || mask == 0) return;

    if (is_pmd(reg)) {
        fail(phyhub_pmd_field_write(where, static_cast<uint16_t>(reg.address), mask, 0, static_cast<uint16_t>(data)));
    } else {
        // The upper half of the word is the mask: the value 3 for bits 9 to 8 is written as
        // 0x03000300.
        fail(phyhub_reg_write(where, reg.address, uint32_t{mask} << 16 | (data & mask)));
    }
}

void lanes::wait(uint32_t us) const {
    if (ok()) phyhub_delay_us(us);
}

void lanes::fail(int code) const {
    if (ok()) *first_failure = code;
}

lanes lanes::with_mask(uint32_t lane_mask) const {
    lanes other = *this;
    other.where.lane_mask = lane_mask;
    return other;
}

std::vector<lanes> lanes::each() const {
    std::vector<lanes> all;
    for (uint32_t number = 0; number < 16; ++number) {
        if (mask() >> number & 1) all.push_back(lane(number));
    }
    return all;
}

}

void pmd_glue_delay_ns(const serdes::lanes& on, uint16_t ns) { on.wait(std::max(ns / 1000U, 1U)); }
