// What a driver instance takes is given back in the opposite order: at the unload, or after a step that failed.
#pragma once
#include <cstddef>
#include <cstdint>
#include <functional>
#include <span>
#include <vector>

struct lm_device;

struct lm_resource_desc_t {
    enum { resource, lent, setup_marker, found_marker } kind = resource;
    std::function<void(lm_device& device)> give_back; // not of a marker
};

namespace chip {

void on_release(lm_device& device, std::function<void()> give_back); // a table entry, an interrupt line
void push_marker(lm_device& device); // of the state that the device is in: FOUND or SETUP

// What the adapter uses as well: memory, the id of a ring.
using take_back = std::function<void(lm_device& device)>;
void lend(lm_device& device, take_back work);

// An adapter that didn't stop may still use what it was lent since the last marker. Nobody else gets that before STOP,
// which the next load tries again, has succeeded.
struct loan {
    std::function<bool(lm_device& device)> stop;
    std::vector<take_back> lent;
};
void leave_lent(lm_device& device, std::function<bool(lm_device& device)> stop);
void take_back_lent(lm_device& device);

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
