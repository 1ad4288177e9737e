#include "adapter/nvram/configuration.h"
#include "formats/maker.h"
#include "formats/nvram/config.h"

namespace adapter {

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
