// The simulated adapters' work. It is done when the firmware calls the driver: for a program that uses an adapter, or
// because some time has passed.
#pragma once
#include "adapter/clock.h"
#include "uefi/driver.h"

namespace uefi {

extern adapter::Clock simulated_time; // follows the real time

// Lets the simulated adapters do the work that has become due. While the object exists, the driver can use them.
class Work : Visit {
public:
    Work();
    ~Work() { --depth; }

    // Whether an interrupt has stopped the adapters in the middle of their work. A function that the firmware calls
    // from an interrupt must leave them alone then.
    static bool is_under_way() { return depth > 0; }

private:
    static inline int depth = 0;
};

// Creates a handle with this interface.
template <class Interface> void install(EFI_GUID kind, Interface& interface) {
    EFI_HANDLE handle = nullptr;
    call_firmware(firmware().boot->InstallProtocolInterface, &handle, &kind, EFI_NATIVE_INTERFACE, &interface);
}

// Takes the place of those functions of a firmware interface that no program needs for an adapter. Always fails.
template <class... Arguments> EFI_STATUS EFIAPI refuse(Arguments...) { return EFI_UNSUPPORTED; }

}
