// Buffers in the host's memory that have a name, for the command `hmem` and for scripts. Adapters can read and write
// them.
#pragma once
#include <cstddef>
#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <tcl.h>

enum class hmem_type { free, virt, phys, mapped };
constexpr size_t hmem_name_size = 30;

// A buffer. Its address is the one that adapters use.
struct dg_hmem_entry_t {
    hmem_type type = hmem_type::free;
    uint64_t address = 0;
    uint32_t size = 0, allocated = 0;
    std::string name;
};

// Each of these functions returns 0, or a negative status of device/env.h.
int dg_hmem_alloc_mem(uint32_t size, std::string_view name, hmem_type type, uint64_t* address);
int dg_hmem_map(uint64_t physical, uint32_t size, uint64_t* address);
int dg_hmem_free(uint64_t address);
// Read or write one value in a buffer. WIDTH is its size in bytes: 1, 2 or 4. The address is rounded down to a multiple
// of WIDTH.
int dg_hmem_read(uint64_t address, uint32_t width, uint32_t* value);
int dg_hmem_write(uint64_t address, uint32_t width, uint32_t value);
// Fills the memory with copies of the 32-bit number VALUE. The address is rounded up to a multiple of 4, and the size
// is rounded down.
int dg_hmem_fill(uint64_t address, uint32_t size, uint32_t value);
int dg_hmem_fill_increment(uint64_t address, uint32_t size); // writes the bytes 0, 1, 2 and so on

const dg_hmem_entry_t* dg_hmem_find_entry(uint64_t address); // null if no buffer begins at ADDRESS
std::span<const dg_hmem_entry_t> dg_hmem_entries();          // includes unused entries, whose type is `free`

// Reads an address of the host's memory from a command's argument: one integer, or the list {low high} of its two
// halves. Returns TCL_OK, or TCL_ERROR with a message as the result.
int hmem_addr_get(Tcl_Interp* interp, Tcl_Obj* word, uint64_t* address);

namespace device {

// Returns the SIZE bytes of host memory at ADDRESS, or an empty span if the tool doesn't share all of them with
// adapters.
std::span<uint8_t> host_memory(uint64_t address, uint64_t size);

}
