// What a driver of the UEFI shell needs besides the calls of calls.h. A driver is built like the tool, as a program for
// Linux that the loader puts into memory. But a driver runs at privilege level 0, because the firmware calls functions
// of the driver.
#pragma once
#include "uefi/calls.h"
#include "uefi/firmware.h"
#include "uefi/msr.h"

namespace uefi {

inline const Firmware& firmware() {
    static const auto* const found = reinterpret_cast<const Firmware*>(ask(call::find_firmware));
    return *found;
}

// The driver needs its own values in some registers of the processor: those for system calls, and the address of its
// thread data. An object of this class sets these registers and switches interrupts off. At its end, it restores both.
// So a function that the firmware calls needs such an object before it uses the simulated adapters or the C library.
class Visit {
public:
    Visit() {
        asm volatile("cli" ::: "memory");
        for (size_t i = 0; i < count; ++i) before[i] = msr::read(numbers[i]);
        set_registers();
    }
    ~Visit() {
        for (size_t i = 0; i < count; ++i) {
            if (before[i] != own.values[i]) msr::write(numbers[i], before[i]);
        }
        constexpr uint64_t interrupts_on = 0x200;
        if (flags & interrupts_on) asm volatile("sti" ::: "memory");
    }
    Visit(const Visit&) = delete;
    Visit& operator=(const Visit&) = delete;

    static void set_registers() {
        for (size_t i = 0; i < count; ++i) {
            if (msr::read(numbers[i]) != own.values[i]) msr::write(numbers[i], own.values[i]);
        }
    }

private:
    static constexpr size_t count = 5;
    static constexpr uint32_t numbers[count] = {msr::features, msr::segments_of_syscall, msr::target_of_syscall,
                                                msr::flags_cleared_by_syscall, msr::thread_data};

    static inline const struct Own {
        uint64_t values[count];
        Own() {
            for (size_t i = 0; i < count; ++i) values[i] = msr::read(numbers[i]);
        }
    } own;

    const uint64_t flags = __builtin_ia32_readeflags_u64();
    uint64_t before[count];
};

// Calls a function of the firmware with interrupts on. Before and after the call they are off, because they use the
// driver's stack: the compiler keeps variables in the 128 bytes below the end of the stack, and an interrupt overwrites
// them.
template <class Function, class... Arguments> auto call_firmware(Function function, Arguments... arguments) {
    asm volatile("sti" ::: "memory");
    const auto result = function(arguments...);
    asm volatile("cli" ::: "memory");
    Visit::set_registers(); // because an interrupt may have changed the address of the thread data
    return result;
}

}
