#include "host/pci.h"
#include "formats/pci_cfg.h"
#include "host/host.h"
#include <algorithm>
#include <tuple>

namespace {

constexpr uint32_t extended_start = 0x100, extended_end = 0x7FF;
constexpr uint32_t sriov_capability = 0x10, last_capability = 0x20;

uint32_t read(platform::PciFunction& io, uint32_t offset, int width) {
    uint32_t value = 0;
    return io.config_read(offset, width, value) == 0 ? value : 0;
}

bool read_record(platform::PciFunction& io, pci_dev_rec_t& record) {
    uint32_t vendor = 0;
    if (io.config_read(pci_cfg::vendor_id, 2, vendor) != 0 || vendor == pci_cfg::nobody) return false;

    const uint32_t class_word = read(io, pci_cfg::revision, 4), header_word = read(io, pci_cfg::cache_line_size, 4);
    record.vendor_id = static_cast<uint16_t>(vendor);
    record.device_id = static_cast<uint16_t>(read(io, pci_cfg::device_id, 2));
    record.class_code = class_word >> 8;
    record.revision = static_cast<uint8_t>(class_word);
    record.cache_line_size = static_cast<uint8_t>(header_word);
    record.header_flag = header_word >> 8 != 0;
    for (uint32_t i = 0; i < std::size(record.bar); ++i) record.bar[i] = read(io, pci_cfg::bars + 4 * i, 4);
    record.subsystem_vendor_id = static_cast<uint16_t>(read(io, pci_cfg::subsystem_vendor_id, 2));
    record.subsystem_id = static_cast<uint16_t>(read(io, pci_cfg::subsystem_id, 2));
    record.interrupt_line = static_cast<uint8_t>(read(io, pci_cfg::interrupt_line, 2));
    record.location = io.location();
    record.io = &io;
    return true;
}

// Writes only the 16 bits of the command register, because a write to the status register above it would clear recorded
// errors.
void switch_on(platform::PciFunction& io) {
    uint32_t command = 0;
    if (io.config_read(pci_cfg::command, 2, command) != 0) return;
    io.config_write(pci_cfg::command, 2, command | pci_cfg::memory_space | pci_cfg::bus_master);
}

}

std::vector<pci_dev_rec_t> os_if_pci_scan(uint16_t vendor) {
    std::vector<pci_dev_rec_t> records;
    for (const auto& io : host::current().functions) {
        pci_dev_rec_t record = {};
        if (!read_record(*io, record)) continue;

        if (record.vendor_id == vendor) switch_on(*io);
        records.push_back(record);
    }

    // PCI functions of different segments can have the same numbers. They stay in the order in which the host lists
    // them.
    std::ranges::stable_sort(records, {}, [](const pci_dev_rec_t& record) {
        const platform::Location& at = record.location;
        return std::tuple(at.bus, at.device, at.function);
    });
    return records;
}

int os_if_pci_find_sriov_cap(platform::PciFunction& io) {
    // a limit, because a damaged list may lead back into itself
    constexpr int most_capabilities = (extended_end - extended_start) / 4;

    uint32_t offset = extended_start;
    for (int i = 0; i < most_capabilities && offset != 0 && offset < extended_end; ++i) {
        uint32_t header = 0;
        if (io.config_read(offset, 4, header) != 0) return -3;

        const uint32_t id = header & 0xFF;
        if (id == sriov_capability) return static_cast<int>(offset);
        if (id >= last_capability) return 0;
        offset = header >> 20;
    }
    return 0;
}

namespace host {

platform::PciFunction* pci_function(platform::Location location) {
    for (const auto& io : current().functions) {
        if (io->location() == location) return io.get();
    }
    return nullptr;
}

platform::PciFunction* virtual_function(platform::Location location, const std::array<uint64_t, 3>& bars) {
    platform::Host& host = current();
    if (host.reach_vf) {
        std::erase_if(host.functions, [&](const auto& io) { return io->location() == location; });
        if (auto added = host.reach_vf(location, bars)) host.functions.push_back(std::move(added));
    }
    return pci_function(location);
}

}
