// What a driver instance takes is given back in the opposite order: at the unload, or after a step that failed.
#pragma once
#include <cstddef>
#include <cstdint>
#include <functional>
#include <span>
#include <vector>

struct lm_device;

struct lm_resource_desc_t {
    enum { resource, memory, setup_marker, found_marker } kind = resource;
    std::function<void()> give_back; // not of a marker
};

namespace chip {

void on_release(lm_device& device, std::function<void()> give_back); // an id, a table entry, an interrupt line
void push_marker(lm_device& device); // of the state that the device is in: FOUND or SETUP

// The adapter may still write to what it was given since the last marker: that is never given back.
void leave_memory(lm_device& device);

}

// Down to the marker of the device's state; in any state without one, everything.
void um_util_free_resources(lm_device& device);

// Zeroed memory that the adapter reaches, at the same address; empty, with a message, when there is none.
std::span<uint8_t> mm_alloc_phys_mem_align_imp(lm_device& device, uint64_t size, size_t align);
inline std::span<uint8_t> mm_alloc_phys_mem_imp(lm_device& device, uint64_t size) {
    return mm_alloc_phys_mem_align_imp(device, size, 4096);
}

namespace chip {

inline uint64_t physical(const void* memory) { return reinterpret_cast<uintptr_t>(memory); }

}
