// The input is a file for `nvm upgrade` or `nvm prg`, or an item of the NVRAM. It is read as several types of images.
#include "formats/nvram/image.h"
#include "target.h"

void fuzz(formats::bytes data) {
    const auto size = static_cast<uint32_t>(data.size());
    for (const uint16_t type :
         {NVM_TYPE_CFW, NVM_TYPE_QBA, NVM_TYPE_AVS, NVM_TYPE_QCM, NVM_TYPE_IBOOT, NVM_TYPE_SBI, NVM_TYPE_SRT}) {
        validate_image_type(data, type);
        nvm_get_image_version(data, type);
        for (const uint16_t attr : {uint16_t{0}, nvm_attr_trailer})
            require(formats::listed_version({type, 0, 0, attr, 0, size, size}, formats::reader_of(data)).has_value());
    }

    std::vector<uint8_t> image(data.begin(), data.end());
    require(nvm_fix_option_rom_ids(image, 0x1234, 0x5678) || std::ranges::equal(image, data));
    Strip8bytes(image);
    require(image.size() <= size && image.size() >= size - size / 256 * 8);
}
