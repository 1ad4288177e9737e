#include "adapter/nvram/factory.h"
#include "formats/crc.h"
#include "formats/maker.h"
#include <cstddef>
#include <numeric>

namespace adapter {

namespace {

using formats::put, formats::version;
using Bytes = std::vector<uint8_t>;

constexpr size_t header_room = 96;
constexpr uint8_t main_firmware = 5, firmware_patch = 21; // kinds of images, as their headers name them

uint32_t as_word(const version& release) { return formats::reader(release).be32(); }

// Returns bytes that look like code. They are different for each type and release, so that a test notices old or
// misplaced data.
Bytes code(uint16_t type, const version& release, size_t size) {
    Bytes image(size);
    uint32_t state = as_word(release) ^ type * 0x9E3779B9u;
    for (size_t at = header_room; at < size; at += 4) put(image, at, state = state * 1664525 + 1013904223);
    return image;
}

Image sealed(uint16_t type, uint16_t ordinal, Bytes image) {
    formats::seal(image);
    return {{type, ordinal}, std::move(image)};
}

Image processor_image(uint16_t type, uint8_t kind, const version& release, size_t size) {
    Bytes image = code(type, release, size);
    put(image, 0, fw_image_hdr_t{fw_image_magic, 0, {kind, 19, 3}, "simulated", 0, as_word(release)});
    return sealed(type, 0, std::move(image));
}

// Returns an image that holds its version at OFFSET: the major, the minor and the build number, with one byte each.
Bytes with_version_at(size_t offset, uint16_t type, const version& release, size_t size) {
    Bytes image = code(type, release, size);
    std::copy_n(release.begin(), 3, &image[offset]);
    return image;
}

Image with_trailer(uint16_t type, const version& release, size_t size) {
    constexpr uint8_t as_numbers = 1;
    image_trailer_t trailer = {0, as_numbers, 8, {}, 0, sizeof trailer, image_trailer_magic};
    for (size_t i = 0; i < release.size(); ++i) trailer.version[2 * i] = release[i];

    Bytes image = code(type, release, size);
    put(image, size - sizeof trailer, trailer);
    return {{type, 0, 0, nvm_attr_trailer}, std::move(image)};
}

Image runtime_image(uint16_t type, const version& release, size_t size) {
    constexpr size_t version_at = 56;
    Bytes image = code(type, release, size);
    put(image, version_at, as_word(release));
    return {{type}, std::move(image)};
}

Bytes rom_image(const Model& model, const version& release, uint8_t code_type, uint8_t indicator) {
    constexpr uint16_t pci_data = 0x20, version_header = 0x40, version_at = version_header + 28;
    constexpr uint8_t blocks = 16, pci_3_0 = 3;
    const auto revision = static_cast<uint16_t>(release[0] << 12 | release[1] << 8 | release[2]);

    Bytes image = code(NVM_TYPE_QBA, release, blocks * rom_block);
    put(image, 0,
        rom_header_t{
            .signature = rom_signature, .blocks = blocks, .version_header = version_header, .pci_data = pci_data});
    put(image, pci_data,
        rom_pci_data_t{rom_pci_data_signature,
                       maker::vendor_id,
                       model.device_id,
                       0,
                       sizeof(rom_pci_data_t),
                       pci_3_0,
                       {0, 0, 2},
                       blocks,
                       revision,
                       code_type,
                       indicator});
    put(image, version_at, as_word(release) >> 8);
    image[offsetof(rom_header_t, checksum)] = static_cast<uint8_t>(-std::accumulate(image.begin(), image.end(), 0));
    return image;
}

Image option_rom(const Model& model, const version& release) {
    Bytes chain = rom_image(model, release, rom_legacy_code, 0);
    formats::append(chain, rom_image(model, release, rom_efi_code, rom_last_image));
    return {{NVM_TYPE_QBA}, std::move(chain)};
}

}

std::vector<Image> factory_images(const Model& model, const version& release) {
    std::vector<Image> images = {
        processor_image(NVM_TYPE_CFW, main_firmware, release, 0x11400),
        processor_image(NVM_TYPE_CFW2, main_firmware, release, 0x9200),
        processor_image(NVM_TYPE_CFWP, firmware_patch, release, 0x600),
        option_rom(model, release),
        with_trailer(NVM_TYPE_AVS, release, 0x400),
        with_trailer(NVM_TYPE_PCIE, release, 0x1800),
        {{NVM_TYPE_PMACRO}, code(NVM_TYPE_PMACRO, release, 0x800)},
        {{NVM_TYPE_QCM}, with_version_at(16, NVM_TYPE_QCM, release, 0x1400)},
        sealed(NVM_TYPE_IBOOT, 0, with_version_at(9, NVM_TYPE_IBOOT, release, 0x2400)),
    };
    for (uint16_t port = 0; port < model.functions; ++port)
        images.push_back(sealed(NVM_TYPE_IB_CFG, port, Bytes(0x400)));
    if (model.has_dazorez()) { // these chips boot securely, and need more images
        images.push_back(with_trailer(NVM_TYPE_SBI, release, 0x2000));
        images.push_back(runtime_image(NVM_TYPE_SRT, release, 0x3000));
        images.push_back(runtime_image(NVM_TYPE_CRT, release, 0x5000));
    }
    return images;
}

}
