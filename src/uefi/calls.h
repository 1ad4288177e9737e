// What a program can ask of the loader, besides the system calls of Linux.
//
// The tool is a program for Linux, also in the UEFI shell. It runs at privilege level 3, where it can't call the
// firmware itself. So the loader (uefi/loader/) calls the firmware for it. The calls are made like system calls of
// Linux: they return 0 or a result, or a negative error code of errno.h. No structure of the firmware and no pointer to
// one ever reaches the program, and the firmware never gets a pointer to the program's memory.
#pragma once
#include "platform/platform.h"
#include <cstdint>
#include <type_traits>

namespace uefi {

// The comment before each call has its arguments.
enum class call : long {
    // (Location* places, size_t most): returns how many PCI functions the firmware knows, and fills in their places.
    list_functions = 1000,
    // (PciAccess*): the configuration space. If the firmware doesn't know the function, the root bridge reaches it.
    access_config,
    // (PciAccess*): the memory of a function that the firmware knows.
    access_bar,
    // (PciAccess*): the address OFFSET, through the root bridge of the function's segment.
    access_memory,
    // (const Location* places, size_t count): takes these functions from the firmware's own drivers until the program
    // ends. Returns the number of such drivers.
    free_functions,
    // (DmaMemory*): memory that every adapter can reach, until the program ends.
    allocate_dma,

    // The console. What the program writes to the files 1 and 2 appears there too.
    // (Key*, int milliseconds): returns 1, 0 if no key was pressed, -EINTR if Ctrl-C was pressed, or -1 after the end
    // of
    // a redirected input. Milliseconds of -1 wait until a key or Ctrl-C is pressed.
    read_key,
    // (int attribute): as EFI_SIMPLE_TEXT_OUTPUT_PROTOCOL defines it, or -1 to change nothing. Returns the old one.
    set_colours,
    clear_screen,
    // (int row, int column): both count from 0.
    move_cursor,
    // Returns row << 16 | column.
    find_cursor,
    // (bool shown)
    show_cursor,
    // Returns the number of columns.
    find_width,
    // Returns 1 if the output is shown on a screen, or 0 if the shell writes it to a file.
    has_screen,
    // Returns 1 if the input is typed, or 0 if the shell reads it from a file.
    has_keyboard,

    // Serial ports. They are numbered from 0 on.
    // Returns the number of ports.
    count_ports,
    // (int port): returns the baud rate.
    port_speed,
    // (int port, const uint8_t* bytes, size_t size): returns how many bytes the port has accepted.
    write_port,
    // (int port, uint8_t* bytes, size_t size): returns how many bytes were received. Doesn't wait.
    read_port,

    // (const char* line): runs a line of the UEFI shell, and returns its exit code.
    run_line,
    // (void (*handler)()): from now on, Ctrl-C calls HANDLER as a signal would, whatever the program does.
    catch_ctrl_c,

    // For drivers only: see driver.h.
    // Returns the address of the structure Firmware.
    find_firmware,
    // Ends main(), but the driver stays in memory.
    stay,
};

struct PciAccess {
    platform::Location place;
    uint8_t bar = 0;
    uint8_t width = 4; // 1, 2, 4 or 8 bytes
    bool writes = false;
    uint64_t offset = 0;
    uint64_t value = 0;
};

struct DmaMemory {
    uint64_t size;    // whole pages of 4 KiB
    uint64_t program; // where the program finds the memory
    uint64_t adapter; // where each adapter finds it
};

struct Key {
    uint16_t scan_code; // as EFI_INPUT_KEY defines it
    uint16_t character;
};

// Makes one of these calls, whose arguments are numbers or pointers. The loader doesn't save the vector registers for
// them, as it does for system calls of Linux.
template <class A = long, class B = long, class C = long> long ask(call number, A a = {}, B b = {}, C c = {}) {
    const auto word = [](auto argument) {
        if constexpr (std::is_pointer_v<decltype(argument)>) {
            return reinterpret_cast<uint64_t>(argument);
        } else {
            return static_cast<uint64_t>(argument);
        }
    };
    long result;
    asm volatile("syscall"
                 : "=a"(result)
                 : "a"(number), "D"(word(a)), "S"(word(b)), "d"(word(c))
                 : "rcx", "r11", "memory", "xmm0", "xmm1", "xmm2", "xmm3", "xmm4", "xmm5", "xmm6", "xmm7", "xmm8",
                   "xmm9", "xmm10", "xmm11", "xmm12", "xmm13", "xmm14", "xmm15");
    return result;
}

}
