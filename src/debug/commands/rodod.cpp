#include "debug/commands/rodod.h"
#include "debug/memory/window.h"
#include "device/access.h"
#include "device/device.h"
#include "formats/firmware/anchors.h"
#include "formats/firmware/header.h"
#include "shell/print.h"
#include <optional>

namespace {

// The memories that the host can reach, the highest address first. Each memory extends up to the start of the one in
// the row above.
constexpr struct {
    uint32_t start, there; // its address for the chip's processor, and for the host
} memories[] = {
    {0x61400000, 0x03800000}, // KONG and BONO
    {0x61000000, 0x03300000}, // APE and TANG
    {firmware::scratchpad, 0x03100000},
};

// Returns the address to use over the debug UART. A monitor program in the chip answers there. On chips without Dazorez
// processors, it finds the scratchpad only at the scratchpad's second address.
uint32_t for_monitor(uint32_t address) {
    constexpr uint32_t second_scratchpad = 0x60100000;

    const uint32_t offset = address - firmware::scratchpad;
    return !chip_is_primate_family() && offset < firmware::longest_scratchpad ? second_scratchpad + offset : address;
}

std::optional<uint32_t> register_of(uint32_t address) {
    for (const auto [start, there] : memories) {
        if (address >= start) return there + (address - start);
    }
    return {};
}

int rodod_mem_read(uint32_t address, std::span<uint32_t> out) {
    if (dg_get_no_pci_mode()) return rodod_uart_read(for_monitor(address), out);

    const auto first = register_of(address);
    return first && debug::window_read(*first, out) == 0 ? 0 : 1;
}

int rodod_mem_write_dword(uint32_t address, uint32_t value) {
    const auto there = register_of(address);
    return there && debug::window_write(*there, {&value, 1}) == 0 ? 0 : 1;
}

}

int rodod_uart_read(uint32_t address, std::span<uint32_t> out) {
    if (!dg_get_no_pci_mode()) return 1;

    for (uint32_t& dword : out) {
        if (dg_reg_read_raw(address, &dword) != 0) return 1;
        address += 4;
    }
    return 0;
}

int rodod_mem_write(uint32_t address, std::span<const uint32_t> data) {
    for (const uint32_t dword : data) {
        if (rodod_mem_write_dword(address, dword) != 0) return 1;
        address += 4;
    }
    return 0;
}

uint32_t rodod_shmem_view_offset() { return debug::rodod::header(0) ? 0 : firmware::scratchpad; }

namespace debug::rodod {

uint32_t peek(uint32_t address) {
    uint32_t value = 0;
    return rodod_mem_read(address, {&value, 1}) == 0 ? value : 0;
}

uint32_t header(uint32_t offset) {
    const uint32_t address = peek(firmware::rodod_anchor) + offset;
    return address && peek(address) == firmware::cfw_shmem.signature() ? address : 0;
}

uint32_t fetch(uint32_t address) { return fetch_as<uint32_t>(address); }

std::vector<uint8_t> fetch_bytes(uint32_t address, uint32_t size) {
    std::vector<uint32_t> dwords(size / 4 + (size % 4 != 0));
    if (rodod_mem_read(address, dwords) != 0) throw failure{format("Failed to read processor address 0x%x", address)};

    const formats::bytes wanted = formats::bytes_of_row(dwords).first(size);
    return {wanted.begin(), wanted.end()};
}

void store(uint32_t address, uint32_t value) {
    if (rodod_mem_write_dword(address, value) != 0)
        throw failure{format("Failed to write processor address 0x%x", address)};
}

uint32_t now() {
    uint32_t tenths = 0;
    if (window_read(firmware::time_register, {&tenths, 1}) != 0) throw failure{"Failed to read the processor's time"};
    return tenths;
}

}
