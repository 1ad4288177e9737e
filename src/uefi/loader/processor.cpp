// Prepares the processor for the program. The firmware runs everything at privilege level 0. For a program at level 3,
// the loader copies the firmware's tables of segments and interrupt handlers, and changes entries in the copies.
#include "uefi/loader/processor.h"
#include "uefi/loader/loader.h"
#include "uefi/msr.h"
#include <algorithm>
#include <iterator>

extern "C" {
extern uint8_t task[]; // the task segment
extern const uint8_t fault_entries[];
void call_from_program();
void call_from_driver();
uint16_t stack_segment = 0;          // the firmware's
uint64_t firmware_handlers[20] = {}; // of the processor's exceptions
}

namespace uefi {

namespace {

struct [[gnu::packed]] Table {
    uint16_t limit; // the size in bytes, minus 1
    uint64_t address;
};

struct Handler {
    uint16_t low;
    uint16_t segment, flags;
    uint16_t middle;
    uint32_t high, unused;
};

constexpr uint32_t saved_registers[] = {msr::features,          msr::segments_of_syscall,
                                        msr::target_of_syscall, msr::flags_cleared_by_syscall,
                                        msr::thread_data,       msr::gs_data};

constexpr uint64_t smap = 1 << 21; // in CR4: level 0 can't use the memory of level 3

struct {
    uint64_t registers[std::size(saved_registers)];
    uint64_t cr4;
    Table segments, handlers;
    uint16_t task, cs, ds, es, fs, gs;
} before;

uint64_t thread_data_of_program = 0;

constexpr uint32_t not_of_program = 1 << 2 | 1 << 8 | 1 << 18; // exceptions with which hardware reports a fault

constexpr size_t most_segments = 256, exceptions = std::size(firmware_handlers), most_handlers = 256;
alignas(16) uint64_t segments[most_segments];
alignas(16) Handler handlers[most_handlers];

void load_data_segments(uint16_t ds, uint16_t es, uint16_t fs, uint16_t gs) {
    asm volatile("mov %0, %%ds\n mov %1, %%es\n mov %2, %%fs\n mov %3, %%gs" ::"r"(ds), "r"(es), "r"(fs), "r"(gs));
}

// Returns whether this number of the task register leads to a task segment. Some firmware replaces its table of
// segments and leaves the register as it was, and another loader may have left its own number there.
bool has_task(const Table& table, uint16_t number) {
    constexpr uint64_t variable = 0x62, free_task = 0x89; // VARIABLE: whether the task is busy, and its privilege level
    const auto* const segment = reinterpret_cast<const uint64_t*>(table.address) + number / 8;
    return number != 0 && number + 15 <= table.limit && (*segment >> 40 & 0xFF & ~variable) == free_task;
}

// Returns the address of the task segment that this entry of the firmware's table of segments describes.
const uint8_t* task_address(const uint64_t* segment) {
    return reinterpret_cast<const uint8_t*>((segment[0] >> 16 & 0xFFFFFF) | (segment[0] >> 56) << 24 |
                                            segment[1] << 32);
}

// Adds two segments for level 3, and a task segment with the loader's stack for interrupts.
void add_segments() {
    constexpr uint64_t data = 0x00CFF3000000FFFF, code = 0x00AFFB000000FFFF, task_size = 104;
    constexpr uint64_t free_task = uint64_t{0x89} << 40;

    const auto* const old = reinterpret_cast<const uint64_t*>(before.segments.address);
    const size_t count = std::min((before.segments.limit + size_t{1}) / 8, most_segments - 4);
    std::copy_n(old, count, segments);
    if (before.task != 0) std::copy_n(task_address(&old[before.task / 8]), task_size, task);

    constexpr size_t ports_offset = 102; // says where the list of permitted I/O ports begins: after the end
    __builtin_memcpy(task + ports_offset, &task_size, sizeof(uint16_t));

    const auto address = reinterpret_cast<uint64_t>(task);
    segments[count] = data;
    segments[count + 1] = code;
    segments[count + 2] = (task_size - 1) | (address & 0xFFFFFF) << 16 | free_task | (address >> 24 & 0xFF) << 56;
    segments[count + 3] = address >> 32;
    Table table; // Its members are set one by one. Otherwise, clang would make the table a constant with a pointer.
    table.limit = static_cast<uint16_t>((count + 4) * 8 - 1); // Some firmware copies the table to a small buffer.
    table.address = reinterpret_cast<uint64_t>(segments);
    const auto first = static_cast<uint16_t>(count * 8);
    const auto data_segment = static_cast<uint16_t>(first | 3);
    asm volatile("lgdt %0\n ltr %1" ::"m"(table), "r"(static_cast<uint16_t>(first + 16)));
    load_data_segments(data_segment, data_segment, data_segment, data_segment);

    // `sysret` adds 8 to the upper 16 bits of this register to get the program's data segment, and 16 to get its code
    // segment.
    msr::write(msr::segments_of_syscall, uint64_t{before.cs} << 32 | uint64_t{data_segment - 8u} << 48);
}

// Makes the processor call the loader for exceptions. If the program hasn't caused the exception, the firmware gets it.
// Firmware with stack guards has extra stacks for some exceptions. Each has only 2 KiB, and the loader needs more to
// print that the program has crashed. So the loader's handlers don't use these stacks.
void add_handlers() {
    constexpr uint16_t interrupts_off = 0x8E00; // the kind of the handler. The lowest bits would choose an extra stack.
    const auto* const old = reinterpret_cast<const Handler*>(before.handlers.address);
    std::copy_n(old, std::min((before.handlers.limit + size_t{1}) / sizeof *old, most_handlers), handlers);
    for (size_t i = 0; i < exceptions; ++i) {
        if (not_of_program >> i & 1) continue;
        firmware_handlers[i] = uint64_t{old[i].high} << 32 | uint64_t{old[i].middle} << 16 | old[i].low;
        const auto address = reinterpret_cast<uint64_t>(fault_entries + 32 * i);
        handlers[i] = {
            static_cast<uint16_t>(address),       before.cs, interrupts_off, static_cast<uint16_t>(address >> 16),
            static_cast<uint32_t>(address >> 32), 0};
    }
    Table table; // Its members are set one by one. Otherwise, clang would make the table a constant with a pointer.
    table.limit = sizeof handlers - 1;
    table.address = reinterpret_cast<uint64_t>(handlers);
    asm volatile("lidt %0" ::"m"(table));
}

}

void enter_program_mode() {
    asm volatile("cli");
    for (size_t i = 0; i < std::size(saved_registers); ++i) before.registers[i] = msr::read(saved_registers[i]);
    asm("mov %%cr4, %0" : "=r"(before.cr4));
    asm("mov %%ss, %0" : "=r"(stack_segment));
    asm("mov %%cs, %0\n mov %%ds, %1\n mov %%es, %2\n mov %%fs, %3\n mov %%gs, %4"
        : "=r"(before.cs), "=r"(before.ds), "=r"(before.es), "=r"(before.fs), "=r"(before.gs));
    asm("sgdt %0\n sidt %1\n str %2" : "=m"(before.segments), "=m"(before.handlers), "=r"(before.task));
    if (!has_task(before.segments, before.task)) before.task = 0;

    msr::write(msr::features, before.registers[0] | 1); // switches `syscall` on
    msr::write(msr::flags_cleared_by_syscall, 0x700);   // no interrupts
    msr::write(msr::target_of_syscall, reinterpret_cast<uint64_t>(is_driver ? call_from_driver : call_from_program));
    if (is_driver) {
        msr::write(msr::segments_of_syscall, uint64_t{before.cs} << 32);
    } else {
        asm volatile("mov %0, %%cr4" ::"r"(before.cr4 & ~smap));
        add_segments();
        add_handlers();
        msr::write(msr::gs_data, before.registers[5]);
    }
    asm volatile("sti");
}

void leave_program_mode() {
    asm volatile("cli");
    if (!is_driver) {
        asm volatile("lidt %0\n lgdt %1" ::"m"(before.handlers), "m"(before.segments));
        load_data_segments(before.ds, before.es, before.fs, before.gs);
        if (before.task != 0) { // If there was none, the register keeps ours. Level 0 doesn't use it.
            constexpr uint64_t busy = uint64_t{2} << 40;
            reinterpret_cast<uint64_t*>(before.segments.address)[before.task / 8] &= ~busy;
            asm volatile("ltr %0" ::"r"(before.task));
        }
        asm volatile("mov %0, %%cr4" ::"r"(before.cr4));
    }
    for (size_t i = 0; i < std::size(saved_registers); ++i) msr::write(saved_registers[i], before.registers[i]);
    asm volatile("sti");
}

void set_thread_data(uint64_t address) {
    thread_data_of_program = address;
    msr::write(msr::thread_data, address);
}

bool restore_thread_data() {
    if (msr::read(msr::thread_data) == thread_data_of_program) return false;
    msr::write(msr::thread_data, thread_data_of_program);
    return true;
}

}
