#include "adapter/serdes/micro.h"
#include <algorithm>
#include <span>

namespace adapter::serdes {

namespace {

constexpr uint16_t command = 0xD03D, command_data = 0xD03E, ready = 0x80, refused = 0x40;
constexpr uint16_t core_control = 0xD104, active = 0x8000;
constexpr uint16_t clocks = 0xD200, resets = 0xD201, window = 0xD202, window_status = 0xD203;
constexpr uint16_t write_address = 0xD204, write_data = 0xD206, read_address = 0xD208, read_data = 0xD20A;
constexpr uint16_t write_advances = 0x1000, read_advances = 0x2000;

constexpr uint32_t data_start = 0x20000000, data_bytes = 0x1000;
constexpr uint16_t lane_bytes = 0x130, stopped_variable = 21;
constexpr uint32_t version_in_image = 0x104, version_high = 0x404, version_low = 0x40E;
constexpr uint32_t weak_cell = 0x1234;

enum : uint8_t { control_lane = 1, compute_crc = 20 };
enum : uint8_t { stop_gracefully, stop_at_once, resume };

uint16_t crc16(std::span<const uint8_t> bytes) {
    uint32_t crc = 0xFFFF;
    for (const uint8_t byte : bytes) { // the polynomial 0x1021, a byte at a time
        uint32_t top = (crc >> 8 ^ byte) & 0xFF;
        top ^= top >> 4;
        crc = crc << 8 ^ top << 12 ^ top << 5 ^ top;
    }
    return static_cast<uint16_t>(crc);
}

}

void Micro::reset() {
    program.assign(kind.program_bytes, 0);
    data.assign(data_bytes, 0);
    running = false;
    whole.reset();
}

void Micro::written(uint8_t lane, uint16_t reg) {
    switch (reg) {
    case write_data: return store();
    case window: return clear_ram();
    case clocks:
    case resets: return follow_resets();
    case command: return obey(lane);
    }
}

void Micro::before_read(uint16_t reg) {
    if (reg == read_data) fetch();
}

bool Micro::runs_whole_image() {
    if (!is_alive()) return false;
    if (!whole) whole = crc16(std::span(program).first(kind.image_bytes)) == kind.image_crc;
    return *whole;
}

uint8_t& Micro::lane_variable(uint8_t lane, uint16_t offset) {
    return data[size_t{kind.lane_variables} + size_t{lane} * lane_bytes + offset];
}

uint8_t* Micro::byte_at(uint32_t address) {
    if (address < program.size()) return &program[address];
    return address - data_start < data.size() ? &data[address - data_start] : nullptr;
}

// The address in REG and the register after it, which then moves on by STEP.
uint32_t Micro::next_address(uint16_t reg, uint32_t step) {
    uint16_t &low = word(reg), &high = word(reg + 1);
    const uint32_t address = uint32_t{high} << 16 | low;
    low = static_cast<uint16_t>(address + step);
    high = static_cast<uint16_t>((address + step) >> 16);
    return address;
}

void Micro::store() {
    const uint32_t size = word(window) & 0x3 ? 2 : 1;
    const uint32_t start = next_address(write_address, word(window) & write_advances ? size : 0);
    uint32_t value = word(write_data);
    if (start < data_start && !(word(clocks) & 1)) return; // no clock: resetting the window keeps the program
    if (start == weak_cell && faults.find(fault::microcode)) value ^= 1;

    for (uint32_t i = 0; i < size; ++i) {
        if (uint8_t* const byte = byte_at(start + i)) *byte = static_cast<uint8_t>(value >> 8 * i);
    }
    if (start < data_start) whole.reset();
}

void Micro::fetch() {
    const uint32_t size = word(window) & 0x30 ? 2 : 1;
    const uint32_t start = next_address(read_address, word(window) & read_advances ? size : 0);
    uint32_t value = 0;
    for (uint32_t i = 0; i < size; ++i) {
        if (const uint8_t* const byte = byte_at(start + i)) value |= uint32_t{*byte} << 8 * i;
    }
    word(read_data) = static_cast<uint16_t>(value);
}

void Micro::clear_ram() {
    const int which = word(window) >> 8 & 3;
    word(window_status) = which != 0;
    if (which == 0) return;

    std::ranges::fill(which == 1 ? program : data, 0);
    whole.reset();
}

void Micro::follow_resets() {
    const bool released = (word(clocks) & word(resets) & 3) == 3 && !faults.find(fault::unready);
    if (released == running) return;

    running = released;
    for (uint8_t lane = 0; lane < lane_count; ++lane) word(command, lane) = running ? ready : 0;
    if (!kind.announces_itself) return;

    word(core_control) = running ? word(core_control) | active : word(core_control) & 0x7FFF;
    data[version_low] = program[version_in_image];
    std::copy_n(&program[version_in_image + 1], 2, &data[version_high]);
}

void Micro::obey(uint8_t lane) {
    uint16_t& order = word(command, lane);
    if (order & ready || !is_alive()) return;

    const int what = order & 0xFF, supplement = order >> 8;
    uint16_t& operand = word(command_data, lane);
    order = ready;
    if (what == control_lane && supplement <= resume) {
        lane_variable(lane, stopped_variable) = supplement != resume;
    } else if (what == compute_crc && operand <= program.size()) {
        operand = crc16(std::span(program).first(operand));
    } else {
        order |= refused;
    }
}

}
