#pragma once
#include <cstddef>
#include <cstdint>
#define GNU_EFI_USE_MS_ABI 1
#define wchar_t uint16_t // Newer versions of these headers use this type, which has 32 bits on Linux.
extern "C" {
#include <efi.h>
#include <efishell.h>
#include <efishellintf.h>
}
#undef wchar_t

namespace uefi {

// The firmware, as it has started the loader.
struct Firmware {
    EFI_HANDLE image;
    EFI_SYSTEM_TABLE* table;
    EFI_BOOT_SERVICES* boot;
    EFI_SHELL_PROTOCOL* shell; // null if the shell is older than this protocol
};

}
