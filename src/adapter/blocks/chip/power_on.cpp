// The values that the registers of an undamaged chip have when its processors have started. These registers are plain
// storage: if a test writes a wrong value into them, it stays there.
#include "adapter/chip.h"
#include <algorithm>

namespace adapter {

namespace {

// COUNT registers that hold the same value after power-on. The first register is at ADDRESS, and each further one STEP
// bytes after the one before.
struct Preset {
    uint32_t address, value, count = 1, step = 4;
};

constexpr uint32_t rings = 1024, ready_and_idle = 0x24, booted = 8;
constexpr uint32_t largest_frame = 9600, no_port = 3, no_limit = 1;

// clang-format off
constexpr Preset presets[] = {
    {0x0001048, 0x6000},                // PCIe: the link is up
    {0x0002520, 0xC0047000},            // PCIe: no write is waiting for credit
    {0x008B000, 1, rings},              // transmit rings: both page addresses are valid
    {0x008C000, 1, rings},
    {0x008E000, ready_and_idle, rings},
    {0x0100034, 62 << 25},              // a transmit queue has all its credit
    {0x021410C, 0x03F7E040},            // receive parser: all FIFOs are empty, but the one of its buffers is full
    {0x0318000, ready_and_idle, rings}, // completion rings
    {0x0380000, 1},                     // statistics: enabled
    {0x0380004, 1},                     // statistics: initialised
    {0x040B000, 1, rings},              // receive rings: both page addresses are valid
    {0x040C000, 1, rings},
    {0x040E000, ready_and_idle, rings},
    {0x1000000, 2},                     // classification: enabled for receiving
    {0x14C0034, 1},                     // receive placement: the selected ring has a buffer
    {0x2000000, 2},                     // classification: enabled for sending
    {0x3042004, 1},                     // power management: the length of its reset
    {0x30420E4, 0x203080},              // out of PCIe reset, PLL locked, main power, energy on the line
    {0x3420004, booted << 24},          // the APE has booted
    {0x342631C, 1},                     // the APE's UART has no interrupt
    {0x3426328, 0x60},                  // the APE's UART has nothing to send
    {0x3900004, 3},                     // KONG runs
    {0x390001C, booted},
    {0x3B00004, 3},                     // BONO runs
    {0x3B0001C, booted},

    // Limits and filters of the data path
    {0x0100040, largest_frame},         // transmit arbiter
    {0x01B0004, 1},                     // transmit multi-port: no message waits
    {0x01B0140, largest_frame, 3},      // transmit multi-port: its ports
    {0x01B01A0, 3, 3},                  // transmit multi-port: the processors' queues are idle
    {0x0215568, no_port, 64},           // wake-up filters
    {0x021572C, no_port, 16},           // wake-up filters for EAPOL
    {0x1448010, no_limit, 512, 32},     // what VNICs receive
    {0x2451000, largest_frame, 340},    // transmit rings
    {0x2454000, largest_frame, 256},    // RoCE rings
    {0x530012C, largest_frame},         // raw Ethernet queues
};
// clang-format on

// Writes the registers by which the host recognises a DMA controller with eight channels of 64 bits. The last eight of
// these registers hold the controller's id, one byte in each.
void identify_dma_controller(Bus& bus, uint32_t page) {
    constexpr uint8_t id[] = {0x30, 0x13, 0x24, 0x00, 0x0D, 0xF0, 0x05, 0xB1};
    bus.stored(page + 0xE00) = 0x000E0070;
    bus.stored(page + 0xE04) = 0x34;
    bus.stored(page + 0xE14) = 0x01F73733;
    std::ranges::copy(id, &bus.stored(page + 0xFE0));
}

}

void add_power_on(Chip& chip) {
    for (const Preset& row : presets) {
        for (uint32_t i = 0; i < row.count; ++i) chip.registers.stored(row.address + i * row.step) = row.value;
    }
    identify_dma_controller(chip.processor, 0xB0010000);
    identify_dma_controller(chip.registers, 0x3908000);
}

}
