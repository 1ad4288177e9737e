// The simulated adapter: a board with its functions, firmware, NVRAM and debug UART, behind the interfaces of
// platform/.
#pragma once
#include "platform/platform.h"
#include <filesystem>
#include <memory>
#include <string>
#include <string_view>

namespace adapter {

struct Chip;

class Board {
public:
    // WORDS: a board's name, then its faults ("skarrow silent stuck=0x250000:0"); empty: the default board.
    // Its NVRAM is a file in FOLDER ("skarrow.nvram"), made with a factory content when there is none.
    // PLACE counts the host's boards before it, each with a bus, a debug UART and a file of its own ("skarrow2.nvram").
    Board(platform::Clock& clock, platform::Arena& memory, std::string_view words, const std::filesystem::path& folder,
          uint8_t place = 0);
    ~Board(); // its functions in the host are of no use after that

    const std::string& error() const; // why it can't be used; empty when it can
    void plug_into(platform::Host& host);

    void swap(); // for one like it: power has just come, and the host has given it no addresses

    bool fail(std::string_view fault); // a fault as in the words above; false: there is no such fault
    void repair();                     // no fault any more
    uint64_t requests() const;         // that have come to the firmware
    size_t ids_taken() const;          // rings, filters and the like that functions hold
    Chip& inside() { return *chip; }   // for tests that stand in for a block

private:
    const uint8_t place;
    std::unique_ptr<Chip> chip;
    std::string problem;
};

}
