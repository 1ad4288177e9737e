#include "adapter/serdes/micro.h"
#include <algorithm>
#include <span>
#include <utility>

namespace adapter::serdes {

namespace {

const Fault bad_microcode{"microcode", "the SerDes microcode arrives with a wrong bit, so its CRC is wrong"};
const Fault unready{"unready", "the SerDes microcontroller never becomes ready"};

constexpr uint16_t ready = 0x80, refused = 0x40;
constexpr uint16_t core_control = 0xD104, active = 0x8000;
constexpr uint16_t clocks = 0xD200, resets = 0xD201, window = 0xD202, window_status = 0xD203;
constexpr uint16_t write_address = 0xD204, write_data = 0xD206, read_address = 0xD208, read_data = 0xD20A;
constexpr uint16_t write_advances = 0x1000, read_advances = 0x2000; // bits of `window`
constexpr uint16_t writes_words = 0x03, reads_words = 0x30;

// The registers of the older window, which takes the program as one block.
namespace block {
constexpr uint16_t last = 0xD200, address = 0xD201, control = 0xD202, write_data = 0xD203, read_data = 0xD204;
constexpr uint16_t status = 0xD205, bus = 0xD20D;
// Bits of the register `control`.
constexpr uint16_t writes = 0x0009, stops = 0x0002, released = 0x0010, clears = 0x8000;
constexpr uint16_t mode = 0x0180, single = 0x0100, by_bytes = 0x0200;
constexpr uint16_t cleared = 0x8000, wrong_length = 0x0001; // bits of `status`
}

constexpr uint32_t data_start = 0x20000000, data_bytes = 0x1000;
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
    if (running) return show_state();
    program.assign(kind.program_bytes, 0);
    data.assign(data_bytes, 0);
    whole.reset();
}

void Micro::written(uint8_t lane, uint16_t reg) {
    if (reg == design.command) return obey(lane);
    if (design.has_block_window) return block_window_written(reg);

    switch (reg) {
    case write_data: return store();
    case window: return clear_ram();
    case clocks:
    case resets: return follow_resets();
    }
}

void Micro::before_read(uint16_t reg) {
    if (design.has_block_window && reg == block::read_data) block_window_fetch();
    if (!design.has_block_window && reg == read_data) fetch();
}

bool Micro::is_alive() const { return answers && !faults.find(unready); }

bool Micro::runs_whole_image() {
    if (!is_alive()) return false;
    if (!whole) whole = crc16(std::span(program).first(kind.image_bytes)) == kind.image_crc;
    return *whole;
}

uint16_t Micro::core_word() const {
    return static_cast<uint16_t>(data[design.core_variables] | data[design.core_variables + 1U] << 8);
}

uint8_t& Micro::lane_variable(uint8_t lane, uint16_t offset) {
    return data[size_t{kind.lane_variables} + size_t{lane} * design.lane_bytes + offset];
}

uint8_t* Micro::byte_at(uint32_t address) {
    if (address < program.size()) return &program[address];
    return address - data_start < data.size() ? &data[address - data_start] : nullptr;
}

// REG and the register after it hold an address. Returns this address, and then adds STEP to the stored one.
uint32_t Micro::next_address(uint16_t reg, uint32_t step) {
    uint16_t &low = word(reg), &high = word(reg + 1);
    const uint32_t address = uint32_t{high} << 16 | low;
    low = static_cast<uint16_t>(address + step);
    high = static_cast<uint16_t>((address + step) >> 16);
    return address;
}

void Micro::store() {
    const uint32_t size = word(window) & writes_words ? 2 : 1;
    const uint32_t start = next_address(write_address, word(window) & write_advances ? size : 0);
    if (start < data_start && !(word(clocks) & 1)) return; // without its clock, the program's RAM can't be written
    put(start, size, word(write_data));
}

void Micro::put(uint32_t start, uint32_t size, uint32_t value) {
    if (start == weak_cell && faults.find(bad_microcode)) value ^= 1;

    for (uint32_t i = 0; i < size; ++i) {
        if (uint8_t* const byte = byte_at(start + i)) *byte = static_cast<uint8_t>(value >> 8 * i);
    }
    if (start >= data_start) return;
    whole.reset();
    has_run = false;
}

void Micro::fetch() {
    const uint32_t size = word(window) & reads_words ? 2 : 1;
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

void Micro::follow_resets() { run((word(clocks) & word(resets) & 3) == 3); }

void Micro::block_window_written(uint16_t reg) {
    const uint16_t control = word(block::control);
    const bool has_bus = (word(block::bus) & 3) == 3;
    if (reg == block::address) block_bytes = 0;
    if (reg == block::write_data && has_bus) block_window_store();
    if (reg != block::control && reg != block::bus) return;

    if (control & block::clears && has_bus) {
        std::ranges::fill(program, 0);
        whole.reset();
        word(block::status) = block::cleared;
    }
    if (control & block::stops && block_bytes != word(block::last) + 1U) word(block::status) |= block::wrong_length;
    run(has_bus && control & block::released);
}

// Stores what was written to the data register. A single 16-bit word arrives with its bytes swapped; the words of a
// block don't.
void Micro::block_window_store() {
    const uint32_t control = word(block::control), value = word(block::write_data), address = word(block::address);
    if ((control & block::mode) == block::single) {
        if (control & block::by_bytes) return put(data_start + address, 1, value);
        put(data_start + address, 2, value << 8 | value >> 8);
    } else if ((control & (block::mode | block::writes)) == block::writes) {
        put(address + block_bytes, 2, value);
        block_bytes += 2;
    }
}

void Micro::block_window_fetch() {
    const uint16_t control = word(block::control);
    const size_t address = word(block::address);
    if ((control & block::mode) != block::single || address + 1 >= data.size()) return;

    const int value = control & block::by_bytes ? data[address] : data[address] << 8 | data[address + 1];
    word(block::read_data) = static_cast<uint16_t>(value);
}

void Micro::run(bool released) {
    if ((released && !faults.find(unready)) == running) return;

    running = !running;
    answers = false;
    show_state();
    if (!running) return;

    boot(std::exchange(has_run, true), [this, start = ++starts] {
        answers = running && start == starts;
        if (answers) show_state();
    });
}

void Micro::show_state() {
    for (uint8_t lane = 0; lane < lane_count; ++lane) word(design.command, lane) = answers ? ready : 0;
    if (!kind.announces_itself) return;

    if (answers) word(core_control) |= active; // stays set when the microcontroller is stopped
    data[version_low] = program[version_in_image];
    std::copy_n(&program[version_in_image + 1], 2, &data[version_high]);
}

void Micro::obey(uint8_t lane) {
    uint16_t& order = word(design.command, lane);
    if (order & ready || !is_alive()) return;

    const int what = order & 0xFF, supplement = order >> 8;
    uint16_t& operand = word(design.command + 1, lane);
    order = ready;
    if (what == control_lane && supplement <= resume) {
        lane_variable(lane, design.stopped_variable) = supplement != resume;
    } else if (what == compute_crc && operand <= program.size()) {
        operand = crc16(std::span(program).first(operand));
    } else {
        order |= refused;
    }
}

}
