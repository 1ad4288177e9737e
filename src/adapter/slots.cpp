#include "adapter/slots.h"
#include "adapter/config_space.h"
#include "formats/text.h"
#include <algorithm>
#include <cstdio>
#include <cstdlib>

namespace adapter {

namespace {

// A PCI function in a slot into which several boards are put, one after another.
class Place : public platform::PciFunction {
public:
    Place(platform::Location at, const size_t& line_round, size_t rounds)
        : boards(rounds), where(at), round(line_round) {}

    platform::Location location() const override { return where; }
    int config_read(uint32_t offset, int width, uint32_t& value) override {
        value = ~0u >> (32 - width * 8);
        return now() ? now()->config_read(offset, width, value) : 0;
    }
    int config_write(uint32_t offset, int width, uint32_t value) override {
        return now() ? now()->config_write(offset, width, value) : 0;
    }
    int bar_read(int bar, uint64_t offset, int width, uint64_t& value) override {
        value = ~uint64_t{0} >> (64 - width * 8);
        return now() ? now()->bar_read(bar, offset, width, value) : 0;
    }
    int bar_write(int bar, uint64_t offset, int width, uint64_t value) override {
        return now() ? now()->bar_write(bar, offset, width, value) : 0;
    }

    std::vector<std::unique_ptr<PciFunction>> boards; // null for a board that has no such function

private:
    PciFunction* now() const { return boards[std::min(round, boards.size() - 1)].get(); }

    const platform::Location where;
    const size_t& round;
};

}

Slots::Slots(Clock& clock, platform::Memory& memory) {
    const char* const named = std::getenv("TDWX_BOARD");
    const std::string_view names = named && *named ? named : models[0].name;
    for (const std::string_view names_of_slot : formats::split(names, '+')) {
        std::vector<Board*>& row = rows.emplace_back();
        for (const std::string_view name : formats::split(names_of_slot, ',')) {
            row.push_back(&boards.emplace_back(clock, memory, name, ".", static_cast<uint8_t>(rows.size() - 1)));
            if (row.back()->error().empty()) continue;

            std::fprintf(stderr, "TDWX_BOARD: %s\n", row.back()->error().c_str());
            std::exit(1);
        }
    }
}

void Slots::plug_into(Functions& functions, Ports& ports) {
    for (const auto& row : rows) {
        if (row.size() == 1) {
            row[0]->plug_into(functions, ports);
        } else {
            plug_series(row, functions);
        }
    }
}

void Slots::plug_series(std::span<Board* const> row, Functions& functions) {
    std::vector<Place*> places;
    for (size_t number = 0; number < row.size(); ++number) {
        Functions of_board;
        Ports unused;
        row[number]->plug_into(of_board, unused);
        for (auto& function : of_board) {
            auto place = std::ranges::find(places, function->location(), &Place::location);
            if (place == places.end()) {
                auto added = std::make_unique<Place>(function->location(), round, row.size());
                place = places.insert(place, added.get());
                functions.push_back(std::move(added));
            }
            (*place)->boards[number] = std::move(function);
        }
    }
}

void Slots::access_memory(uint64_t address, int width, uint64_t& value, bool writes) {
    const uint64_t slot = (address - first_address) / of_board;
    if (slot < rows.size() && board_in(rows[slot]).access_memory(address, width, value, writes)) return;
    if (!writes) value = ~uint64_t{0} >> (64 - width * 8);
}

void Slots::change_boards() {
    ++round;
    for (Board& board : boards) board.swap();
}

}
