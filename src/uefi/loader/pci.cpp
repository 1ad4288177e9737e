#include "uefi/loader/pci.h"
#include "uefi/loader/drivers.h"
#include "uefi/loader/loader.h"
#include "uefi/loader/memory.h"
#include <algorithm>
#include <bit>

namespace uefi::pci {

namespace {

using platform::Location;
using Bridge = EFI_PCI_ROOT_BRIDGE_IO_PROTOCOL;

struct Function {
    Location place;
    EFI_HANDLE handle;
    EFI_PCI_IO_PROTOCOL* io;
    void* mapping; // of the memory for DMA, or null
};

std::span<Function> functions;
std::span<EFI_HANDLE> bridges;

constexpr uint64_t command_register = 4, bus_master = 4;
Location bus_masters[256];
size_t masters = 0;

struct { // the memory for DMA
    Bridge* owner;
    void* address;
    UINTN size;
} dma;

void find_functions() {
    if (!functions.empty()) return;
    const auto handles = find_handles(EFI_PCI_IO_PROTOCOL_GUID);
    void* memory = nullptr;
    if (handles.empty() || firmware.boot->AllocatePool(EfiLoaderData, handles.size() * sizeof(Function), &memory))
        return;
    functions = {static_cast<Function*>(memory), handles.size()};
    for (size_t i = 0; i < handles.size(); ++i) {
        auto* const io = find_interface<EFI_PCI_IO_PROTOCOL>(handles[i], EFI_PCI_IO_PROTOCOL_GUID);
        UINTN segment = 0, bus = 0, device = 0, function = 0;
        io->GetLocation(io, &segment, &bus, &device, &function);
        const Location place = {static_cast<uint16_t>(segment), static_cast<uint8_t>(bus), static_cast<uint8_t>(device),
                                static_cast<uint8_t>(function)};
        functions[i] = {place, handles[i], io, nullptr};
    }
    firmware.boot->FreePool(handles.data());
}

Function* find(const Location& place) {
    static Function* last = nullptr; // most accesses are to the same function as the access before
    if (last && last->place == place) return last;
    find_functions();
    const auto found = std::ranges::find(functions, place, &Function::place);
    if (found == functions.end()) return nullptr;
    last = &*found;
    return last;
}

// Calls ACCESS_ONE for each root bridge of this segment, until one call succeeds.
EFI_STATUS access_through_bridge(uint16_t segment, auto access_one) {
    if (bridges.empty()) bridges = find_handles(EFI_PCI_ROOT_BRIDGE_IO_PROTOCOL_GUID);
    EFI_STATUS status = EFI_NOT_FOUND;
    for (const EFI_HANDLE handle : bridges) {
        auto* const bridge = find_interface<Bridge>(handle, EFI_PCI_ROOT_BRIDGE_IO_PROTOCOL_GUID);
        if (bridge->SegmentNumber == segment) status = access_one(bridge);
        if (status == EFI_SUCCESS) break;
    }
    return status;
}

// Reads or writes a register with the firmware's function SPACE.Read or SPACE.Write. PLACE are the arguments that tell
// this function which register is meant.
EFI_STATUS carry_out(PciAccess& access, auto* io, const auto& space, auto... place) {
    const auto width = static_cast<EFI_PCI_IO_PROTOCOL_WIDTH>(std::countr_zero(access.width)); // 0 for 1 byte, 3 for 8
    uint64_t value = access.writes ? access.value : 0;
    const EFI_STATUS status = (access.writes ? space.Write : space.Read)(io, width, place..., 1, &value);
    access.value = value;
    return status;
}

// Remembers the PCI functions for which the program switches DMA on. When the program ends, their DMA must stop.
void watch_bus_masters(const PciAccess& access) {
    if (!access.writes || access.offset != command_register || !(access.value & bus_master)) return;
    const std::span known(bus_masters, masters);
    const bool is_new = std::ranges::find(known, access.place) == known.end();
    if (is_new && masters < std::size(bus_masters)) bus_masters[masters++] = access.place;
}

void stop_bus_masters() {
    for (const Location& place : std::span(bus_masters, masters)) {
        PciAccess command{.place = place, .width = 2, .offset = command_register};
        if (access_config(command) != 0 || command.value == 0xFFFF || !(command.value & bus_master)) continue;
        command.value &= ~uint64_t{bus_master};
        command.writes = true;
        access_config(command);
    }
}

// Lets a PCI function reach the memory for DMA. Returns false if it can't, or needs other addresses than the rest.
bool map_dma(Function& function) {
    if (function.mapping || !dma.owner) return true;
    UINTN size = dma.size;
    EFI_PHYSICAL_ADDRESS address = 0;
    const EFI_STATUS status = function.io->Map(function.io, EfiPciIoOperationBusMasterCommonBuffer, dma.address, &size,
                                               &address, &function.mapping);
    if (status == EFI_SUCCESS && size == dma.size && address == reinterpret_cast<uint64_t>(dma.address)) return true;
    if (status == EFI_SUCCESS) function.io->Unmap(function.io, function.mapping);
    function.mapping = nullptr;
    return false;
}

}

int64_t list_functions(Location* places, uint64_t most) {
    find_functions();
    for (size_t i = 0; i < std::min(most, functions.size()); ++i) places[i] = functions[i].place;
    return static_cast<int64_t>(functions.size());
}

int64_t access_config(PciAccess& access) {
    watch_bus_masters(access);
    const auto [segment, bus, device, number] = access.place;
    if (const Function* const function = find(access.place))
        return error_code(carry_out(access, function->io, function->io->Pci, static_cast<UINT32>(access.offset)));
    const uint64_t address = access.offset << 32 | uint64_t{bus} << 24 | uint64_t{device} << 16 | uint64_t{number} << 8;
    return error_code(access_through_bridge(
        segment, [&](Bridge* bridge) { return carry_out(access, bridge, bridge->Pci, address); }));
}

int64_t access_bar(PciAccess& access) {
    const Function* const function = find(access.place);
    if (!function) return -ENODEV;
    return error_code(carry_out(access, function->io, function->io->Mem, access.bar, access.offset));
}

int64_t access_memory(PciAccess& access) {
    return error_code(access_through_bridge(
        access.place.segment, [&](Bridge* bridge) { return carry_out(access, bridge, bridge->Mem, access.offset); }));
}

int64_t free_functions(const Location* places, uint64_t count) {
    int64_t result = 0;
    for (const Location& place : std::span(places, count)) {
        Function* const function = find(place);
        if (!function) continue;
        const bool released = take_device(function->handle, EFI_PCI_IO_PROTOCOL_GUID,
                                          "Disconnecting the firmware's own driver from the adapter.\n");
        if (!map_dma(*function)) result = -ENXIO;
        if (!released && result == 0) result = -EBUSY;
    }
    return result;
}

int64_t allocate_dma(DmaMemory& memory) {
    if (dma.owner) return -EBUSY;
    const uint64_t pages = (memory.size + page_size - 1) / page_size;
    void* address = nullptr;
    const EFI_STATUS status = access_through_bridge(0, [&](Bridge* bridge) {
        dma.owner = bridge;
        return bridge->AllocateBuffer(bridge, AllocateAnyPages, EfiBootServicesData, pages, &address, 0);
    });
    if (status != EFI_SUCCESS) {
        dma.owner = nullptr;
        return error_code(status);
    }
    dma.address = address;
    dma.size = pages * page_size;
    memory.adapter = reinterpret_cast<uint64_t>(address);
    const int64_t program = show_memory(memory.adapter, dma.size);
    memory.program = static_cast<uint64_t>(program);
    return program == -ENOMEM ? -ENOMEM : 0;
}

void close() {
    stop_bus_masters();
    for (const Function& function : functions) {
        if (function.mapping) function.io->Unmap(function.io, function.mapping);
    }
    if (dma.owner) dma.owner->FreeBuffer(dma.owner, dma.size / page_size, dma.address);
    if (!functions.empty()) firmware.boot->FreePool(functions.data());
    if (!bridges.empty()) firmware.boot->FreePool(bridges.data());
}

}
