// adapter.efi: a driver of the UEFI shell that contains the simulated adapters, and shows them to the firmware as if
// they were real. It is for trials without hardware. The shell's variable TDWX_BOARD chooses the boards, as on Linux,
// and the shell's current folder gets the files with their NVRAM. The boards work until the computer restarts.
#include "adapter/slots.h"
#include "uefi/adapter/memory.h"
#include "uefi/adapter/pci.h"
#include "uefi/adapter/serial.h"
#include "uefi/adapter/work.h"
#include <utility>

namespace uefi {

namespace {

bool boards_wanted = false; // somebody has pressed F9

// The firmware calls this function some 100 times a second, so the simulated boards also work while the tool waits.
void EFIAPI tick(EFI_EVENT, void* slots) {
    if (Work::is_under_way()) return;
    Work work;
    if (std::exchange(boards_wanted, false)) static_cast<adapter::Slots*>(slots)->change_boards();
}

EFI_STATUS EFIAPI see_f9(EFI_KEY_DATA*) {
    boards_wanted = true;
    return EFI_SUCCESS;
}

void watch_f9() {
    EFI_SIMPLE_TEXT_INPUT_EX_PROTOCOL* keyboard = nullptr;
    EFI_GUID kind = EFI_SIMPLE_TEXT_INPUT_EX_PROTOCOL_GUID;
    if (call_firmware(firmware().boot->HandleProtocol, firmware().table->ConsoleInHandle, &kind,
                      reinterpret_cast<void**>(&keyboard)) != EFI_SUCCESS)
        return;
    EFI_KEY_DATA f9 = {{SCAN_F9, 0}, {}};
    void* notification = nullptr;
    call_firmware(keyboard->RegisterKeyNotify, keyboard, &f9, see_f9, &notification);
}

void start_timer(adapter::Slots& slots) {
    constexpr uint64_t period = 100'000; // in units of 100 ns
    EFI_EVENT timer = nullptr;
    call_firmware(firmware().boot->CreateEvent, EVT_TIMER | EVT_NOTIFY_SIGNAL, UINTN{TPL_CALLBACK}, tick, &slots,
                  &timer);
    call_firmware(firmware().boot->SetTimer, timer, TimerPeriodic, period);
}

}

}

int main() {
    using namespace uefi;
    // These objects are never destroyed, because the firmware goes on to use them.
    auto& memory = *new AllMemory;
    auto& slots = *new adapter::Slots(simulated_time, memory);
    auto& functions = *new adapter::Functions;
    auto& ports = *new adapter::Ports;
    slots.plug_into(functions, ports);
    show_functions(functions, slots);
    show_ports(ports);
    watch_f9();
    start_timer(slots);
    ask(call::stay);
}
