// The smaller processors of the chip: their ids, and the firmware images in their memories. The management firmware
// runs on another processor.
#include "adapter/chip.h"
#include <algorithm>

namespace adapter {

namespace {

// Where the first memory of each processor begins.
constexpr uint32_t ape = 0x3300000, tang = 0x3500000, kong = 0x3800000, bono = 0x3A00000;
constexpr uint32_t kong_state = 0x3900004, bono_state = 0x3B00004, kong_id = 3, bono_id = 5;

// Writes an image into a processor's memory: eight vectors, and some code. Each vector is a jump to the address that is
// stored 32 bytes after it. No two images are the same.
void load_image(Bus& bus, uint32_t memory) {
    constexpr uint32_t jump = 0xE59FF018, vectors = 8, words = 64;
    std::minstd_rand code(memory);
    for (uint32_t i = 0; i < words; ++i) {
        const uint32_t handler = i < 2 * vectors ? 0x100 + i * 16 : static_cast<uint32_t>(code());
        bus.stored(memory + i * 4) = i < vectors ? jump : handler;
    }
}

}

void add_companions(Chip& chip) {
    if (chip.model.has_dazorez()) return;

    for (const uint32_t memory : {ape, tang, kong, bono}) load_image(chip.registers, memory);
    chip.registers.stored(kong_state) |= kong_id << 28;
    chip.registers.stored(bono_state) |= bono_id << 28;
}

}
