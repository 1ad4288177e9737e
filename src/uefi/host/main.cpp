// Starts the tool in the UEFI shell. The tool uses the computer's real clock, memory, console, PCI functions and ports.
#include "device/device.h"
#include "tool/tool.h"
#include "uefi/host/clock.h"
#include "uefi/host/console.h"
#include "uefi/host/firmware.h"
#include "uefi/host/memory.h"
#include "uefi/host/pci.h"
#include "uefi/host/serial.h"
#include <cstdlib>
#include <tcl.h>

namespace {

// Waits until Tcl's next timer is due. Tcl's own function would start a thread, but the loader runs only one.
int wait_for_timer(const Tcl_Time* time) {
    if (!time) return -1; // There is no timer, so `vwait` ends with an error.
    Tcl_Sleep(static_cast<int>(time->sec * 1000 + (time->usec + 999) / 1000));
    return 0;
}

// Says that the adapters can't reach the memory for DMA. A production run then ends, because good boards would fail.
// The shell goes on, because registers can still be read.
void report_missing_dma(platform::Console& console) {
    const bool ends = tool::program::TDWX_PROGRAM == tool::program::production && !dg_get_no_pci_mode();
    console.write(ends ? "Stopped with error 255: " : "Warning: ");
    console.write("The computer's firmware doesn't let the adapter reach the tool's memory (DMA).\n"
                  "Switch off the IOMMU (VT-d or AMD-Vi) in the computer's setup.\n");
    if (ends) std::exit(255);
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
    const auto driver = platform::driver_of_adapters(host.functions, [&console] { report_missing_dma(console); });
    if (driver) host.drivers.push_back(*driver);
    tool::run(host, tool::program::TDWX_PROGRAM, {words, static_cast<size_t>(count)});
}
