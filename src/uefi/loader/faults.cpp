// The processor's exceptions in the program: the program has crashed, or Ctrl-C interrupts it.
#include "uefi/loader/loader.h"
#include <csignal>

namespace uefi {

namespace {

constexpr uint64_t red_zone = 128; // The interrupted function may use so many bytes below the end of the stack.

uint64_t ctrl_c_handler = 0;

// Lets the program continue in its handler of Ctrl-C. The handler finds the interrupted instruction's address on the
// stack, below the red zone.
void interrupt_program(Fault& fault) {
    if (ctrl_c_handler == 0) {
        print("\n");
        end_program(128 + SIGINT);
    }
    fault.stack -= red_zone + sizeof fault.instruction;
    *at<uint64_t>(fault.stack) = fault.instruction;
    fault.instruction = ctrl_c_handler;
}

}

int64_t handle_ctrl_c(uint64_t handler) {
    ctrl_c_handler = handler;
    return 0;
}

void crash(uint64_t address, uint64_t instruction, uint64_t kind) {
    constexpr uint64_t division = 0, wrong_instruction = 6, x87_error = 16, vector_error = 19;
    const bool calculation = kind == division || kind == x87_error || kind == vector_error;
    const int signal = calculation ? SIGFPE : kind == wrong_instruction ? SIGILL : SIGSEGV;
    print("\nThe program has crashed: ");
    print(calculation ? "invalid calculation" : kind == wrong_instruction ? "invalid instruction" : "invalid address ");
    if (signal == SIGSEGV) print_number(address);
    print(". It was at ");
    print_number(instruction);
    print(".\n");
    end_program(128 + signal);
}

}

// enter.S calls this function with interrupts off.
extern "C" void fault(uefi::Fault& fault) {
    constexpr uint64_t page_fault = 14;
    uint64_t address;
    asm("mov %%cr2, %0" : "=r"(address));
    if (fault.kind == page_fault && uefi::take_ctrl_c()) {
        uefi::interrupt_program(fault);
    } else {
        uefi::crash(address, fault.instruction, fault.kind);
    }
}
