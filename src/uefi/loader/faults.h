// Exceptions of the processor that the program has caused. Either the program has crashed, or Ctrl-C interrupts it.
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
