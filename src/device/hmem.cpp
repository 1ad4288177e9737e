#include "device/hmem.h"
#include "device/env.h"
#include "formats/text.h"
#include "host/host.h"
#include "host/memory.h"
#include <algorithm>
#include <cstring>
#include <numeric>
#include <vector>

namespace {

std::vector<dg_hmem_entry_t> dg_hmem_tbl;

constexpr uint32_t fresh_memory = 0xDEADBEEF;

// Returns an unused entry of the table. The entry has the name that a buffer gets if the user gives none.
dg_hmem_entry_t& hmem_get_free_entry() {
    auto entry = std::ranges::find(dg_hmem_tbl, hmem_type::free, &dg_hmem_entry_t::type);
    if (entry == dg_hmem_tbl.end()) entry = dg_hmem_tbl.insert(entry, dg_hmem_entry_t{});

    entry->name = format("tmp%04tx", entry - dg_hmem_tbl.begin());
    return *entry;
}

dg_hmem_entry_t* used_entry(uint64_t address) {
    for (dg_hmem_entry_t& entry : dg_hmem_tbl) {
        if (entry.type != hmem_type::free && entry.address == address) return &entry;
    }
    return nullptr;
}

}

int dg_hmem_alloc_mem(uint32_t size, std::string_view name, hmem_type type, uint64_t* address) {
    const uint64_t allocated = (uint64_t{size} + 7) / 8 * 8 + 8;
    void* const block = allocated <= UINT32_MAX ? host::current().memory.take(allocated) : nullptr;
    if (!block) return device::no_resources;

    std::fill_n(static_cast<uint32_t*>(block), (uint64_t{size} + 3) / 4, fresh_memory);
    dg_hmem_entry_t& entry = hmem_get_free_entry();
    entry.type = type;
    entry.address = host::dma_address(block);
    entry.size = size;
    entry.allocated = static_cast<uint32_t>(allocated);
    if (!name.empty()) entry.name = name.substr(0, hmem_name_size);
    *address = entry.address;
    return 0;
}

int dg_hmem_map(uint64_t physical, uint32_t size, uint64_t* address) {
    if (device::host_memory(physical, size).empty()) return -1;

    dg_hmem_entry_t& entry = hmem_get_free_entry();
    entry.type = hmem_type::mapped;
    entry.address = physical;
    entry.size = entry.allocated = size;
    *address = physical;
    return 0;
}

int dg_hmem_free(uint64_t address) {
    dg_hmem_entry_t* const entry = used_entry(address);
    if (!entry) return device::invalid_parameters;

    if (entry->type != hmem_type::mapped && !host::current().memory.give(device::host_memory(address, 1).data()))
        return -1;
    *entry = {};
    return 0;
}

int dg_hmem_read(uint64_t address, uint32_t width, uint32_t* value) {
    const std::span<uint8_t> bytes = device::host_memory(address / width * width, width);
    if (bytes.empty()) return device::invalid_parameters;

    *value = 0;
    std::memcpy(value, bytes.data(), width);
    return 0;
}

int dg_hmem_write(uint64_t address, uint32_t width, uint32_t value) {
    const std::span<uint8_t> bytes = device::host_memory(address / width * width, width);
    if (bytes.empty()) return device::invalid_parameters;

    std::memcpy(bytes.data(), &value, width);
    return 0;
}

int dg_hmem_fill(uint64_t address, uint32_t size, uint32_t value) {
    const std::span<uint8_t> bytes = device::host_memory((address + 3) / 4 * 4, size / 4 * 4);
    if (bytes.size() != size / 4 * 4) return device::invalid_parameters;

    for (size_t i = 0; i < bytes.size(); i += 4) std::memcpy(&bytes[i], &value, 4);
    return 0;
}

int dg_hmem_fill_increment(uint64_t address, uint32_t size) {
    const std::span<uint8_t> bytes = device::host_memory(address, size);
    if (bytes.size() != size) return device::invalid_parameters;

    std::iota(bytes.begin(), bytes.end(), uint8_t{0});
    return 0;
}

const dg_hmem_entry_t* dg_hmem_find_entry(uint64_t address) { return used_entry(address); }

std::span<const dg_hmem_entry_t> dg_hmem_entries() { return dg_hmem_tbl; }

std::span<uint8_t> device::host_memory(uint64_t address, uint64_t size) {
    return host::current().memory.at(address, size);
}
