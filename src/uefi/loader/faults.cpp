#include "uefi/loader/faults.h"
#include "uefi/loader/console.h"
#include "uefi/loader/ctrl_c.h"
#include "uefi/loader/loader.h"
#include "uefi/loader/memory.h"
#include "uefi/loader/processor.h"
#include <csignal>

void uefi::refuse_address(uint64_t address) {
    print("\nThe program has crashed: it has passed the wrong address ");
    print_number(address);
    print(" to a system call.\n");
    end_program(128 + SIGSEGV);
}

// enter.S calls this function after an exception that the program has caused. Interrupts are off.
extern "C" void fault(uefi::Fault& fault) {
    constexpr uint64_t division = 0, unknown_instruction = 6, page_fault = 14, x87_error = 16, vector_error = 19;
    uint64_t address;
    asm("mov %%cr2, %0" : "=r"(address));
    if (fault.kind == page_fault && (uefi::pass_ctrl_c(fault) || uefi::restore_thread_data())) return;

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
