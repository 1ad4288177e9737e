// Reads and writes registers on one or several lanes of a SerDes core. A `lanes` object is used for one operation, and
// remembers the first failure. After a failure, reads return 0, and writes and waits do nothing. So a sequence of
// accesses needs no checks in between: the caller checks the status once, at the end.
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

    uint32_t get(bits field) const; // reads from the lowest lane
    int32_t get_signed(bits field) const;
    void set(bits field, uint32_t value) const; // writes to every lane; bits that don't fit the field are dropped
    void set(std::span<const step> steps) const;
    void set(std::initializer_list<step> steps) const { set(std::span(steps)); }
    // Writes several fields of one register at once.
    void set_together(std::initializer_list<std::pair<bits, uint32_t>> fields) const;
    // Changes some bits of a register. MASK has a 1 for each bit to change, and DATA has the new values.
    void modify(bits reg, uint16_t mask, uint32_t data) const;
    void wait(uint32_t us) const;

    void fail(int code) const; // stores the first error code that isn't 0
    bool ok() const { return *first_failure == 0; }
    int status() const { return *first_failure; }

    const phyhub_access_t& access() const { return where; }
    uint32_t mask() const { return where.lane_mask; }
    lanes with_mask(uint32_t lane_mask) const; // the copy shares the status
    lanes lane(uint32_t number) const { return with_mask(1U << number); }
    std::vector<lanes> each() const; // one object for each lane, the lowest lane first

private:
    phyhub_access_t where;
    int* first_failure;
};

}

void pmd_glue_delay_ns(const serdes::lanes& on, uint16_t ns); // waits whole microseconds, at least one
