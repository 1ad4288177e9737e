// What the factory writes into the NVRAM of a simulated board.
#pragma once
#include "adapter/model.h"
#include "adapter/nvram/nvram.h"
#include "formats/nvram/image.h"

namespace adapter {

inline constexpr formats::version factory_release = {1, 0, 0, 0};

struct Image {
    nvm_dir_entry_t entry; // only its type, ordinal and attributes are set
    std::vector<uint8_t> data;
};

// Returns the board's firmware images. Nothing runs them, but they have the headers, versions and checksums of real
// images.
std::vector<Image> factory_images(const Model& model, const formats::version& release);

// Writes the identity of the board, the wiring of its ports, and the firmware images.
void write_factory_content(Nvram& nvram, const Model& model, const formats::version& release = factory_release);

}
