// The resource stack, lm_device::resources, lists everything that the driver of a PCI function has reserved, for
// example memory, ids of rings and interrupt lines. When the driver is unloaded, or if loading it fails, these
// resources are given back in the opposite order.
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

// Puts a resource on the device's stack of resources. Only the tool uses this resource, for example an interrupt line.
// GIVE_BACK is called when the stack is emptied.
void on_release(lm_device& device, std::function<void()> give_back);
// Puts a marker on the stack, which stands for the device's present state, FOUND or SETUP. In this state,
// um_util_free_resources gives back only what was put on the stack after the marker.
void push_marker(lm_device& device);

// Puts a resource on the device's stack of resources. The adapter uses this resource too, for example memory or the id
// of a ring. WORK is called to give it back.
using take_back = std::function<void(lm_device& device)>;
void lend(lm_device& device, take_back work);

// Memory and ring ids that the adapter may still use, because it didn't stop when the driver was unloaded. Nobody else
// gets them before the adapter has stopped. When the driver is loaded again, STOP is called to stop the adapter. It
// returns true if it succeeds.
struct loan {
    std::function<bool(lm_device& device)> stop;
    std::vector<take_back> lent;
};
// Call this if the adapter doesn't stop. The memory and ring ids that it has used since the last marker are then kept
// for it: um_util_free_resources doesn't give them back. STOP is the function that tries again to stop the adapter.
void leave_lent(lm_device& device, std::function<bool(lm_device& device)> stop);
// Tries again to stop the adapter. If that succeeds, the memory and ring ids that were kept for the adapter are given
// back.
void take_back_lent(lm_device& device);

}

// Gives back what is on the stack, down to the marker for the device's present state. If there is no such marker,
// everything on the stack is given back.
void um_util_free_resources(lm_device& device);

// Returns zeroed memory that the adapter can reach by DMA, at the address that host::dma_address returns. The memory is
// put on the resource stack. If there is no memory, the function writes a message to the trace and returns an empty
// span.
std::span<uint8_t> mm_alloc_phys_mem_align_imp(lm_device& device, uint64_t size, size_t align);
inline std::span<uint8_t> mm_alloc_phys_mem_imp(lm_device& device, uint64_t size) {
    return mm_alloc_phys_mem_align_imp(device, size, 4096);
}
