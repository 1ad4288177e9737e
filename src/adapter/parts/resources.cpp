#include "adapter/parts/resources.h"
#include "adapter/chip.h"
#include "formats/bytes.h"

namespace adapter {

std::span<uint8_t> Ring::entry(const Chip& chip, uint32_t index) const {
    if (index >= length) return {};

    const uint64_t offset = uint64_t{index} * entry_size;
    if (page_size == 0) return chip.host_memory(address + offset, entry_size);

    const auto page = formats::get<uint64_t>(chip.host_memory(address + offset / page_size * 8, 8));
    return chip.host_memory(page + offset % page_size, entry_size);
}

size_t Resources::count() const {
    size_t ids = groups.size() + rss_contexts.size() + vnics.size() + filters.size();
    for (const auto& of_type : rings) ids += of_type.size();
    return ids;
}

void Resources::take_back(uint8_t function) {
    const auto its_own = [function](const auto& entry) { return entry.second.function == function; };
    for (auto& of_type : rings) std::erase_if(of_type, its_own);
    std::erase_if(groups, its_own);
    std::erase_if(rss_contexts, its_own);
    std::erase_if(vnics, its_own);
    std::erase_if(filters, its_own);
}

}
