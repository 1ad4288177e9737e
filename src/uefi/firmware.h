#pragma once
#include <cstddef>
#include <cstdint>
#define GNU_EFI_USE_MS_ABI 1
#define wchar_t uint16_t // Newer versions of these headers expect that `wchar_t` has 16 bits. On Linux, it has 32.
extern "C" {
#include <efi.h>
#include <efishell.h>
#include <efishellintf.h>
}
#undef wchar_t

namespace uefi {

// How the loader and a driver reach the functions of the firmware, and read the time. IMAGE is the loader's own handle.
struct Firmware {
    EFI_HANDLE image;
    EFI_SYSTEM_TABLE* table;
    EFI_BOOT_SERVICES* boot;
    EFI_SHELL_PROTOCOL* shell; // null if the shell is older than this protocol
    uint64_t ticks_per_second; // of the processor's counter; start_clock() measures it
};

}
