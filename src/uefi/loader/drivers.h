// The firmware's own drivers, which may use a device that the program needs.
#pragma once
#include "uefi/firmware.h"
#include <span>
#include <string_view>

namespace uefi {

// Returns all handles that have an interface of this kind. The list must be freed with FreePool.
std::span<EFI_HANDLE> find_handles(EFI_GUID kind);

// If a driver uses this interface of the device, prints MESSAGE and disconnects the driver. Returns false if the driver
// doesn't release the device.
bool take_device(EFI_HANDLE device, EFI_GUID kind, std::string_view message);
void return_devices(); // lets the firmware connect its drivers again

}
