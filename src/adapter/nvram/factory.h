// What the factory leaves in the NVRAM of a simulated board.
#pragma once
#include "adapter/model.h"
#include "adapter/nvram/nvram.h"
#include "formats/nvram/image.h"

namespace adapter {

inline constexpr formats::version factory_release = {1, 0, 0, 0};

struct Image {
    nvm_dir_entry_t entry; // type, ordinal and attributes
    std::vector<uint8_t> data;
};

// Its firmware: images that nothing runs, with the headers, versions and checksums of real ones.
std::vector<Image> factory_images(const Model& model, const formats::version& release);

// Who the board is, how its ports are wired, and those images.
void write_factory_content(Nvram& nvram, const Model& model, const formats::version& release = factory_release);

}
