#include "uefi/loader/drivers.h"
#include "uefi/loader/console.h"
#include "uefi/loader/loader.h"
#include <algorithm>

namespace uefi {

namespace {

EFI_HANDLE taken[64] = {};

// Returns the driver that uses this interface of the device, or null if there is none.
EFI_HANDLE find_driver(EFI_HANDLE device, EFI_GUID kind) {
    EFI_OPEN_PROTOCOL_INFORMATION_ENTRY* users = nullptr;
    UINTN count = 0;
    if (firmware.boot->OpenProtocolInformation(device, &kind, &users, &count) != EFI_SUCCESS) return nullptr;
    const auto is_driver = [](const auto& user) { return (user.Attributes & EFI_OPEN_PROTOCOL_BY_DRIVER) != 0; };
    const auto* const found = std::find_if(users, users + count, is_driver);
    const EFI_HANDLE driver = found == users + count ? nullptr : found->AgentHandle;
    firmware.boot->FreePool(users);
    return driver;
}

}

std::span<EFI_HANDLE> find_handles(EFI_GUID kind) {
    UINTN count = 0;
    EFI_HANDLE* handles = nullptr;
    const EFI_STATUS status = firmware.boot->LocateHandleBuffer(ByProtocol, &kind, nullptr, &count, &handles);
    return status == EFI_SUCCESS ? std::span(handles, count) : std::span<EFI_HANDLE>();
}

bool take_device(EFI_HANDLE device, EFI_GUID kind, std::string_view message) {
    const EFI_HANDLE driver = find_driver(device, kind);
    if (!driver) return true;
    EFI_HANDLE* const place = std::ranges::find(taken, nullptr);
    if (place == std::end(taken)) return false;

    print(message); // before the attempt, because some computers hang then
    // DisconnectController may report an error although it has succeeded, so find_driver() checks the result.
    firmware.boot->DisconnectController(device, driver, nullptr);
    if (find_driver(device, kind)) return false;
    *place = device;
    return true;
}

void return_devices() {
    for (const EFI_HANDLE device : taken) {
        if (device) firmware.boot->ConnectController(device, nullptr, nullptr, TRUE);
    }
}

}
