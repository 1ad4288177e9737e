// Handles the processor's exceptions in the program. These are the reasons for an exception:
// - Ctrl-C was pressed. The loader then causes a page fault to interrupt the program, see ctrl_c.h.
// - The firmware has changed the address of the program's thread data, see restore_thread_data().
// - The program has crashed.
#pragma once
#include <cstdint>

namespace uefi {

// What enter.S and the processor put onto the stack.
struct Fault {
    uint64_t r11, r10, r9, r8, rdi, rsi, rdx, rcx, rax;
    uint64_t kind, code;
    uint64_t instruction, code_segment, flags, stack, stack_segment;
};

[[noreturn]] void refuse_address(uint64_t address); // The program has passed this wrong address to a system call.

}
