#include "formats/nvram/image.h"
#include <gtest/gtest.h>
#include <numeric>

namespace {

using formats::put;
using Bytes = std::vector<uint8_t>;

const std::string second_line = "\n" + std::string(45, ' ');

TEST(Image, HeaderMustFitItsType) {
    struct {
        uint16_t type;
        fw_image_hdr_t header;
        bool valid;
    } const cases[] = {
        {4, {0x1A425542, 0, {7, 7, 0}}, true},
        {4, {0x1A425542, 0, {7, 7, 1}}, false},
        {18, {0x1A4E5643, 0, {5, 19, 3}}, true},
        {3, {0x1A4E5643, 0, {5, 19, 3}}, false},
        {10, {0x1A4E5643, 0, {13, 19, 3}}, true},
        {10, {0x1A4E5643, 0, {8, 19, 3}}, false},
        {17, {0x1A4E5643, 0, {16, 19, 3}}, true},
        {17, {0x1A425542, 0, {16, 19, 3}}, false},
        {8, {}, true},
        {0, {}, false},
    };
    for (const auto& c : cases) EXPECT_EQ(validate_image_type(formats::bytes_of(c.header), c.type), c.valid) << c.type;
    EXPECT_FALSE(validate_image_type(formats::bytes_of(cases[0].header).first(8), 4));
}

TEST(Image, MarkersGoOnlyBehindABlock) {
    struct {
        size_t size;
        std::vector<size_t> markers;
        size_t left;
    } const cases[] = {{600, {256, 260}, 592}, {600, {256}, 596}, {600, {256, 260, 264}, 592},
                       {260, {256}, 256},      {600, {252}, 600}, {0, {}, 0}};
    for (const auto& c : cases) {
        Bytes image(c.size);
        for (const size_t at : c.markers) put(image, at, 0x60216021);
        Strip8bytes(image);
        EXPECT_EQ(image.size(), c.left);
    }
}

Bytes rom(uint8_t code_type, uint16_t revision, bool last) {
    Bytes image(512);
    put(image, 0, 0x01AA55);
    image[0x18] = 0x22; // deliberately not a multiple of four
    image[0x22 + 16] = 1;
    put(image, 0x22 + 18, revision);
    image[0x22 + 20] = code_type;
    image[0x22 + 21] = last ? 0x80 : 0;
    return image;
}

TEST(Image, OptionRomTakesTheIds) {
    Bytes legacy = rom(0, 0, true), efi = rom(3, 0, true), cut = legacy;
    ASSERT_TRUE(nvm_fix_option_rom_ids(legacy, 0x1234, 0x5678) && nvm_fix_option_rom_ids(efi, 0x1234, 0x5678));
    EXPECT_EQ(formats::get<uint32_t>(legacy, 0x26), 0x56781234u);
    EXPECT_EQ(std::accumulate(legacy.begin(), legacy.end(), 0) % 256, 0);
    EXPECT_EQ(formats::get<uint32_t>(efi, 0x26), 0x56781234u);
    EXPECT_EQ(efi[7], 0);
    cut.resize(511);
    EXPECT_FALSE(nvm_fix_option_rom_ids(cut, 0x1234, 0x5678));
}

TEST(Image, VersionsOfAnOptionRomsChain) {
    const auto listed = [](const Bytes& image) {
        return *formats::listed_version({NVM_TYPE_QBA}, formats::reader_of(image));
    };
    Bytes chain = rom(0, 0x4583, false);
    formats::append(chain, rom(3, 0x1203, true));
    EXPECT_EQ(listed(chain), "20. 5. 3. 0 LEGACY QBA" + second_line + " 1. 2. 3. 0 EFI");
    EXPECT_EQ(listed(rom(3, 0x1203, true)), " 1. 2. 3. 0 EFI");
    EXPECT_EQ(listed(rom(1, 0x1203, true)), " 0. 0. 0. 0");

    chain[0x22 + 12] = 3;
    chain[0x22 + 26] = 1;
    chain[0x22 + 16] = 0; // a length of 0 would lead to the same image again
    EXPECT_EQ(listed(chain), "20. 5. 3. 0 PCI30_CLP QBA");
}

TEST(Image, AnOptionRomIsComparedByItsWholeVersion) {
    Bytes image = rom(0, 0x4583, true);
    put(image, 8, uint16_t{0x40});
    put(image, 0x40 + 28, 0x01020304);
    EXPECT_EQ(formats::compared_version(image, NVM_TYPE_QBA), (formats::version{1, 2, 3, 4}));
}

TEST(Image, VersionsOfTrailers) {
    struct {
        uint8_t format, length;
        std::string text, rom_text;
    } const cases[] = {
        {1, 4, "256.770", "??00010203"},
        {2, 8, "0x0001020300040005", " 1.515. 4. 5"},
        {2, 255, "0x00010203000400050306070800090000", " 1.515. 4. 5" + second_line + "774.1800. 9. 0 EFI"},
        {3, 16, "PXE:1.2.3, EFI:6.7.8", "??00010203000400050306070800090000"},
        {9, 0, "??", "??"},
    };
    for (const auto& c : cases) {
        const image_trailer_t trailer = {0, c.format, c.length,  {0, 1, 2, 3, 0, 4, 0, 5, 3, 6, 7, 8, 0, 9},
                                         0, 32,       0x726C7254};
        EXPECT_EQ(nvm_format_trailer_version(trailer), c.text);
        EXPECT_EQ(nvm_format_rom_trailer_version(trailer), c.rom_text);
    }
}

}
