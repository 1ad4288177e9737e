// Decides which bits the chip stores when the host writes a value. Some memories have entries that are shorter than
// their 32-bit words. Registers that only report, or that this chip doesn't have, never change.
#include "adapter/chip.h"
#include "adapter/unwritable.h"
#include <algorithm>
#include <span>

namespace adapter {

namespace {

using chip_cfg::generation;

constexpr uint32_t release_id = 0x260040, chip_number = 0x260048;
constexpr uint32_t receive_engine = 0x1000000, transmit_engine = 0x2000000;

// Returns the generation of chips whose registers the chip has. The fault named `stuck` can make the board look as if
// it had another chip. In that case the function returns the oldest generation, because it has nearly all registers
// that any chip has.
generation generation_of(Chip& chip) {
    for (const uint32_t identity : {release_id, chip_number}) {
        if (chip.registers.latched(identity) != chip.registers.stored(identity)) return generation::zv2;
    }
    return chip_cfg::generation_of(chip.model.chip);
}

constexpr bool in_classifier(uint32_t address) {
    constexpr uint32_t size = 0x300000;
    return address - receive_engine < size || address - transmit_engine < size;
}

bool is_unwritable(Chip& chip, uint32_t address) {
    const std::span all(unwritable, unwritable_count);
    const auto after = std::ranges::upper_bound(all, address, {}, &Unwritable::start);
    if (after == all.begin() || address >= after[-1].end) return false;

    // If the tool programs a Tavik without the firmware, it uses the same classification registers as on a Skarrow. The
    // register tables say that a Tavik no longer has them, so the chip counts as a Skarrow here.
    const generation is = generation_of(chip);
    return (in_classifier(address) ? std::min(is, generation::skarrow) : is) >= after[-1].since;
}

// A memory whose entries have fewer bits than the 32-bit words that hold them.
struct Entries {
    uint32_t start, count, words, bits;

    uint32_t kept(uint32_t address) const {
        const uint32_t before = (address - start) / 4 % words * 32;
        return bits >= before + 32 ? ~0u : bits > before ? (1u << (bits - before)) - 1 : 0;
    }
};

// clang-format off
constexpr Entries entries[] = {
    {0x021E020,   1, 4,  81},  // masks of the management filters
    {0x021E060,   1, 8,  203},
    {0x1014000, 512, 2,  37},  // results of the profile TCAM
    {0x1030000, 256, 2,  33},  // hash seeds
    {0x1404000,  80, 16, 356}, // hash keys of the VNICs
    {0x1440000, 512, 2,  40},  // groups of rings
    {0x1444000, 340, 2,  40},
    {0x2014000, 512, 2,  37},
    {0x2030000, 256, 2,  33},
    {0x244F020,   1, 4,  81},
    {0x244F060,   1, 8,  203},
};

// Memories that are smaller in a Nimbra. It has ports 0 and 1, the loopback as port 2, and ten queues for each of them.
constexpr Entries entries_of_nimbra[] = {
    {0x0190B78, 10, 1, 0},  // buffers reserved for the queues of port 3
    {0x01B014C,  2, 1, 0},  // largest frames of ports 3 and 4
    {0x0216980, 40, 1, 12}, // pauses: four bits for each port
    {0x0216AC0,  8, 1, 9},  // pauses: three bits for each port
};

// Addresses where only later chips have memories and registers.
constexpr Chip::Range gaps_of_nimbra[] = {{0x1460000, 0x2A80}, {0x1530000, 0x4000}};
constexpr Chip::Range gaps_before_tavik[] = {{0x1130000, 0x152000}, {0x2130000, 0x152000}};
// clang-format on

uint32_t kept_bits(std::span<const Entries> all, uint32_t address) {
    const auto after = std::ranges::upper_bound(all, address, {}, &Entries::start);
    if (after == all.begin()) return ~0u;
    const Entries& found = after[-1];
    return address - found.start < 4 * found.count * found.words ? found.kept(address) : ~0u;
}

void add_gaps(Bus& bus, std::span<const Chip::Range> gaps) {
    const auto read = [&bus](uint32_t address) { return bus.keeps ? 0xDEADDEAD : bus.stored(address); };
    const auto write = [&bus](uint32_t address, uint32_t value) {
        if (!bus.keeps) bus.stored(address) = value;
    };
    for (const auto [start, size] : gaps) bus.claim(start, size, read, write);
}

}

void add_storage(Chip& chip) {
    const bool nimbra = chip_cfg::is_nimbra(chip.model.chip);
    if (nimbra) add_gaps(chip.registers, gaps_of_nimbra);
    if (!chip.model.has_dazorez()) add_gaps(chip.registers, gaps_before_tavik);

    chip.registers.keeps = [&chip, nimbra](uint32_t address) {
        if (is_unwritable(chip, address)) return 0u;
        return kept_bits(entries, address) & (nimbra ? kept_bits(entries_of_nimbra, address) : ~0u);
    };
}

}
