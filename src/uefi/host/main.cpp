// Starts the tool in the UEFI shell, with the computer as its firmware shows it.
#include "tool/tool.h"
#include "uefi/host/clock.h"
#include "uefi/host/console.h"
#include "uefi/host/firmware.h"
#include "uefi/host/memory.h"
#include "uefi/host/pci.h"
#include "uefi/host/serial.h"

int main(int count, char* words[]) {
    platform::RealClock clock;
    const std::unique_ptr<platform::Memory> memory = platform::allocate_dma();
    platform::FirmwareConsole console;
    platform::Firmware firmware;
    platform::Host host{clock, *memory, console, firmware, platform::find_functions(), platform::find_ports()};
    host.reach_vf = platform::reach_vf;
    if (const auto driver = platform::driver_of_adapters(host.functions)) host.drivers.push_back(*driver);
    tool::run(host, tool::program::TDWX_PROGRAM, {words, static_cast<size_t>(count)});
}
