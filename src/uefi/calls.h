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

enum class call : long {
    // PCI. A function is named by its place. If the firmware has no handle for the function, the loader reaches its
    // configuration space through the root bridge.
    list_functions = 1000, // (Location* places, size_t most): returns the number of functions that the firmware knows
    access_config,         // (PciAccess*)
    access_bar,            // (PciAccess*): only for functions that the firmware knows
    access_memory,         // (PciAccess*): an address of the segment's memory, through the root bridge
    free_functions, // (const Location* places, size_t count): takes the functions from the firmware's own drivers,
                    // and gives them back when the program ends. Returns the number of drivers

    // Memory for DMA
    allocate_dma, // (DmaMemory*): fills in the two addresses. The loader frees this memory when the program ends

    // The console. What the program writes to the files 1 and 2 appears there too.
    // (Key*, int milliseconds): returns 1, 0 if no key was pressed, or -1 after the end of a redirected input.
    // Milliseconds of -1 wait until a key or Ctrl-C is pressed.
    read_key,
    drop_keys,    // ()
    set_colours,  // (int attribute): as EFI_SIMPLE_TEXT_OUTPUT_PROTOCOL defines it; -1 changes nothing. Returns the old
                  // one
    clear_screen, // ()
    move_cursor,  // (int row, int column): both count from 0
    find_cursor,  // (): returns row << 16 | column
    show_cursor,  // (bool shown)
    find_width,   // (): returns the number of columns
    has_screen,   // (): 1 if the output is shown on a screen, 0 if the shell redirects it to a file
    has_keyboard, // (): 1 if the input is typed, 0 if the shell reads it from a file

    // Serial ports, by their number from 0 on
    count_ports, // ()
    port_speed,  // (int port): returns the baud rate
    write_port,  // (int port, const uint8_t* bytes, size_t size): returns the number of accepted bytes
    read_port,   // (int port, uint8_t* bytes, size_t size): returns the number of received bytes, without a wait

    // The shell
    run_line,     // (const char* line): returns the exit code of the shell's command
    catch_ctrl_c, // (void (*handler)()): from now on, Ctrl-C calls HANDLER as a signal would, whatever the program does

    // Drivers only. See driver.h.
    find_firmware, // (): returns the address of the structure Firmware
    stay,          // (): ends main(), but the driver stays in memory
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
