// Named buffers in the host's memory, for `hmem` and the scripts.
#pragma once
#include <cstddef>
#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <tcl.h>

enum class hmem_type { free, virt, phys, mapped };
constexpr size_t hmem_name_size = 30;

// An adapter reaches a buffer at the same address as the tool.
struct dg_hmem_entry_t {
    hmem_type type = hmem_type::free;
    uint64_t address = 0;
    uint32_t size = 0, allocated = 0;
    std::string name;
};

// Each answers 0 or a status code of the device layer.
int dg_hmem_alloc_mem(uint32_t size, std::string_view name, hmem_type type, uint64_t* address);
int dg_hmem_map(uint64_t physical, uint32_t size, uint64_t* address);
int dg_hmem_free(uint64_t address);
int dg_hmem_read(uint64_t address, uint32_t width, uint32_t* value); // 1, 2 or 4 bytes, aligned down
int dg_hmem_write(uint64_t address, uint32_t width, uint32_t value);
int dg_hmem_fill(uint64_t address, uint32_t size, uint32_t value); // whole dwords, aligned up
int dg_hmem_fill_increment(uint64_t address, uint32_t size);       // bytes 0, 1, 2 ...

const dg_hmem_entry_t* dg_hmem_find_entry(uint64_t address); // null: none begins there
std::span<const dg_hmem_entry_t> dg_hmem_entries();          // free ones between them

// A host address as commands take it: one integer, or {low high}.
int hmem_addr_get(Tcl_Interp* interp, Tcl_Obj* word, uint64_t* address);

namespace device {

// Any memory that the tool shares with adapters; empty when part of it isn't.
std::span<uint8_t> host_memory(uint64_t address, uint64_t size);

}
