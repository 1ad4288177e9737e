# Switches from the program to the loader, and back.
#
# The tool has a stack of its own. The loader works on the stack on which the firmware has started the loader. This
# stack's address is in the task segment (`task`), where the processor finds it when it interrupts the tool. A driver
# runs at the firmware's privilege level, and uses the stack of whoever has called it.

    .section .rodata
    .balign 4096
    .globl program_file
program_file:
    .incbin PROGRAM

    .section .reloc, "a"            # an empty list of relocations, because nothing in the loader depends on its address
    .long 0, 12, 0

    .data
    .balign 16
    .globl task                     # 104 bytes, as the processor wants them
task:
    .skip 104
    .set loader_stack, task + 4     # the stack at privilege level 0
    .globl loader_stack
program_stack:
    .quad 0

    .text

# int start_program(uint64_t entry, uint64_t stack): starts the program. Returns its exit code when it has ended.
    .globl start_program
start_program:
    push %rbx
    push %rbp
    push %r12
    push %r13
    push %r14
    push %r15
    cli
    mov %rsp, loader_stack(%rip)
    mov %rsi, %rsp
    mov %rdi, %rcx
    xor %edx, %edx                  # the program needn't call anything when it ends
    xor %ebp, %ebp
    cmpb $0, is_driver(%rip)
    jne 1f
    mov $0x202, %r11d               # the flags: interrupts are on
    sysretq
1:  jmp *%rcx                       # A driver runs with interrupts off. See call_from_driver.

# void end_program(int code): lets start_program() return, wherever the program is.
    .globl end_program
end_program:
    mov stack_segment(%rip), %ss    # because an exception of the program sets this register to 0
    mov loader_stack(%rip), %rsp
    mov %edi, %eax
    pop %r15
    pop %r14
    pop %r13
    pop %r12
    pop %rbp
    pop %rbx
    cld
    sti
    ret

# The program's instruction `syscall` continues here, with interrupts off. The processor has put the return address into
# rcx, and the flags into r11. All other registers must keep their values, except the result in rax.
    .globl call_from_program
call_from_program:
    mov %rsp, program_stack(%rip)
    mov loader_stack(%rip), %rsp
    jmp 1f

# A driver's `syscall` continues here. The firmware's interrupts use the driver's stack, so they must be off while the
# driver's own code runs: the compiler keeps variables in the 128 bytes below the end of the stack.
    .globl call_from_driver
call_from_driver:
    mov %rsp, program_stack(%rip)
    sub $128, %rsp

1:  mov stack_segment(%rip), %ss    # The one that `syscall` has loaded may not exist. An interrupt would load it again.
    push program_stack(%rip)
    push %r11
    push %rcx
    push %rbp
    push %r9                        # From here on, the stack has the structure Call of calls.cpp.
    push %r8
    push %r10
    push %rdx
    push %rsi
    push %rdi
    push %rax
    mov %rsp, %rdi
    mov %rsp, %rbp
    sub $96, %rsp                   # Functions of the firmware keep all vector registers but these. The loader's own
    and $-16, %rsp                  # code doesn't use any.
    movaps %xmm0, (%rsp)
    movaps %xmm1, 16(%rsp)
    movaps %xmm2, 32(%rsp)
    movaps %xmm3, 48(%rsp)
    movaps %xmm4, 64(%rsp)
    movaps %xmm5, 80(%rsp)
    sti
    call answer
    cli
    movaps (%rsp), %xmm0
    movaps 16(%rsp), %xmm1
    movaps 32(%rsp), %xmm2
    movaps 48(%rsp), %xmm3
    movaps 64(%rsp), %xmm4
    movaps 80(%rsp), %xmm5
    lea 8(%rbp), %rsp               # without the number of the call, which the result in rax replaces
    pop %rdi
    pop %rsi
    pop %rdx
    pop %r10
    pop %r8
    pop %r9
    pop %rbp
    pop %rcx
    pop %r11
    cmpb $0, is_driver(%rip)
    jne 1f
    pop %rsp
    sysretq
1:  push %r11
    popfq
    pop %rsp
    jmp *%rcx

# The processor's exceptions 0 to 19 continue here, at fault_entries + 32 * number. If the program has caused the
# exception, fault() gets it, otherwise the firmware.
    .balign 32
    .globl fault_entries
fault_entries:
    .set number, 0
    .rept 20
    .balign 32
    .if number == 8 || (number >= 10 && number <= 14) || number == 17
    .set code, 8                    # the processor has put an error code onto the stack
    .else
    .set code, 0
    .endif
    testb $3, code + 8(%rsp)        # the privilege level at which the exception has happened
    jnz 1f
    jmp *firmware_handlers + 8 * number(%rip)
1:  .if code == 0
    push $0
    .endif
    push $number
    jmp enter_fault
    .set number, number + 1
    .endr

enter_fault:                        # The stack gets the structure Fault of faults.h.
    push %rax
    push %rcx
    push %rdx
    push %rsi
    push %rdi
    push %r8
    push %r9
    push %r10
    push %r11
    cld
    mov %rsp, %rdi
    push %rbp
    mov %rsp, %rbp
    and $-16, %rsp
    call fault
    mov %rbp, %rsp
    pop %rbp
    pop %r11
    pop %r10
    pop %r9
    pop %r8
    pop %rdi
    pop %rsi
    pop %rdx
    pop %rcx
    pop %rax
    add $16, %rsp
    iretq

    .section .note.GNU-stack, "", @progbits
