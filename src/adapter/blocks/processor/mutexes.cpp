// The hardware mutexes of the processors. Each processor has sixteen, which eight parties share. Each party has a
// register for its requests and a register for its grants, with a bit for each mutex.
#include "adapter/chip.h"

namespace adapter {

namespace {

// The mutexes of the processors RodOD, APE, TANG, KONG and BONO.
constexpr uint32_t groups[] = {0x3040800, 0x3427000, 0x3527000, 0x3903000, 0x3B03000};
constexpr uint32_t parties = 8, count = 16;

class Mutexes {
public:
    // The first eight registers have the requests of all parties, the next eight their grants. The upper half of each
    // register isn't used.
    uint32_t read(uint32_t place) const {
        constexpr uint32_t unused_bits = ~0u << count;
        return unused_bits | (place < parties ? requests[place] : grants[place - parties]);
    }

    void write(uint32_t place, uint32_t bits) {
        const uint32_t party = place % parties;
        if (place < parties) {
            requests[party] |= bits & ~grants[party] & ((1u << count) - 1);
        } else {
            requests[party] &= ~bits;
            grants[party] &= ~bits;
        }
        for (uint32_t mutex = 0; mutex < count; ++mutex) grant(mutex);
    }

private:
    // Gives a free mutex to the next party that waits for it. The parties take turns, so the search begins after the
    // party that had the mutex last.
    void grant(uint32_t mutex) {
        const uint32_t bit = 1u << mutex;
        for (const uint32_t granted : grants) {
            if (granted & bit) return;
        }
        for (uint32_t step = 1; step <= parties; ++step) {
            const uint32_t party = (last[mutex] + step) % parties;
            if (!(requests[party] & bit)) continue;

            requests[party] &= ~bit;
            grants[party] |= bit;
            last[mutex] = party;
            return;
        }
    }

    std::array<uint32_t, parties> requests{}, grants{};
    std::array<uint32_t, count> last{};
};

}

void add_mutexes(Chip& chip) {
    auto& mutexes = chip.own<std::array<Mutexes, std::size(groups)>>();
    for (size_t i = 0; i < mutexes.size(); ++i) {
        chip.registers.claim(
            groups[i], 2 * parties * 4,
            [&owned = mutexes[i], first = groups[i]](uint32_t address) { return owned.read((address - first) / 4); },
            [&owned = mutexes[i], first = groups[i]](uint32_t address, uint32_t value) {
                owned.write((address - first) / 4, value);
            });
    }
}

}
