#include "adapter/board.h"
#include "adapter/blocks.h"
#include "adapter/chip.h"
#include "adapter/parts/resources.h"
#include "formats/firmware/anchors.h"
#include <algorithm>
#include <sstream>

namespace adapter {

namespace {

constexpr std::string_view no_adapter = "none";
constexpr uint8_t first_bus = 0x3B, first_uart = 1;

const Fault slot{"slot=SEGMENT:BUS", "the board is on this PCI bus, not on the next free one", Nature::fitting};

std::string boards_and_faults() {
    std::string text = "Boards: ";
    for (const Model& model : models) text += std::string(model.name) + ", ";
    return text + std::string(no_adapter) + ".\nAfter the board's name, you can add faults and other options:\n" +
           known_faults();
}

}

Board::Board(Clock& clock, platform::Memory& memory, std::string_view words, const std::filesystem::path& folder,
             uint8_t place)
    : place(place) {
    std::istringstream input{std::string(words)};
    std::string name(models[0].name);
    input >> name;
    if (name == no_adapter) return;

    const auto model = std::ranges::find(models, name, &Model::name);
    if (model == std::end(models)) {
        problem = "There is no simulated board \"" + name + "\".\n" + boards_and_faults();
        return;
    }
    chip = std::make_unique<Chip>(*model, clock, memory);
    const std::string number = place ? std::to_string(place + 1) : "";
    problem = chip->nvram.open(folder / (name + number + ".nvram"), *model);
    if (!problem.empty()) return;

    for (const auto add : blocks) add(*chip);
    for (std::string fault; problem.empty() && input >> fault;) {
        if (!fail(fault)) problem = "There is no fault \"" + fault + "\".\n" + boards_and_faults();
    }
}

Board::~Board() = default;

const std::string& Board::error() const { return problem; }

void Board::plug_into(Functions& functions, Ports& ports) {
    if (place == 0) add_bridge(functions);
    if (!chip || !problem.empty()) return;

    const uint32_t* const chosen = chip->faults.find(slot);
    const auto segment = static_cast<uint16_t>(chosen ? chosen[0] : 0);
    const auto bus = static_cast<uint8_t>(chosen ? chosen[1] : first_bus + place);
    const uint32_t start = first_address + place * of_board;
    add_root_port(*chip, functions, {segment, 0, static_cast<uint8_t>(1 + place), 0}, bus, start);
    add_functions(*chip, functions, {segment, bus}, start);

    const size_t uart = first_uart + place;
    ports.resize(std::max(ports.size(), uart + 1));
    ports[uart] = debug_uart(*chip);
}

bool Board::access_memory(uint64_t address, int width, uint64_t& value, bool writes) {
    return chip && adapter::access_memory(*chip, address, width, value, writes);
}

void Board::swap() {
    constexpr uint64_t ms = 1'000'000;
    if (!chip) return;
    chip->leave_bus(chip->duration(100 * ms, 5000 * ms));
    for (auto& [number, function] : chip->functions) {
        if (!function.parent) function = {without_addresses(function.config)};
    }
    chip->registers.write(firmware::control_register, firmware::control_reset);
}

bool Board::fail(std::string_view fault) { return chip && chip->faults.add(fault); }

void Board::repair() {
    if (chip) chip->faults.clear();
}

uint64_t Board::requests() const { return chip ? chip->faults.requests() : 0; }

size_t Board::ids_taken() const { return chip ? chip->own<Resources>().count() : 0; }

}
