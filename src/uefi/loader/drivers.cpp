#include "uefi/loader/drivers.h"
#include "uefi/loader/console.h"
#include "uefi/loader/loader.h"
#include <algorithm>

namespace uefi {

namespace {

EFI_HANDLE taken[64] = {};

using User = EFI_OPEN_PROTOCOL_INFORMATION_ENTRY;

// Calls WORK for each user of this interface of the device.
void for_each_user(EFI_HANDLE device, EFI_GUID kind, auto work) {
    User* users = nullptr;
    UINTN count = 0;
    if (firmware.boot->OpenProtocolInformation(device, &kind, &users, &count) != EFI_SUCCESS) return;
    for (const User& user : std::span(users, count)) work(user);
    firmware.boot->FreePool(users);
}

// Returns the driver that uses this interface of the device, or null if there is none.
EFI_HANDLE find_driver(EFI_HANDLE device, EFI_GUID kind) {
    EFI_HANDLE driver = nullptr;
    for_each_user(device, kind, [&](const User& user) {
        if (user.Attributes & EFI_OPEN_PROTOCOL_BY_DRIVER) driver = user.AgentHandle;
    });
    return driver;
}

// Disconnects all drivers from the handles that the device's own drivers have created. For a network card, these
// drivers are the network stack.
void free_children(EFI_HANDLE device) {
    EFI_GUID** kinds = nullptr;
    UINTN count = 0;
    if (firmware.boot->ProtocolsPerHandle(device, &kinds, &count) != EFI_SUCCESS) return;
    for (const EFI_GUID* const kind : std::span(kinds, count)) {
        for_each_user(device, *kind, [](const User& user) {
            if (user.Attributes & EFI_OPEN_PROTOCOL_BY_CHILD_CONTROLLER)
                firmware.boot->DisconnectController(user.ControllerHandle, nullptr, nullptr);
        });
    }
    firmware.boot->FreePool(kinds);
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
    EFI_HANDLE* const place =
        std::ranges::find_if(taken, [device](EFI_HANDLE other) { return !other || other == device; });
    if (place == std::end(taken)) return false;
    *place = device;

    print(message); // before the attempt, because some computers hang then
    // DisconnectController may report an error although it has succeeded, so find_driver() checks the result.
    firmware.boot->DisconnectController(device, driver, nullptr);
    if (!find_driver(device, kind)) return true;
    free_children(device); // Some drivers refuse to leave while the network stack uses them.
    firmware.boot->DisconnectController(device, driver, nullptr);
    return !find_driver(device, kind);
}

void return_devices() {
    for (const EFI_HANDLE device : taken) {
        if (device) firmware.boot->ConnectController(device, nullptr, nullptr, TRUE);
    }
}

}
