// The resource stack, lm_device::resources: all that the driver of a function has taken, for example memory, ids of
// rings and interrupt lines. It is given back in the opposite order when the driver is unloaded, or when a step of the
// load fails.
#pragma once
#include <cstddef>
#include <cstdint>
#include <functional>
#include <span>
#include <vector>

struct lm_device;

struct lm_resource_desc_t {
    enum { resource, lent, setup_marker, found_marker } kind = resource;
    std::function<void(lm_device& device)> give_back; // empty if this is a marker
};

namespace chip {

// Puts something on the stack that only the tool uses, for example an interrupt line. GIVE_BACK is called when the
// stack is emptied.
void on_release(lm_device& device, std::function<void()> give_back);
// Marks the present top of the stack with the state of the device, FOUND or SETUP. um_util_free_resources stops there.
void push_marker(lm_device& device);

// Puts something on the stack that the adapter uses too, for example memory or the id of a ring. WORK gives it back.
using take_back = std::function<void(lm_device& device)>;
void lend(lm_device& device, take_back work);

// What an adapter that didn't stop may still use. Nobody else gets it before the adapter has been stopped. The next
// load calls STOP again, which returns true if it succeeds.
struct loan {
    std::function<bool(lm_device& device)> stop;
    std::vector<take_back> lent;
};
// Keeps all that was lent to the adapter since the last marker from being given back. Call this if the adapter didn't
// stop.
void leave_lent(lm_device& device, std::function<bool(lm_device& device)> stop);
// Tries again to stop the adapter. If that succeeds, all that was kept for the adapter is given back.
void take_back_lent(lm_device& device);

}

// Gives back what is on the stack, down to the marker of the device's present state. In a state that has no marker,
// everything is given back.
void um_util_free_resources(lm_device& device);

// Returns zeroed memory that the adapter can reach by DMA, at the same address as the program. The memory is put on the
// resource stack. If there is no memory, this is written to the trace, and the result is empty.
std::span<uint8_t> mm_alloc_phys_mem_align_imp(lm_device& device, uint64_t size, size_t align);
inline std::span<uint8_t> mm_alloc_phys_mem_imp(lm_device& device, uint64_t size) {
    return mm_alloc_phys_mem_align_imp(device, size, 4096);
}
