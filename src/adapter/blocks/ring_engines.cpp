// What a host that programs the ring engines itself needs to be told, beside the rules of their registers.
#include "adapter/chip.h"

namespace adapter {

namespace {

constexpr uint32_t function_select = 0x2000, first_vf_offset = 0x604;

// The Tavik has more rings than a page has registers. Their status answers on, in place of what lies there.
constexpr struct {
    uint32_t first, ids, value;
} high_ids[] = {
    {0x8E000, 1040, 4},   // transmit rings: set up, not busy
    {0x40E000, 2080, 4},  // receive rings
    {0x318000, 3120, 4},  // completion rings
    {0x11D000, 1040, 0},  // transmit queues: empty
    {0x14D5000, 2080, 0}, // receive queues
};
constexpr uint32_t ids_of_page = 1024;

}

void add_ring_engines(Chip& chip) {
    chip.registers.claim(first_vf_offset, 4, [&chip](uint32_t) {
        const auto function = static_cast<uint8_t>(chip.registers.stored(function_select));
        return first_vf(chip.model, function) - uint32_t{function};
    });
    if (chip.model.name != "tavik") return;

    for (const auto& row : high_ids)
        chip.registers.claim(row.first + 4 * ids_of_page, 4 * (row.ids - ids_of_page),
                             [&row](uint32_t) { return row.value; });
}

}
