// The loader is an EFI program that contains a program for Linux. It puts this program into memory, and answers its
// system calls with functions of the firmware.
//
// The program is either the tool or a driver. The tool runs at privilege level 3, so that a crash of the tool leaves
// the firmware undamaged. The firmware calls functions of a driver, so a driver has to run at level 0, and stays in
// memory when its main() has ended.
#pragma once
#include "uefi/firmware.h"
#include <cerrno>

extern "C" {
extern bool is_driver;
[[noreturn]] void end_program(int code); // Lets the program end, wherever it is.
}

namespace uefi {

extern Firmware firmware;
extern uint64_t program; // the program's first address

// Returns the interface of this kind that HANDLE has, or null if there is none.
template <class Interface> Interface* find_interface(EFI_HANDLE handle, EFI_GUID kind) {
    void* found = nullptr;
    const EFI_STATUS status = firmware.boot->HandleProtocol(handle, &kind, &found);
    return status == EFI_SUCCESS ? static_cast<Interface*>(found) : nullptr;
}

int64_t error_code(EFI_STATUS status); // returns 0, or the negative error code of Linux

int64_t run_line(const char* line); // runs a line of the UEFI shell, and returns its exit code
[[noreturn]] void stay();           // ends the main() of a driver

}
