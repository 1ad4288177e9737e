#include "adapter/bus.h"
#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <span>

namespace adapter {

Bus::Bus(const Faults& chip_faults) : faults(chip_faults) {}

void Bus::join(uint32_t start, uint32_t bytes) {
    constexpr uint32_t words = page_bytes / 4;
    const uint32_t first = start / page_bytes, count = (start + bytes - 1) / page_bytes - first + 1;
    uint32_t* place = pieces.emplace_back(std::make_unique<uint32_t[]>(size_t{count} * words)).get();
    for (uint32_t*& page : std::span(pages).subspan(first, count)) {
        if (page) std::copy_n(page, words, place);
        page = place;
        place += words;
    }
}

uint32_t Bus::read(uint32_t address) {
    if (const uint32_t* const stuck = faults.stuck_register(address)) return *stuck;

    const Claim* const claim = find(address);
    return claim && claim->read ? claim->read(address) : stored(address);
}

uint32_t Bus::latched(uint32_t address) {
    const uint32_t* const stuck = faults.stuck_register(address);
    return stuck ? *stuck : stored(address);
}

void Bus::write(uint32_t address, uint32_t value) {
    const Claim* const claim = find(address);
    if (claim && claim->write) return claim->write(address, value);
    const uint32_t kept = claim || !keeps ? ~0u : keeps(address);
    if (kept != 0) stored(address) = value & kept;
}

void Bus::claim(uint32_t start, uint32_t bytes, Reader read, Writer write) {
    const uint32_t last = start + (bytes - 1);
    const auto next = std::ranges::lower_bound(claims, start, {}, &Claim::last);
    if (next != claims.end() && next->first <= last) {
        std::fprintf(stderr, "Two blocks of the simulated adapter claim the register 0x%X.\n",
                     std::max(start, next->first));
        std::abort();
    }
    claims.insert(next, {start, last, std::move(read), std::move(write)});
}

void Bus::alias(uint32_t start, uint32_t bytes, Bus& other, uint32_t there) {
    const uint32_t distance = there - start;
    claim(
        start, bytes, [&other, distance](uint32_t address) { return other.read(address + distance); },
        [&other, distance](uint32_t address, uint32_t value) { other.write(address + distance, value); });
}

void Bus::redirect(uint32_t start, uint32_t bytes, Locator word) {
    claim(start, bytes, word, [word](uint32_t address, uint32_t value) { word(address) = value; });
}

const Bus::Claim* Bus::find(uint32_t address) const {
    const auto found = std::ranges::lower_bound(claims, address, {}, &Claim::last);
    return found != claims.end() && found->first <= address ? &*found : nullptr;
}

}
