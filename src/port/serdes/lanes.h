// Some lanes of a core, for one operation. The first failure sticks, as in a stream: from then on reads give 0, and
// writes and waits do nothing. So a register sequence is a straight list, and its result is looked at once.
#pragma once
#include "port/serdes/access.h"
#include <span>
#include <utility>
#include <vector>

namespace serdes {

// A field of a 16-bit register.
struct bits {
    uint32_t address = 0;
    uint8_t high = 15, low = 0;

    constexpr uint16_t mask() const { return static_cast<uint16_t>((2U << high) - (1U << low)); }
};

constexpr bits pcs(uint16_t reg, uint8_t high, uint8_t low) { return {PHYHUB_REG_PCS | reg, high, low}; }
constexpr bits pcs(uint16_t reg, uint8_t bit) { return pcs(reg, bit, bit); }
constexpr bits pcs(uint16_t reg) { return pcs(reg, 15, 0); }
constexpr bits pmd(uint16_t reg, uint8_t high, uint8_t low) { return {PHYHUB_REG_PMD | reg, high, low}; }
constexpr bits pmd(uint16_t reg, uint8_t bit) { return pmd(reg, bit, bit); }
constexpr bits pmd(uint16_t reg) { return pmd(reg, 15, 0); }

struct step {
    bits field;
    uint16_t value;
};

class lanes {
public:
    lanes(const phyhub_access_t& access, int& status) : where(access), first_failure(&status) {}

    uint32_t get(bits field) const; // of the lowest lane
    int32_t get_signed(bits field) const;
    void set(bits field, uint32_t value) const; // of every lane; what doesn't fit the field is cut off
    void set(std::span<const step> steps) const;
    void set(std::initializer_list<step> steps) const { set(std::span(steps)); }
    void set_together(std::initializer_list<std::pair<bits, uint32_t>> fields) const; // of one register, in one write
    void modify(bits reg, uint16_t mask, uint32_t data) const;                        // any bits of a register
    void wait(uint32_t us) const;

    void fail(int code) const; // 0 is none
    bool ok() const { return *first_failure == 0; }
    int status() const { return *first_failure; }

    const phyhub_access_t& access() const { return where; }
    uint32_t mask() const { return where.lane_mask; }
    lanes with_mask(uint32_t lane_mask) const; // these share the status
    lanes lane(uint32_t number) const { return with_mask(1U << number); }
    std::vector<lanes> each() const; // the lanes of the mask one by one, lowest first

private:
    phyhub_access_t where;
    int* first_failure;
};

}

void pmd_glue_delay_ns(const serdes::lanes& on, uint16_t ns); // in whole microseconds, one at least
