#pragma once
#include "platform/platform.h"

struct pci_dev_rec_t {
    uint16_t vendor_id, device_id, subsystem_vendor_id, subsystem_id;
    uint32_t class_code;
    uint8_t revision, cache_line_size;
    bool header_flag; // whether the latency timer, the header type or the self-test register isn't 0
    uint32_t bar[6];  // the base address registers, as they were read at 0x10 to 0x24
    uint8_t interrupt_line;
    platform::Location location;
    platform::PciFunction* io;
};

// Returns every PCI function that responds, in the order of bus, device and function. In those of VENDOR it also
// enables memory access and DMA (bus mastering).
std::vector<pci_dev_rec_t> os_if_pci_scan(uint16_t vendor);

// Returns the offset of the SR-IOV capability in the configuration space, 0 if there is none, or -3 if the PCI function
// doesn't respond.
int os_if_pci_find_sriov_cap(platform::PciFunction& io);

namespace host {

platform::PciFunction* pci_function(platform::Location location); // null if there is no function at this place

// Returns the virtual function at this place, or null if the host can't reach it. BARS are the addresses of its memory.
// A pointer that this function has returned before for the same place becomes invalid.
platform::PciFunction* virtual_function(platform::Location location, const std::array<uint64_t, 3>& bars);

}
