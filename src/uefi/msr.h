// The model-specific registers (MSRs) of the processor that the loader and a driver change.
#pragma once
#include <cstdint>

namespace uefi::msr {

enum : uint32_t {
    features = 0xC0000080,                 // EFER
    segments_of_syscall = 0xC0000081,      // STAR
    target_of_syscall = 0xC0000082,        // LSTAR
    flags_cleared_by_syscall = 0xC0000084, // FMASK
    thread_data = 0xC0000100,              // the base address of FS
    gs_data = 0xC0000101,                  // the base address of GS
};

inline uint64_t read(uint32_t number) {
    uint32_t low, high;
    asm volatile("rdmsr" : "=a"(low), "=d"(high) : "c"(number));
    return uint64_t{high} << 32 | low;
}

inline void write(uint32_t number, uint64_t value) {
    asm volatile("wrmsr" ::"c"(number), "a"(static_cast<uint32_t>(value)), "d"(static_cast<uint32_t>(value >> 32))
                 : "memory");
}

}
