#pragma once
#define GNU_EFI_USE_MS_ABI 1
extern "C" {
#include <efi.h>
#include <efishell.h>
}

namespace uefi {

// The firmware, as it has started the loader.
struct Firmware {
    EFI_HANDLE image;
    EFI_SYSTEM_TABLE* table;
    EFI_BOOT_SERVICES* boot;
    EFI_SHELL_PROTOCOL* shell; // null if the shell is older than this protocol
};

}
