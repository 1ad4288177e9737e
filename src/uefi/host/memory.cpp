#include "uefi/host/memory.h"
#include "platform/heap.h"
#include "uefi/calls.h"

// Takes one piece for all blocks, because the firmware has to map each piece for each adapter. If the computer has no
// free piece of the usual size, tries smaller sizes.
std::unique_ptr<platform::Memory> platform::allocate_dma() {
    constexpr uint64_t usual = 512 << 20, least = 16 << 20;
    for (uefi::DmaMemory memory = {.size = usual}; memory.size >= least; memory.size /= 2) {
        if (uefi::ask(uefi::call::allocate_dma, &memory) != 0) continue;
        const std::span room(reinterpret_cast<uint8_t*>(memory.program), memory.size);
        return std::make_unique<Arena>(room, memory.adapter);
    }
    out_of_memory();
}
