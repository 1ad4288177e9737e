// A driver that makes the firmware of the emulated computer behave as that of some real computers does:
// - It has replaced its table of segments, but the task register still has its old number, which now belongs to another
//   segment.
// - It calls a 16-bit BIOS in its timer's interrupt, and then loads FS and GS again.
#include "uefi/firmware.h"

asm(".pushsection .reloc, \"a\"\n .long 0, 12, 0\n .popsection"); // an empty list of relocations

namespace {

void replace_segments() {
    struct [[gnu::packed]] {
        uint16_t limit;
        uint64_t address;
    } table;
    constexpr uint64_t data = 0x00CF93000000FFFF, free_task = 0x0000890000000067;
    static uint64_t segments[64];

    asm volatile("cli\n sgdt %0" : "=m"(table));
    const uint64_t count = (table.limit + 1u) / 8;
    for (uint64_t i = 0; i < count; ++i) segments[i] = reinterpret_cast<const uint64_t*>(table.address)[i];
    segments[count] = free_task;
    table = {static_cast<uint16_t>((count + 2) * 8 - 1), reinterpret_cast<uint64_t>(segments)};
    asm volatile("lgdt %0\n ltr %1" ::"m"(table), "r"(static_cast<uint16_t>(count * 8)) : "memory");
    segments[count] = data;
    asm volatile("sti" ::: "memory");
}

void EFIAPI tick(EFI_EVENT, void*) {
    uint16_t segment;
    asm volatile("mov %%fs, %0\n mov %0, %%fs\n mov %%gs, %0\n mov %0, %%gs" : "=r"(segment));
}

}

extern "C" EFI_STATUS EFIAPI efi_main(EFI_HANDLE, EFI_SYSTEM_TABLE* table) {
    constexpr UINT64 period = 200'000; // in units of 100 ns
    EFI_EVENT timer = nullptr;
    replace_segments();
    table->BootServices->CreateEvent(EVT_TIMER | EVT_NOTIFY_SIGNAL, TPL_NOTIFY, tick, nullptr, &timer);
    return table->BootServices->SetTimer(timer, TimerPeriodic, period);
}
