// The chip's one-time programmable memory, with the values that the wafer test has left there. The host reads one row
// at a time, through three registers.
#include "adapter/chip.h"

namespace adapter {

namespace {

constexpr uint32_t command = 0x04010004, status = 0x04010008, read_data = 0x04010010;
constexpr uint32_t start = 1, cpu_access = 0x40000, ready = 0xA;

uint32_t row_of(const Model& model, uint32_t row) {
    constexpr uint32_t lot = 1207, wafer = 3, x = 17, y = 42, passed = 1 << 30;
    switch (row) {
    case 0: return lot | wafer << 17 | x << 22;
    case 1: return y | passed;
    case 11: return model.device_id;
    default: return 0;
    }
}

}

void add_otp(Chip& chip) {
    chip.registers.claim(command, 4, {}, [&chip](uint32_t, uint32_t value) {
        const bool reads = (value & (start | cpu_access)) == (start | cpu_access);
        chip.registers.stored(command) = value;
        chip.registers.stored(status) = reads ? ready : 0;
        if (reads) chip.registers.stored(read_data) = row_of(chip.model, value >> 6 & 0xFFF);
    });
}

}
