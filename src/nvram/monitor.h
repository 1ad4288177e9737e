// Accesses registers over the debug UART. After the first access that fails, reads return 0 and writes do nothing. So
// a UART that doesn't respond costs one error message, and not one for each access.
#pragma once
#include "device/access.h"

namespace nvram {

class monitor {
public:
    explicit monitor(uint32_t base_address = 0) : base(base_address) {}

    uint32_t read(uint32_t address) {
        uint32_t value = 0;
        answers = answers && dg_reg_read_raw(base + address, &value) == 0;
        return answers ? value : 0;
    }
    void write(uint32_t address, uint32_t value) { answers = answers && dg_reg_write_raw(base + address, value) == 0; }
    void modify(uint32_t address, uint32_t mask, uint32_t value) { write(address, (read(address) & ~mask) | value); }
    bool ok() const { return answers; }

private:
    const uint32_t base;
    bool answers = true;
};

}
