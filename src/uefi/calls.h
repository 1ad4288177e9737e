// What a program can ask of the loader, besides the system calls of Linux.
//
// The tool is a program for Linux, also in the UEFI shell. It runs at privilege level 3, where it can't call the
// firmware itself. So the loader (uefi/loader/) calls the firmware for it. The calls are made like system calls of
// Linux: they return 0 or a result, or a negative error code of errno.h. No structure of the firmware and no pointer to
// one ever reaches the tool, and the firmware never gets a pointer to the tool's memory.
#pragma once
#include "platform/platform.h"
#include <cstdint>
#include <type_traits>

namespace uefi {

// The comment before each call has its arguments.
enum class call : long {
    // (Location* places, size_t most): returns how many PCI functions the firmware knows, and fills in their places.
    list_functions = 1000,
    // (PciAccess*): reads or writes the configuration space, also of a function that the firmware doesn't know.
    access_config,
    // (PciAccess*): reads or writes the memory of a function that the firmware knows.
    access_bar,
    // (PciAccess*): reads or writes memory at the PCI address OFFSET, through the root bridge of PLACE's segment.
    access_memory,
    // (DmaMemory*): allocates memory for DMA, until the program ends. This can be done only once.
    allocate_dma,
    // (const Location* places, size_t count): takes these PCI functions from the firmware's own drivers until the
    // program ends, and lets them reach the memory for DMA. Returns 0, -ENXIO if a PCI function can't reach the memory,
    // or else -EBUSY if a driver doesn't release its PCI function.
    free_functions,

    // The console. What the program writes to the files 1 and 2 appears there too.
    // (Key*, int milliseconds): waits for a key, or for ever if MILLISECONDS is -1. Returns 1, 0 if no key was pressed,
    // -EINTR if Ctrl-C was pressed, or -1 after the end of a redirected input.
    read_key,
    // (int attribute): sets the colours as EFI_SIMPLE_TEXT_OUTPUT_PROTOCOL defines them, or changes nothing if
    // ATTRIBUTE is -1. Returns the old colours.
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
    // (void (*handler)()): from now on, the program continues in HANDLER when Ctrl-C is pressed, whatever it is doing.
    // The stack then has the address of the interrupted instruction, and 128 bytes after it that belong to the
    // interrupted function. So HANDLER must restore all registers and the flags, and end with `ret $128`.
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

// Asks the loader for one of the calls above, and returns the result. The arguments are numbers or pointers.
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
                 : "rcx", "r11", "memory");
    return result;
}

}
