// The address space of the management processor. The debug UART and the firmware's debug requests can access it too.
#include "adapter/parts/scratchpad.h"
#include "formats/requests/debug_requests.h"

namespace adapter {

namespace {

// A memory that the processor sees at the address START, and the host at the address THERE.
struct Mapping {
    uint32_t start, bytes, there;
};

// clang-format off
constexpr Mapping windows[] = {
    {0x00100000, 0x000A0000, 0x03100000}, // the scratchpad
    {0x60100000, 0x000A0000, 0x03100000}, // the scratchpad again
    {0x61000000, 0x00128000, 0x03300000}, // the APE
    {0x61128000, 0x00000010, 0x03426C00}, // the APE's messages to the other processors
    {0x61200000, 0x00200000, 0x03500000}, // TANG
    {0x61400000, 0x00400000, 0x03800000}, // KONG and BONO
    {0xB0011000, 0x00000800, 0x03040000}, // the processor's own control, mutexes and messages
    {0xB0011FB0, 0x00000040, 0x03040800},
    {0xB0012000, 0x00000200, 0x03042000},
    {0xB1000000, 0x0F000000, 0x00000000}, // all registers
};

// The Dazorez processors see the host's addresses with the highest bit inverted.
constexpr Mapping dazorez_windows[] = {
    {0x00000000, 0x00100000, 0x80000000}, // the SRT's memory
    {0x20000000, 0x00400000, 0xA0000000}, // a larger scratch memory
    {0x30000000, 0x30000000, 0xB0000000}, // classification, the cores and their peripherals
    {0x80000000, 0x06000000, 0x00000000}, // all registers
};

// If the management processor is a Dazorez, the host sees these memories at a second address too: the first number of a
// row.
constexpr Mapping dazorez_mirrors[] = {
    {0x80100000, 0x000A0000, 0x03100000},
    {0xE1000000, 0x00120000, 0x03300000},
    {0xE1400000, 0x00060000, 0x03800000},
};

// Storage that only the processor can access. Blocks write its contents through chip.processor.stored().
constexpr Mapping own_storage[] = {
    {0x60000080, 0x00F80},                // what follows the processor's record of a crash
    {0xB0000000, 0x11000},                // peripherals
};
// clang-format on

constexpr uint32_t channels = 0x60200000, channels_size = 0x10000;

// A PCI function has two windows into which the host writes requests to the management processor. Returns a 32-bit word
// of such a window. ADDRESS is the address at which the processor sees this word.
uint32_t& request_word(Chip& chip, uint32_t address) {
    constexpr uint32_t of_a_function = 0x100, of_a_window = 0x80;
    const uint32_t function = (address - channels) / of_a_function;
    if (function >= chip.model.functions) return chip.processor.stored(address);

    const uint32_t window = address & of_a_window ? hwrm_window : hwrm_dbg_window;
    return chip.functions.at(function).control[(window + address % of_a_window) / 4];
}

bool reaches(Scratchpad& firmware, uint32_t address, uint32_t dwords) {
    for (uint32_t i = 0; i < dwords; ++i) {
        if (!firmware.reaches(address + i * 4)) return false;
    }
    return address % 4 == 0;
}

hwrm_error read_direct(Call& call) {
    const auto in = call.in<hwrm_dbg_read_direct_input>();
    auto& firmware = call.chip.own<Scratchpad>();
    if (in.read_len32 > hwrm_dbg_most_read || !reaches(firmware, in.read_addr, in.read_len32))
        return HWRM_ERR_INVALID_PARAMS;

    std::vector<uint8_t> data;
    for (uint32_t i = 0; i < in.read_len32; ++i) formats::put(data, firmware.load(in.read_addr + i * 4));
    return call.send(in.host_dest_addr, data, data.size());
}

hwrm_error write_direct(Call& call) {
    const auto in = call.in<hwrm_dbg_write_direct_input>();
    auto& firmware = call.chip.own<Scratchpad>();
    if (in.write_len32 > std::size(in.write_data) || !reaches(firmware, in.write_addr, in.write_len32))
        return HWRM_ERR_INVALID_PARAMS;

    for (uint32_t i = 0; i < in.write_len32; ++i) firmware.store(in.write_addr + i * 4, in.write_data[i]);
    return HWRM_ERR_SUCCESS;
}

hwrm_error read_indirect(Call& call) {
    const auto in = call.in<hwrm_dbg_read_indirect_input>();
    const auto table = formats::indirect_table_of(in.indirect_access_type, call.chip.model.chip);
    if (table.dwords == 0 || in.num_of_entries > hwrm_dbg_most_read / table.dwords) return HWRM_ERR_INVALID_PARAMS;
    if (in.host_dest_addr_len != in.num_of_entries * table.dwords * 4) return HWRM_ERR_INVALID_PARAMS;

    auto& firmware = call.chip.own<Scratchpad>();
    std::vector<uint8_t> data;
    for (uint32_t entry = 0; entry < in.num_of_entries; ++entry) {
        firmware.store(table.index, in.start_index + entry);
        for (uint32_t i = 0; i < table.dwords; ++i) formats::put(data, firmware.load(table.data + i * 4));
    }
    return call.send(in.host_dest_addr, data, data.size());
}

}

void add_memories(Chip& chip) {
    for (const Mapping& w : windows) chip.processor.alias(w.start, w.bytes, chip.registers, w.there);
    for (const Mapping& w : own_storage) chip.processor.claim(w.start, w.bytes, {});
    chip.processor.redirect(channels, channels_size,
                            [&chip](uint32_t address) -> uint32_t& { return request_word(chip, address); });
    if (chip.model.has_dazorez()) {
        for (const Mapping& w : dazorez_windows) chip.processor.alias(w.start, w.bytes, chip.registers, w.there);
        for (const Mapping& w : dazorez_mirrors) chip.registers.alias(w.start, w.bytes, chip.registers, w.there);
    }

    chip.firmware.on(debug_request::read_direct, read_direct);
    chip.firmware.on(debug_request::write_direct, write_direct);
    chip.firmware.on(debug_request::read_indirect, read_indirect);
}

}
