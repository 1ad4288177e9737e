#include "uefi/adapter/memory.h"
#include "uefi/adapter/work.h"
#include <algorithm>

namespace uefi {

namespace {

bool is_memory(const EFI_MEMORY_DESCRIPTOR& range) {
    return range.Type != EfiReservedMemoryType && range.Type != EfiUnusableMemory && range.Type != EfiMemoryMappedIO &&
           range.Type != EfiMemoryMappedIOPortSpace;
}

}

AllMemory::AllMemory() {
    constexpr uint64_t page = 4096;
    constexpr UINTN enough = 256 << 10;
    std::vector<uint8_t> map(enough);
    UINTN size = map.size(), key = 0, step = 1;
    UINT32 version = 0;
    auto* const first = reinterpret_cast<EFI_MEMORY_DESCRIPTOR*>(map.data());
    if (call_firmware(firmware().boot->GetMemoryMap, &size, first, &key, &step, &version) != EFI_SUCCESS) return;

    for (size_t at = 0; at < size; at += step) {
        const auto& range = *reinterpret_cast<const EFI_MEMORY_DESCRIPTOR*>(map.data() + at);
        if (is_memory(range)) parts.push_back({range.PhysicalStart, range.PhysicalStart + range.NumberOfPages * page});
    }
    std::ranges::sort(parts, {}, &Part::start);
    size_t last = 0;
    for (const Part& part : parts) { // joins neighbours, because a buffer can lie in both
        if (part.start > parts[last].end) parts[++last] = part;
        parts[last].end = std::max(parts[last].end, part.end);
    }
    parts.resize(std::min(parts.size(), last + 1));
}

std::span<uint8_t> AllMemory::at(uint64_t address, uint64_t size) const {
    for (const auto [start, end] : parts) {
        if (address >= start && address < end && size <= end - address)
            return {reinterpret_cast<uint8_t*>(address), size};
    }
    return {};
}

}
