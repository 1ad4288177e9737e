// Answers the program's calls for PCI functions and for DMA. They are described in calls.h.
#pragma once
#include "uefi/calls.h"

namespace uefi::pci {

int64_t list_functions(platform::Location* places, uint64_t most);
int64_t access_config(PciAccess& access);
int64_t access_bar(PciAccess& access);
int64_t access_memory(PciAccess& access);
int64_t free_functions(const platform::Location* places, uint64_t count);
int64_t allocate_dma(DmaMemory& memory);
void close(); // stops all DMA of the functions that the program has used, and frees the memory

}
