// The address space of the system on chip (SoC) to which the Dazorez processors belong. The host sees it through
// windows.
#include "adapter/chip.h"
#include <unordered_map>

namespace adapter {

namespace {

struct Aperture {
    uint32_t start, place_register;
};
// The windows that this file simulates. The host has one more window before these, which shows the memories of the
// other processors.
constexpr Aperture windows[] = {{0xE4000000, 0xC008029C}, {0xE8000000, 0xC0081088}, {0xEC000000, 0xC008109C}};
constexpr uint32_t window_size = 1 << 26;

struct Soc {
    std::unordered_map<uint64_t, uint32_t> words; // by address
};

}

void add_soc(Chip& chip) {
    if (!chip.model.has_dazorez()) return;

    auto& words = chip.own<Soc>().words;
    for (const Aperture& window : windows) {
        const auto address_of = [&chip, window](uint32_t address) {
            const uint64_t chosen = chip.registers.latched(window.place_register) >> 6 & 0x3FFFFF;
            return chosen << 26 | (address - window.start);
        };
        chip.registers.claim(
            window.start, window_size,
            [&words, address_of](uint32_t address) {
                const auto word = words.find(address_of(address));
                return word == words.end() ? 0 : word->second;
            },
            [&words, address_of](uint32_t address, uint32_t value) { words[address_of(address)] = value; });
    }
}

}
