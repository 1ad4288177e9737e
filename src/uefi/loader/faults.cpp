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

void check_failed(uint64_t address) {
    print("\nThe program has crashed: a system call got the wrong address ");
    print_number(address);
    print(".\n");
    end_program(128 + SIGSEGV);
}

}

// enter.S calls this function with interrupts off.
extern "C" void fault(uefi::Fault& fault) {
    constexpr uint64_t division = 0, unknown_instruction = 6, page_fault = 14, x87_error = 16, vector_error = 19;
    uint64_t address;
    asm("mov %%cr2, %0" : "=r"(address));
    if (fault.kind == page_fault && uefi::take_ctrl_c()) return uefi::interrupt_program(fault);

    uefi::print("\nThe program has crashed at its instruction ");
    uefi::print_number(fault.instruction - uefi::program);
    if (fault.kind == page_fault) {
        uefi::print(": it has no memory at ");
        uefi::print_number(address);
    }
    uefi::print(".\n");
    switch (fault.kind) {
    case division:
    case x87_error:
    case vector_error: end_program(128 + SIGFPE);
    case unknown_instruction: end_program(128 + SIGILL);
    default: end_program(128 + SIGSEGV);
    }
}
