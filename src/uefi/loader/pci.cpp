// PCI functions, their drivers, and memory for DMA.
#include "uefi/loader/loader.h"
#include <algorithm>
#include <bit>

namespace uefi::pci {

namespace {

using platform::Location;

struct Function {
    Location place;
    EFI_HANDLE handle;
    EFI_PCI_IO_PROTOCOL* io;
    bool freed; // the firmware's driver was disconnected
};

struct DmaBlock {
    EFI_PCI_ROOT_BRIDGE_IO_PROTOCOL* owner;
    void* address;
    uint64_t pages;
};

std::span<Function> functions; // in the firmware's memory
std::span<EFI_HANDLE> bridges;
DmaBlock blocks[8] = {};

// Returns all handles that have an interface of this kind.
std::span<EFI_HANDLE> find_handles(EFI_GUID kind) {
    UINTN count = 0;
    EFI_HANDLE* handles = nullptr;
    const EFI_STATUS status = firmware.boot->LocateHandleBuffer(ByProtocol, &kind, nullptr, &count, &handles);
    return status == EFI_SUCCESS ? std::span(handles, count) : std::span<EFI_HANDLE>();
}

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
        functions[i] = {place, handles[i], io, false};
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

// Returns the root bridge of this segment, or null. If BUS isn't -1, it must be behind this bridge.
EFI_PCI_ROOT_BRIDGE_IO_PROTOCOL* find_bridge(uint16_t segment, int bus) {
    static_cast<void>(bus);
    if (bridges.empty()) bridges = find_handles(EFI_PCI_ROOT_BRIDGE_IO_PROTOCOL_GUID);
    for (const EFI_HANDLE handle : bridges) {
        auto* const io = find_interface<EFI_PCI_ROOT_BRIDGE_IO_PROTOCOL>(handle, EFI_PCI_ROOT_BRIDGE_IO_PROTOCOL_GUID);
        if (io->SegmentNumber == segment) return io;
    }
    return nullptr;
}

auto width_code(const PciAccess& access) { // 0 to 3 for 1, 2, 4 and 8 bytes
    return static_cast<EFI_PCI_IO_PROTOCOL_WIDTH>(std::countr_zero(access.width));
}

}

int64_t list(Location* places, uint64_t most) {
    find_functions();
    for (size_t i = 0; i < std::min(most, functions.size()); ++i) places[i] = functions[i].place;
    return static_cast<int64_t>(functions.size());
}

int64_t access_config(PciAccess& access) {
    uint64_t value = access.value;
    EFI_STATUS status = EFI_NOT_FOUND;
    if (const Function* const function = find(access.place)) {
        const auto& space = function->io->Pci;
        status = (access.writes ? space.Write : space.Read)(function->io, width_code(access),
                                                            static_cast<UINT32>(access.offset), 1, &value);
    } else if (auto* const bridge = find_bridge(access.place.segment, access.place.bus)) {
        const uint64_t address = access.offset << 32 | uint64_t{access.place.bus} << 24 |
                                 uint64_t{access.place.device} << 16 | uint64_t{access.place.function} << 8;
        status = (access.writes ? bridge->Pci.Write : bridge->Pci.Read)(bridge, width_code(access), address, 1, &value);
    }
    if (!access.writes) access.value = value;
    return error_code(status);
}

int64_t access_bar(PciAccess& access) {
    const Function* const function = find(access.place);
    if (!function) return -ENODEV;
    uint64_t value = access.value;
    const auto& space = function->io->Mem;
    const EFI_STATUS status = (access.writes ? space.Write : space.Read)(function->io, width_code(access), access.bar,
                                                                         access.offset, 1, &value);
    if (!access.writes) access.value = value;
    return error_code(status);
}

int64_t access_memory(PciAccess& access) {
    auto* const bridge = find_bridge(access.place.segment, -1);
    if (!bridge) return -ENODEV;
    uint64_t value = access.value;
    const auto& space = bridge->Mem;
    const EFI_STATUS status =
        (access.writes ? space.Write : space.Read)(bridge, width_code(access), access.offset, 1, &value);
    if (!access.writes) access.value = value;
    return error_code(status);
}

int64_t free_functions(const Location*, uint64_t) { return 0; }

int64_t allocate_dma(DmaMemory& memory) {
    auto* const block = std::ranges::find(blocks, nullptr, &DmaBlock::owner);
    auto* const bridge = find_bridge(0, -1);
    if (block == std::end(blocks) || !bridge) return -ENODEV;
    const uint64_t pages = (memory.size + page_size - 1) / page_size;
    void* address = nullptr;
    const EFI_STATUS status = bridge->AllocateBuffer(bridge, AllocateAnyPages, EfiBootServicesData, pages, &address, 0);
    if (status != EFI_SUCCESS) return error_code(status);
    *block = {bridge, address, pages};
    memory.adapter = reinterpret_cast<uint64_t>(address);
    const int64_t program = add_memory(memory.size, memory.adapter);
    memory.program = static_cast<uint64_t>(program);
    return program < 0 && program > -4096 ? program : 0;
}

void free_all() {
    for (const DmaBlock& block : blocks) {
        if (block.owner) block.owner->FreeBuffer(block.owner, block.pages, block.address);
    }
    if (!functions.empty()) firmware.boot->FreePool(functions.data());
    if (!bridges.empty()) firmware.boot->FreePool(bridges.data());
}

}
