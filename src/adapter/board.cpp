#include "adapter/board.h"
#include "adapter/blocks.h"
#include "adapter/chip.h"
#include "adapter/parts/resources.h"
#include <algorithm>
#include <sstream>

namespace adapter {

namespace {

constexpr std::string_view no_adapter = "none";
constexpr size_t uart_port = 1;

std::string boards_and_faults() {
    std::string text = "Boards: ";
    for (const Model& model : models) text += std::string(model.name) + ", ";
    return text + std::string(no_adapter) + ". Faults, behind the board's name:\n" + known_faults();
}

}

Board::Board(platform::Clock& clock, platform::Arena& memory, std::string_view words,
             const std::filesystem::path& folder) {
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
    problem = chip->nvram.open(folder / (name + ".nvram"), *model);
    if (!problem.empty()) return;

    for (const auto add : blocks) add(*chip);
    for (std::string fault; problem.empty() && input >> fault;) {
        if (!fail(fault)) problem = "There is no fault \"" + fault + "\".\n" + boards_and_faults();
    }
}

Board::~Board() = default;

const std::string& Board::error() const { return problem; }

void Board::plug_into(platform::Host& host) {
    add_bridge(host);
    if (!chip || !problem.empty()) return;

    add_functions(*chip, host);
    host.serial.resize(std::max(host.serial.size(), uart_port + 1));
    host.serial[uart_port] = debug_uart(*chip);
}

bool Board::fail(std::string_view fault) { return chip && chip->faults.add(fault); }

void Board::repair() {
    if (chip) chip->faults.clear();
}

uint64_t Board::requests() const { return chip ? chip->faults.requests() : 0; }

size_t Board::ids_taken() const { return chip ? chip->own<Resources>().count() : 0; }

}
