// The program's memory. It has addresses of its own. The loader can use the program's pointers, but the firmware can't:
// some of its drivers take every pointer for a physical address.
#pragma once
#include <cstdint>

namespace uefi {

constexpr uint64_t page_size = 4096;

bool open_memory();  // must be called first; returns false if it fails
void close_memory(); // frees all memory of the program

// Returns the address of new memory, which is filled with zeros, or -ENOMEM.
int64_t add_memory(uint64_t size);
// Returns an address at which the program finds memory that the firmware has allocated, or -ENOMEM.
int64_t show_memory(uint64_t physical, uint64_t size);
int64_t free_memory(uint64_t address, uint64_t size);
int64_t move_heap_end(uint64_t address); // as the system call brk: returns the heap's end

// While the memory is forbidden, the next instruction of the program causes a page fault.
void forbid_memory(bool forbidden);

// Check an address that the program has passed, and return it as a pointer. If the program has no memory there, these
// functions end the program as after a crash.
void* check_memory(uint64_t address, uint64_t size);
template <class T> T* at(uint64_t address, uint64_t count = 1) {
    uint64_t size = 0;
    if (__builtin_mul_overflow(count, sizeof(T), &size)) size = ~uint64_t{0}; // More than any program has.
    return static_cast<T*>(check_memory(address, size));
}
const char* text_at(uint64_t address); // a text that ends with a zero

}
