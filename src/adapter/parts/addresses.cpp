#include "adapter/parts/addresses.h"
#include "adapter/nvram/configuration.h"
#include "formats/maker.h"
#include "formats/nvram/config.h"

namespace adapter {

namespace {

// Returns a function's MAC address from its configuration block. If the NVRAM has no such block, the address consists
// of the maker's prefix and the PCI function's number.
MacAddress permanent_address(const Nvram& nvram, uint8_t function) {
    MacAddress address = {maker::oui[0], maker::oui[1], maker::oui[2], 0, 0, function};
    const nvm_dir_entry_t* const item = nvram.find_item(NVM_TYPE_FCFG, function);
    if (!item || item->data_length != nvm_cfg_size) return address;

    const formats::bytes block = nvram.data(*item);
    formats::put(address, 0, formats::swapped(formats::get<uint16_t>(block, in_function::mac_high)));
    formats::put(address, 2, formats::swapped(formats::get<uint32_t>(block, in_function::mac_low)));
    return address;
}

}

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
