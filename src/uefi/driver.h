// What a driver of the UEFI shell needs besides the calls of calls.h. A driver is built like the tool, as a program for
// Linux that the loader puts into memory. But a driver runs at privilege level 0, because the firmware calls functions
// of the driver.
#pragma once
#include "uefi/calls.h"
#include "uefi/firmware.h"

namespace uefi {

inline const Firmware& firmware() {
    static const auto* const found = reinterpret_cast<const Firmware*>(ask(call::find_firmware));
    return *found;
}

// The driver needs its own values in some registers of the processor: those for system calls, and the address of its
// thread data. An object of this class sets these registers and switches interrupts off. At its end, it restores both.
// So every function of the driver that the firmware calls begins with such an object.
class Visit {
public:
    Visit() {
        asm volatile("cli" ::: "memory");
        for (size_t i = 0; i < count; ++i) before[i] = read_register(numbers[i]);
        set_registers();
    }
    ~Visit() {
        for (size_t i = 0; i < count; ++i) {
            if (before[i] != own.values[i]) write_register(numbers[i], before[i]);
        }
        constexpr uint64_t interrupts_on = 0x200;
        if (flags & interrupts_on) asm volatile("sti" ::: "memory");
    }
    Visit(const Visit&) = delete;
    Visit& operator=(const Visit&) = delete;

    static void set_registers() {
        for (size_t i = 0; i < count; ++i) {
            if (read_register(numbers[i]) != own.values[i]) write_register(numbers[i], own.values[i]);
        }
    }

private:
    static constexpr size_t count = 5;
    // EFER, STAR, LSTAR, FMASK and the base address of FS
    static constexpr uint32_t numbers[count] = {0xC0000080, 0xC0000081, 0xC0000082, 0xC0000084, 0xC0000100};

    static uint64_t read_register(uint32_t number) {
        uint32_t low, high;
        asm volatile("rdmsr" : "=a"(low), "=d"(high) : "c"(number));
        return uint64_t{high} << 32 | low;
    }
    static void write_register(uint32_t number, uint64_t value) {
        asm volatile("wrmsr" ::"c"(number), "a"(static_cast<uint32_t>(value)), "d"(static_cast<uint32_t>(value >> 32))
                     : "memory");
    }
    static inline const struct Own {
        uint64_t values[count];
        Own() {
            for (size_t i = 0; i < count; ++i) values[i] = read_register(numbers[i]);
        }
    } own;

    const uint64_t flags = __builtin_ia32_readeflags_u64();
    uint64_t before[count];
};

// Calls a function of the firmware. Interrupts are on only during such a call, because they use the driver's stack: the
// compiler keeps variables in the 128 bytes below the end of the stack, and an interrupt overwrites them.
template <class Function, class... Arguments> auto call_firmware(Function function, Arguments... arguments) {
    asm volatile("sti" ::: "memory");
    const auto result = function(arguments...);
    asm volatile("cli" ::: "memory");
    Visit::set_registers(); // because an interrupt may have changed the address of the thread data
    return result;
}

}
