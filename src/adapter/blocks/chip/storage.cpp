// Decides which bits the chip stores when the host writes a value. Some memories have entries that are shorter than
// their 32-bit words. Registers that only report, or that this chip doesn't have, never change.
#include "adapter/chip.h"
#include "adapter/parts/tcams.h"
#include "adapter/unwritable.h"
#include <algorithm>
#include <span>

namespace adapter {

namespace {

using chip_cfg::generation;

constexpr uint32_t release_id = 0x260040, chip_number = 0x260048;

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

// Some rows describe whole memories instead of entries. BITS is then the size of a memory, COUNT the number of such
// memories, and WORDS the distance from one to the next. The memory at 0x80080 isn't in the list, because its last
// words also control the pins of separate PHY chips.
// clang-format off
constexpr Entries entries[] = {
    {0x021E020,   1, 4,  81},  // masks of the management filters
    {0x021E060,   1, 8,  203},
    {0x0400080,   1, 32, 512}, // a word for each of 16 physical functions
    {0x1000200,   1, 32, 512},
    {0x1014000, 512, 2,  37},  // results of the profile TCAM
    {0x1016000,   1, 32, 512}, // physical functions
    {0x1030000, 256, 2,  33},  // hash seeds
    {0x1160000, 8192, 2, 38},  // a Tavik's results of the lookup TCAM
    {0x1404000,  80, 16, 356}, // hash keys of the VNICs
    {0x1440000, 512, 2,  40},  // groups of rings
    {0x1444000, 340, 2,  40},
    {0x2000200,   1, 32, 512}, // physical functions
    {0x2014000, 512, 2,  37},
    {0x2016000,   1, 32, 512}, // physical functions
    {0x2030000, 256, 2,  33},
    {0x2160000, 8192, 2, 38},
    {0x244F020,   1, 4,  81},
    {0x244F060,   1, 8,  203},
    {0x5000400,   1, 32, 512}, // physical functions, also in all rows below
    {0x5302000,   1, 32, 512},
    {0x5302400,   1, 32, 512},
    {0x5800000,   1, 32, 512},
    {0x5800800,   1, 32, 512},
    {0x5801000,   1, 32, 512},
    {0x5900400,   1, 32, 512},
    {0x5B00800,   1, 32, 512},
};

// Memories that are smaller in a Nimbra than in later chips. If a row has 0 bits, a Nimbra doesn't have this memory.
// Later chips have ports 0 to 3, and the loopback as port 4. A Nimbra has ports 0 and 1, and the loopback as port 2. The
// two ports of a Nimbra have ten queues each, and the manager of the transmit buffers has one more, for internal use.
constexpr Entries entries_of_nimbra[] = {
    {0x0190100,  6, 128, 672}, // limits of the transmit buffers, for each queue
    {0x01B014C,  2, 1, 0},     // largest frames of ports 3 and 4
    {0x0210080,  1, 32, 512},  // classes of service of each port
    {0x0214000,  1, 32, 512},
    {0x0215568, 64, 1, 2},     // ports of the wake-on-LAN filters
    {0x021572C, 16, 1, 2},
    {0x0216980, 20, 1, 12},    // pauses: four bits for each port
    {0x02169D0, 20, 1, 0},     // pauses of the queues that a Nimbra lacks
    {0x0216AC0,  8, 1, 9},     // pauses: three bits for each port
    {0x0216B30,  8, 1, 0},     // pauses of ports 3 and 4
    {0x0230100,  6, 128, 640}, // limits of the receive buffers, for each queue
    {0x1000280,  1, 8, 128},   // contexts of two source interfaces
    {0x14800A0,  2, 8, 64},    // an arbiter for each port
    {0x1480500,  3, 8, 64},
    {0x1480820,  2, 8, 64},
    {0x1480F00,  5, 8, 64},
    {0x2000280,  1, 8, 128},   // contexts of two source interfaces
    {0x2400060,  2, 8, 64},
    {0x24002C0,  2, 8, 64},
    {0x2400920,  6, 8, 64},
    {0x2400A00,  3, 8, 64},
};

// Addresses where only other chips have memories and registers.
constexpr Chip::Range gaps_of_nimbra[] = {{0x1460000, 0x2A80}, {0x1530000, 0x4000}};
constexpr Chip::Range gaps_before_tavik[] = {{0x1130000, 0x152000}, {0x2130000, 0x152000}};
constexpr Chip::Range gaps_of_quillet[] = {{0x2411000, 0x550}}; // headers of the transmit rings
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
    if (chip_cfg::is_quillet(chip.model.chip)) add_gaps(chip.registers, gaps_of_quillet);

    chip.registers.keeps = [&chip, nimbra](uint32_t address) {
        if (is_unwritable(chip, address)) return 0u;
        return kept_bits(entries, address) & (nimbra ? kept_bits(entries_of_nimbra, address) : ~0u);
    };
}

}
