// Starts the tool in the UEFI shell. The tool uses the computer's real clock, memory, console, PCI functions and ports.
#include "tool/tool.h"
#include "uefi/host/clock.h"
#include "uefi/host/console.h"
#include "uefi/host/firmware.h"
#include "uefi/host/memory.h"
#include "uefi/host/pci.h"
#include "uefi/host/serial.h"
#include <tcl.h>

namespace {

// Waits until Tcl's next timer is due. Tcl's own function would start a thread, but the loader runs only one.
int wait_for_timer(const Tcl_Time* time) {
    if (!time) return -1; // There is no timer, so `vwait` ends with an error.
    Tcl_Sleep(static_cast<int>(time->sec * 1000 + (time->usec + 999) / 1000));
    return 0;
}

}

int main(int count, char* words[]) {
    Tcl_NotifierProcs notifier = {.waitForEventProc = wait_for_timer};
    Tcl_SetNotifier(&notifier);
    platform::RealClock clock;
    const std::unique_ptr<platform::Memory> memory = platform::allocate_dma();
    platform::FirmwareConsole console;
    platform::Firmware firmware;
    platform::Host host{clock, *memory, console, firmware, platform::find_functions(), platform::find_ports()};
    host.reach_vf = platform::reach_vf;
    if (const auto driver = platform::driver_of_adapters(host.functions)) host.drivers.push_back(*driver);
    tool::run(host, tool::program::TDWX_PROGRAM, {words, static_cast<size_t>(count)});
}
