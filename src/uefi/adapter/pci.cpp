#include "uefi/adapter/pci.h"
#include "adapter/config_space.h"
#include "uefi/adapter/work.h"
#include <algorithm>
#include <cstring>
#include <deque>
extern "C" {
#include <efipciio.h>
}

namespace uefi {

namespace {

using platform::Location;
using Width = EFI_PCI_IO_PROTOCOL_WIDTH;

// A range of addresses or buses, in the form in which ACPI describes it.
struct [[gnu::packed]] Range {
    enum Kind : uint8_t { memory = 0, buses = 2 };

    uint8_t start = 0x8A;
    uint16_t length = sizeof(Range) - 3;
    Kind kind;
    uint8_t flags = 0, details = 0;
    uint64_t granularity = 0, first, last, translation = 0, size = last - first + 1;
};

// A PCI function. The firmware's interface comes first, so a pointer to it also points to the whole structure.
struct Function {
    EFI_PCI_IO_PROTOCOL io;
    platform::PciFunction* function;
    Location place;
};

adapter::Slots* slots;
std::deque<Function> functions;                      // with those that have no handle
std::deque<EFI_PCI_ROOT_BRIDGE_IO_PROTOCOL> bridges; // one for each segment

Function& self(EFI_PCI_IO_PROTOCOL* io) { return *reinterpret_cast<Function*>(io); }

// Calls ACCESS COUNT times, each time for 1, 2, 4 or 8 bytes of BUFFER. A read replaces these bytes. CODE defines how
// many bytes, and what advances after each access: PLACE and BUFFER, or only one of them.
template <class Access> EFI_STATUS repeat(Width code, uint64_t place, UINTN count, void* buffer, Access access) {
    enum { both, only_buffer, only_place };
    if (code >= EfiPciIoWidthMaximum || !buffer) return EFI_INVALID_PARAMETER;

    const int width = 1 << code % 4, moves = code / 4;
    for (auto* bytes = static_cast<char*>(buffer); count > 0; --count) {
        uint64_t value = 0;
        std::memcpy(&value, bytes, static_cast<size_t>(width));
        if (access(place, width, value) != 0) return EFI_DEVICE_ERROR;
        std::memcpy(bytes, &value, static_cast<size_t>(width));
        if (moves != only_buffer) place += static_cast<uint64_t>(width);
        if (moves != only_place) bytes += width;
    }
    return EFI_SUCCESS;
}

int access_config(platform::PciFunction& function, uint64_t offset, int width, uint64_t& value, bool writes) {
    auto word = static_cast<uint32_t>(value);
    const auto place = static_cast<uint32_t>(offset);
    const int status = writes ? function.config_write(place, width, word) : function.config_read(place, width, word);
    if (!writes) value = word;
    return status;
}

// The PCI I/O protocol

template <bool writes>
EFI_STATUS EFIAPI function_config(EFI_PCI_IO_PROTOCOL* io, Width code, UINT32 offset, UINTN count, void* buffer) {
    Work work;
    return repeat(code, offset, count, buffer, [io](uint64_t place, int width, uint64_t& value) {
        return access_config(*self(io).function, place, width, value, writes);
    });
}

template <bool writes>
EFI_STATUS EFIAPI function_memory(EFI_PCI_IO_PROTOCOL* io, Width code, UINT8 bar, UINT64 offset, UINTN count,
                                  void* buffer) {
    Work work;
    return repeat(code, offset, count, buffer, [io, bar](uint64_t place, int width, uint64_t& value) {
        platform::PciFunction& function = *self(io).function;
        return writes ? function.bar_write(bar, place, width, value) : function.bar_read(bar, place, width, value);
    });
}

EFI_STATUS EFIAPI get_location(EFI_PCI_IO_PROTOCOL* io, UINTN* segment, UINTN* bus, UINTN* device, UINTN* function) {
    const Location& place = self(io).place;
    *segment = place.segment;
    *bus = place.bus;
    *device = place.device;
    *function = place.function;
    return EFI_SUCCESS;
}

// The root bridge I/O protocol

template <bool writes>
EFI_STATUS EFIAPI bridge_config(EFI_PCI_ROOT_BRIDGE_IO_PROTOCOL* io, Width code, UINT64 address, UINTN count,
                                void* buffer) {
    const auto part = [address](int shift) { return static_cast<uint8_t>(address >> shift); };
    const Location place = {static_cast<uint16_t>(io->SegmentNumber), part(24), part(16), part(8)};
    Work work;
    const auto found = std::ranges::find(functions, place, &Function::place);
    const uint64_t extended = address >> 32;
    return repeat(code, extended ? extended : part(0), count, buffer, [=](uint64_t offset, int width, uint64_t& value) {
        if (found != functions.end()) return access_config(*found->function, offset, width, value, writes);
        if (!writes) value = ~uint64_t{0};
        return 0;
    });
}

template <bool writes>
EFI_STATUS EFIAPI bridge_memory(EFI_PCI_ROOT_BRIDGE_IO_PROTOCOL*, Width code, UINT64 address, UINTN count,
                                void* buffer) {
    Work work;
    return repeat(code, address, count, buffer, [](uint64_t place, int width, uint64_t& value) {
        slots->access_memory(place, width, value, writes);
        return 0;
    });
}

EFI_STATUS EFIAPI get_configuration(EFI_PCI_ROOT_BRIDGE_IO_PROTOCOL*, void** resources) {
    static struct [[gnu::packed]] {
        Range buses = {.kind = Range::buses, .first = 0, .last = 0xFF};
        Range memory = {.kind = Range::memory, .granularity = 32, .first = adapter::first_address, .last = 0xFFFFFFFF};
        uint16_t end = 0x79;
    } ranges;
    *resources = &ranges;
    return EFI_SUCCESS;
}

EFI_STATUS EFIAPI get_bridge_attributes(EFI_PCI_ROOT_BRIDGE_IO_PROTOCOL*, UINT64* supported, UINT64* present) {
    if (supported) *supported = 0;
    if (present) *present = 0;
    return EFI_SUCCESS;
}

// What the PCI I/O protocol and the root bridge I/O protocol have in common. The simulated adapters use the processor's
// addresses and reach all memory, so map() has nothing to do.

template <class Io, class Operation>
EFI_STATUS EFIAPI map(Io*, Operation, void* memory, UINTN*, EFI_PHYSICAL_ADDRESS* address, void** mapping) {
    *address = reinterpret_cast<EFI_PHYSICAL_ADDRESS>(memory);
    *mapping = memory;
    return EFI_SUCCESS;
}

template <class Io> EFI_STATUS EFIAPI unmap(Io*, void*) { return EFI_SUCCESS; }

template <class Io> EFI_STATUS EFIAPI flush(Io*) { return EFI_SUCCESS; }

template <class Io>
EFI_STATUS EFIAPI allocate(Io*, EFI_ALLOCATE_TYPE, EFI_MEMORY_TYPE type, UINTN pages, void** memory, UINT64) {
    EFI_PHYSICAL_ADDRESS address = 0xFFFFFFFF; // a program that can use higher addresses has to ask for them
    const EFI_STATUS status = firmware().boot->AllocatePages(AllocateMaxAddress, type, pages, &address);
    if (status == EFI_SUCCESS) *memory = reinterpret_cast<void*>(address);
    return status;
}

template <class Io> EFI_STATUS EFIAPI free(Io*, UINTN pages, void* memory) {
    return firmware().boot->FreePages(reinterpret_cast<EFI_PHYSICAL_ADDRESS>(memory), pages);
}

// Fills in the functions that work in the same way for a PCI function and for a root bridge.
template <class Io> void fill_in(Io& io) {
    io.PollMem = io.PollIo = refuse;
    io.Io = {refuse, refuse};
    io.CopyMem = refuse;
    io.Map = map;
    io.Unmap = unmap;
    io.AllocateBuffer = allocate;
    io.FreeBuffer = free;
    io.Flush = flush;
}

void add_bridge(uint16_t segment) {
    EFI_PCI_ROOT_BRIDGE_IO_PROTOCOL& added = bridges.emplace_back();
    fill_in(added);
    added.Mem = {bridge_memory<false>, bridge_memory<true>};
    added.Pci = {bridge_config<false>, bridge_config<true>};
    added.GetAttributes = get_bridge_attributes;
    added.SetAttributes = refuse;
    added.Configuration = get_configuration;
    added.SegmentNumber = segment;
    install(EFI_PCI_ROOT_BRIDGE_IO_PROTOCOL_GUID, added);
}

void add_function(platform::PciFunction& function, Location place) {
    Function& added = functions.emplace_back(Function{.function = &function, .place = place});
    uint32_t vendor = 0;
    if (function.config_read(pci_cfg::vendor_id, 2, vendor) != 0 || vendor == pci_cfg::nobody) return;

    fill_in(added.io);
    added.io.Mem = {function_memory<false>, function_memory<true>};
    added.io.Pci = {function_config<false>, function_config<true>};
    added.io.GetLocation = get_location;
    added.io.Attributes = refuse;
    added.io.GetBarAttributes = refuse;
    added.io.SetBarAttributes = refuse;
    install(EFI_PCI_IO_PROTOCOL_GUID, added.io);
}

// Returns the number after the computer's last PCI segment. The segments of the simulated adapters begin there.
uint16_t free_segment() {
    EFI_GUID kind = EFI_PCI_ROOT_BRIDGE_IO_PROTOCOL_GUID;
    UINTN count = 0;
    EFI_HANDLE* handles = nullptr;
    call_firmware(firmware().boot->LocateHandleBuffer, ByProtocol, &kind, nullptr, &count, &handles);
    uint32_t result = 0;
    for (const EFI_HANDLE handle : std::span(handles, count)) {
        EFI_PCI_ROOT_BRIDGE_IO_PROTOCOL* bridge;
        call_firmware(firmware().boot->HandleProtocol, handle, &kind, reinterpret_cast<void**>(&bridge));
        result = std::max(result, bridge->SegmentNumber + 1);
    }
    if (handles) call_firmware(firmware().boot->FreePool, handles);
    return static_cast<uint16_t>(result);
}

}

void show_functions(const adapter::Functions& simulated, adapter::Slots& all) {
    slots = &all;
    const uint16_t first_segment = free_segment();
    for (const auto& function : simulated) {
        Location place = function->location();
        place.segment = static_cast<uint16_t>(place.segment + first_segment);
        if (std::ranges::find(bridges, place.segment, &EFI_PCI_ROOT_BRIDGE_IO_PROTOCOL::SegmentNumber) == bridges.end())
            add_bridge(place.segment);
        add_function(*function, place);
    }
}

}
