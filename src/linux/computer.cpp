#include "linux/computer.h"
#include "adapter/model.h"
#include "formats/text.h"
#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <ctime>

namespace platform {

namespace {

// A PCI function in a slot of the computer. The person at the computer puts one board after another into this slot,
// as a list says. After the last board of the list, each new board is of the same kind as the last one.
class Place : public PciFunction {
public:
    Place(Location at, const size_t& line_round, size_t rounds) : boards(rounds), where(at), round(line_round) {}

    Location location() const override { return where; }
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

    const Location where;
    const size_t& round;
};

}

Computer::Computer() : clock(static_cast<uint64_t>(std::time(nullptr)) * 1'000'000'000) {
    const char* const named = std::getenv("TDWX_BOARD");
    uint8_t slot = 0;
    const std::string_view host = named && *named ? named : adapter::models[0].name;
    for (const std::string_view boards_of_slot : formats::split(host, '+'))
        plug(formats::split(boards_of_slot, ','), slot++);
}

void Computer::plug(std::span<const std::string_view> row, uint8_t slot) {
    std::vector<Place*> places;
    for (size_t number = 0; number < row.size(); ++number) {
        adapter::Board& board = boards.emplace_back(clock, memory, row[number], ".", slot);
        if (!board.error().empty()) {
            std::fprintf(stderr, "TDWX_BOARD: %s\n", board.error().c_str());
            std::exit(1);
        }
        if (row.size() == 1) return board.plug_into(host);

        Host alone{clock, memory, console, system};
        board.plug_into(alone);
        for (auto& function : alone.functions) {
            auto place = std::ranges::find(places, function->location(), &Place::location);
            if (place == places.end()) {
                auto added = std::make_unique<Place>(function->location(), round, row.size());
                place = places.insert(place, added.get());
                host.functions.push_back(std::move(added));
            }
            (*place)->boards[number] = std::move(function);
        }
    }
}

}
