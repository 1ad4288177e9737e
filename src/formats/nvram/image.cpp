#include "formats/nvram/image.h"
#include <cstddef>
#include <numeric>

using formats::bytes, formats::get;

namespace {

struct image_kind {
    uint16_t type;
    uint32_t magic;
    uint8_t code[3];
};

// clang-format off
constexpr image_kind kinds[] = {
    {NVM_TYPE_CFW,  fw_boot_image_magic, {7, 7, 0}},
    {NVM_TYPE_CFW,  fw_image_magic,      {5, 19, 3}},
    {NVM_TYPE_CFW2, fw_boot_image_magic, {7, 7, 0}},
    {NVM_TYPE_CFW2, fw_image_magic,      {5, 19, 3}},
    {NVM_TYPE_CFWP, fw_image_magic,      {21, 19, 3}},
    {NVM_TYPE_AFW,  fw_image_magic,      {6, 19, 3}},
    {NVM_TYPE_AFW,  fw_image_magic,      {7, 19, 3}},
    {NVM_TYPE_AFW,  fw_image_magic,      {13, 19, 3}},
    {NVM_TYPE_AFWP, fw_image_magic,      {15, 19, 3}},
    {NVM_TYPE_KFW,  fw_image_magic,      {17, 19, 3}},
    {NVM_TYPE_KFWP, fw_image_magic,      {18, 19, 3}},
    {NVM_TYPE_BFW,  fw_image_magic,      {19, 19, 3}},
    {NVM_TYPE_BFWP, fw_image_magic,      {20, 19, 3}},
    {NVM_TYPE_TFW,  fw_image_magic,      {8, 19, 3}},
    {NVM_TYPE_TFWP, fw_image_magic,      {16, 19, 3}},
};
// clang-format on

}

uint16_t formats::type_of_tag(uint32_t tag) {
    switch (tag) {
    case 0x31636200: return NVM_TYPE_CFW;
    case 0x32636200: return NVM_TYPE_CFW2;
    case 0x36636269: return NVM_TYPE_IBOOT;
    case 0x62690000: return NVM_TYPE_IB_CFG;
    case 0x65703379: return NVM_TYPE_PCIE;
    case 0x6D637100: return NVM_TYPE_QCM;
    default: return unknown_type;
    }
}

bool validate_image_type(bytes image, uint16_t type) {
    if (!formats::is_processor_image(type)) return type != NVM_TYPE_UNUSED;

    const auto header = get<fw_image_hdr_t>(image);
    return std::ranges::any_of(kinds, [&](const image_kind& kind) {
        return kind.type == type && kind.magic == header.magic && std::ranges::equal(kind.code, header.code);
    });
}

void Strip8bytes(std::vector<uint8_t>& image) {
    constexpr size_t block = 256, most_markers = 2;
    constexpr uint32_t marker = 0x60216021;

    std::vector<uint8_t> content;
    content.reserve(image.size());
    for (size_t at = 0; at < image.size();) {
        formats::append(content, formats::slice(image, at, std::min(block, image.size() - at)));
        at += block;
        for (size_t n = 0; n < most_markers && get<uint32_t>(image, at) == marker; ++n) at += sizeof marker;
    }
    image = std::move(content);
}

bool nvm_fix_option_rom_ids(std::span<uint8_t> image, uint16_t vendor_id, uint16_t device_id) {
    if (get<uint16_t>(image) != rom_signature) return true;

    const auto header = get<rom_header_t>(image);
    const size_t summed = header.blocks * rom_block;
    if (header.pci_data < sizeof header || header.pci_data + sizeof(rom_pci_data_t) > image.size()) return false;

    auto pci = get<rom_pci_data_t>(image, header.pci_data);
    if (pci.vendor_id == vendor_id && pci.device_id == device_id) return true;
    if (pci.code_type == rom_legacy_code && summed > image.size()) return false;

    pci.vendor_id = vendor_id;
    pci.device_id = device_id;
    formats::put(image, header.pci_data, pci);
    if (pci.code_type != rom_legacy_code) return true;

    uint8_t& checksum = image[offsetof(rom_header_t, checksum)];
    checksum = 0;
    checksum = static_cast<uint8_t>(-std::accumulate(image.data(), image.data() + summed, 0));
    return true;
}
