#include "adapter/bus.h"
#include "platform/heap.h"
#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <sys/mman.h>

namespace adapter {

Bus::Bus(const Faults& chip_faults) : faults(chip_faults) {}

// The system fills this memory with zeros. On Linux, it does so only for the parts that are used.
uint32_t* Bus::new_page() {
    void* const page = mmap(nullptr, page_bytes, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
    if (page == MAP_FAILED) platform::out_of_memory();
    return static_cast<uint32_t*>(page);
}

void Bus::Unmap::operator()(uint32_t* page) const { munmap(page, page_bytes); }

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
