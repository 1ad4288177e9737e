#include "adapter/parts/addresses.h"

namespace adapter {

Addresses::Addresses(Chip& board) : chip(board) {
    board.firmware.at_start([this](const std::string&) {
        loaded.clear();
        for (uint8_t function = 0; function < chip.model.functions; ++function)
            loaded.push_back(permanent_address(chip.nvram, function));
    });
}

MacAddress Addresses::of(uint8_t function) const {
    return function < loaded.size() ? loaded[function] : permanent_address(chip.nvram, function);
}

}
