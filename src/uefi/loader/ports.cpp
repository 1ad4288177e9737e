#include "uefi/loader/ports.h"
#include "uefi/loader/console.h"
#include "uefi/loader/drivers.h"
#include "uefi/loader/loader.h"
#include <algorithm>

namespace uefi::ports {

namespace {

std::span<EFI_HANDLE> handles;

// Returns the port with this number, or null. The firmware may use the port for its console, whose texts and keys would
// mix with the program's bytes. So the console's driver has to leave the port first.
EFI_SERIAL_IO_PROTOCOL* find(uint64_t port) {
    static EFI_HANDLE refused = nullptr; // the port that the console's driver doesn't leave
    if (port >= static_cast<uint64_t>(count()) || handles[port] == refused) return nullptr;
    constexpr EFI_GUID kind = EFI_SERIAL_IO_PROTOCOL_GUID;
    if (take_device(handles[port], kind, "Disconnecting the firmware's console from the serial port.\n"))
        return find_interface<EFI_SERIAL_IO_PROTOCOL>(handles[port], kind);
    refused = handles[port];
    firmware.boot->ConnectController(refused, nullptr, nullptr, TRUE); // so that the console works again
    print("The console doesn't leave the serial port, so the tool can't use this port.\n"
          "Switch off the console's redirection to the port in the computer's setup.\n");
    return nullptr;
}

}

int64_t count() {
    if (handles.empty()) handles = find_handles(EFI_SERIAL_IO_PROTOCOL_GUID);
    return static_cast<int64_t>(handles.size());
}

int64_t speed(uint64_t port) {
    if (port >= static_cast<uint64_t>(count())) return -ENODEV;
    const auto* const io = find_interface<EFI_SERIAL_IO_PROTOCOL>(handles[port], EFI_SERIAL_IO_PROTOCOL_GUID);
    return static_cast<int64_t>(io->Mode->BaudRate);
}

int64_t write(uint64_t port, const uint8_t* bytes, uint64_t size) {
    auto* const io = find(port);
    if (!io) return -ENODEV;
    uint64_t done = 0;
    while (done < size) {
        uint8_t part[64];
        const UINTN wanted = std::min(size - done, sizeof part);
        UINTN accepted = wanted;
        std::copy_n(bytes + done, wanted, part);
        io->Write(io, &accepted, part);
        done += accepted;
        if (accepted < wanted) break;
    }
    return static_cast<int64_t>(done);
}

int64_t read(uint64_t port, uint8_t* bytes, uint64_t size) {
    auto* const io = find(port);
    if (!io) return -ENODEV;
    uint64_t done = 0;
    for (; done < size; ++done) { // one by one, because the firmware waits until it has all bytes
        UINT32 state = 0;
        UINTN count = 1;
        uint8_t byte;
        io->GetControl(io, &state);
        if ((state & EFI_SERIAL_INPUT_BUFFER_EMPTY) || io->Read(io, &count, &byte) != EFI_SUCCESS) break;
        bytes[done] = byte;
    }
    return static_cast<int64_t>(done);
}

void close() {
    if (!handles.empty()) firmware.boot->FreePool(handles.data());
}

}
