#pragma once
#include "platform/platform.h"

struct pci_dev_rec_t {
    uint16_t vendor_id, device_id, subsystem_vendor_id, subsystem_id;
    uint32_t class_code;
    uint8_t revision, cache_line_size;
    bool header_flag; // latency timer, header type or self-test isn't 0
    uint32_t bar[6];  // as read at 0x10 to 0x24
    uint8_t interrupt_line;
    platform::Location location;
    platform::PciFunction* io;
};

// Every function that answers, in the order of bus, device and function; switches memory and bus
// mastering on in those of VENDOR.
std::vector<pci_dev_rec_t> os_if_pci_scan(uint16_t vendor);

// The configuration offset of the SR-IOV capability; 0: none, -3: the function doesn't answer.
int os_if_pci_find_sriov_cap(platform::PciFunction& io);

namespace host {

platform::PciFunction* pci_function(platform::Location location); // null: none

}
