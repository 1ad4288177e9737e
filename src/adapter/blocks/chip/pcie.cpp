// The PCIe block: the configuration space of a selected function, and the eye of each PCIe lane. The eye is the range
// of times and voltages in which the lane's receiver reads bits without errors.
#include "adapter/chip.h"
#include "formats/maker.h"
#include <algorithm>
#include <cmath>

namespace adapter {

namespace {

constexpr uint32_t function_select = 0x2000, config_bytes = 0x400; // the first 0x400 bytes show the selected function

// Each physical function has its own copy of these registers.
constexpr uint32_t bar_sizes_register = 0x408, own_ids = 0x434, subsystem_ids = 0x438, offered_capabilities = 0x440;
constexpr uint32_t vf_count = 0x600, vf_id_and_offset = 0x604, first_vf_group = 0x624;

const Fault closed_eye{"eye=LANE:BITS", "the eye of this PCIe lane is closed; each of its points compares BITS bits"};

constexpr int columns = 41, rows = 127;
constexpr size_t map_header = 96, map_size = 42040, projection_size = 106;

struct Settings {
    int32_t skew[2], levels[4], taps[10], gains[8];
};
static_assert(sizeof(Settings) == map_header);

struct Projection {
    Settings settings;
    uint16_t passed, left, right, top, bottom;
};

Settings settings_of(uint8_t lane) {
    return {{lane - 8, 8 - lane}, {40, 41, -40, -41}, {12, -12, 3, -2, 1}, {7, 20 + lane, 1, 2, 5, 0, 1, 3}};
}

std::vector<uint8_t> eye_projection(uint8_t lane, bool open) {
    const auto left = static_cast<uint16_t>(9 + lane % 3), right = static_cast<uint16_t>(10 + lane % 2);
    const Projection eye = {settings_of(lane), open, left, right, 30, 31};
    const formats::bytes data = formats::bytes_of(eye).first(projection_size);
    return {data.begin(), data.end()};
}

// Returns where PLACE is in a row of PLACES places: -1 stands for the first place, 0 for the middle, and 1 for the
// last.
double from_middle(int place, int places) { return (place - places / 2) / static_cast<double>(places / 2); }

// Returns the map of a lane's eye: for each point, how many bits were compared, and how many of them were wrong. An
// open eye is an ellipse in which no bits are wrong. Outside, the number of wrong bits grows with the distance.
std::vector<uint8_t> eye_map(uint8_t lane, uint32_t bits, bool open) {
    std::vector<uint8_t> data(map_size);
    formats::put(data, 0, settings_of(lane));
    const double opening = open ? 0.5 + lane * 0.01 : -0.5;
    for (int column = 0; column < columns; ++column) {
        for (int row = 0; row < rows; ++row) {
            const double distance = std::hypot(from_middle(column, columns), from_middle(row, rows));
            const double exponent = std::min(0.0, (distance - opening) * 16 - 8);
            const uint32_t errors = distance < opening ? 0 : static_cast<uint32_t>(bits / 2 * std::pow(10, exponent));
            const size_t at = map_header + static_cast<size_t>(column * rows + row) * 4;
            formats::put(data, at, bits);
            formats::put(data, at + columns * rows * 4, errors);
        }
    }
    return data;
}

hwrm_error get_eye(Call& call) {
    const auto in = call.in<hwrm_selftest_retrieve_serdes_data_input>();
    if (in.options >= call.chip.model.link_width) return HWRM_ERR_INVALID_PARAMS;

    constexpr uint32_t usual_bits = 1'000'000'000;
    const uint32_t* const closed = call.chip.faults.find(closed_eye);
    const bool open = !closed || closed[0] != in.options;
    const auto eye = in.flags & hwrm_pcie_serdes_test ? eye_map(in.options, open ? usual_bits : closed[1], open)
                                                      : eye_projection(in.options, open);
    const auto rest = std::span(eye).subspan(std::min<size_t>(in.resp_data_offset, eye.size()));
    return call.send(in.resp_data_addr, rest, in.data_len);
}

// Returns the function that the host has selected, or null if the board has no such function.
Function* selected_function(Chip& chip) {
    constexpr uint32_t is_virtual = 0x10000;
    const uint32_t select = chip.registers.stored(function_select);
    const uint32_t number = select & is_virtual ? chip.model.first_vf() + (select >> 8 & 0xFF) : select & 0xFF;
    const auto found = chip.functions.find(number);
    return found == chip.functions.end() ? nullptr : &found->second;
}

// The registers that the firmware has set up for each physical function. In the map, the key is the number of the
// function and the register's address. Registers of a function that the board doesn't have read as 0.
struct Setup {
    std::map<std::pair<uint32_t, uint32_t>, uint32_t> words;
};

void set_up_function(Setup& setup, const Model& model, uint8_t function) {
    constexpr uint32_t bar_of_8m = 8, rom_of_256k = 8 << 8, all_four_capabilities = 0xF;

    const std::pair<uint32_t, uint32_t> words[] = {
        {bar_sizes_register, rom_of_256k | bar_of_8m},
        {own_ids, uint32_t{maker::vendor_id} << 16 | model.device_id},
        {subsystem_ids, uint32_t{model.device_id} << 16 | maker::vendor_id},
        {offered_capabilities, all_four_capabilities},
        {vf_count, model.vfs},
        {vf_id_and_offset, uint32_t{maker::vf_device_id} << 16 | (model.first_vf(function) - uint32_t{function})},
        {first_vf_group, function * model.vfs / 8u}, // its first VF, counted over the chip, in groups of eight
    };
    for (const auto& [address, value] : words) setup.words[{function, address}] = value;
}

void add_setup(Chip& chip) {
    constexpr std::pair<uint32_t, uint32_t> own_registers[] = {
        {bar_sizes_register, 4}, {own_ids, 0x10}, {vf_count, 0x28}};
    constexpr uint32_t capabilities = 0x500, ari_and_sriov = 3 << 26;

    Bus& bus = chip.registers;
    auto& setup = chip.own<Setup>();
    for (uint8_t function = 0; function < chip.model.functions; ++function)
        set_up_function(setup, chip.model, function);

    const auto word = [&bus, &setup](uint32_t address) -> uint32_t& {
        return setup.words[{bus.stored(function_select) & 0xFF, address}];
    };
    for (const auto& [start, bytes] : own_registers) bus.redirect(start, bytes, word);
    bus.stored(capabilities) = ari_and_sriov;
}

void hide_absent_functions(Chip& chip) {
    constexpr uint32_t hides_1_to_7 = 0x804, hides_8_to_15 = 0x83C, hidden_functions = 0x874;

    Bus& bus = chip.registers;
    const uint32_t hidden = 0x7FFF & ~0u << (chip.model.functions - 1); // bit 0: function 1
    bus.stored(hidden_functions) = hidden;
    bus.stored(hides_1_to_7) = (hidden & 0x7F) << 11;
    bus.stored(hides_8_to_15) = hidden >> 7;
}

}

void add_pcie(Chip& chip) {
    chip.registers.claim(
        0, config_bytes,
        [&chip](uint32_t address) {
            const Function* const function = selected_function(chip);
            return function ? chip.config_word(*function, address) : 0;
        },
        [&chip](uint32_t address, uint32_t value) {
            if (Function* const function = selected_function(chip)) function->config.write(address & ~3u, 4, value);
        });
    add_setup(chip);
    hide_absent_functions(chip);
    chip.firmware.on(HWRM_SELFTEST_RETRIEVE_SERDES_DATA, get_eye);
}

}
