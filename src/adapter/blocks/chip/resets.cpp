// The reset controller. A reset of the chip or of its PCIe core takes the board off the PCI bus. The board doesn't come
// back before the program ends.
#include "adapter/chip.h"

namespace adapter {

namespace {

constexpr uint32_t controller = 0x4030000;
constexpr uint32_t of_chip[] = {0x00, 0x14, 0x24, 0x30, 0x34}; // different resets of the whole chip
// The chip can serve four hosts. Each host has its own PCIe core, with three kinds of reset.
constexpr uint32_t hosts = 4, host_size = 0x3C, of_host = 0xB8, kinds_of_host = 3;

}

void add_resets(Chip& chip) {
    const auto reset = [&chip](uint32_t address, uint32_t value) {
        chip.registers.stored(address) = value;
        if (value) chip.faults.add("removed=0");
    };
    for (const uint32_t offset : of_chip) chip.registers.claim(controller + offset, 4, {}, reset);
    for (uint32_t host = 0; host < hosts; ++host)
        chip.registers.claim(controller + of_host + host * host_size, 4 * kinds_of_host, {}, reset);
}

}
