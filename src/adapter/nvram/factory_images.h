// The firmware of a simulated board: images that nothing runs, with the headers, versions and checksums of real ones.
#pragma once
#include "formats/nvram/image.h"

namespace adapter {

struct Model;

struct Image {
    nvm_dir_entry_t entry; // type, ordinal and attributes
    std::vector<uint8_t> data;
};

inline constexpr formats::version factory_release = {1, 0, 0, 0};

std::vector<Image> factory_images(const Model& model, const formats::version& release = factory_release);

}
