#include "formats/nvram/config.h"
#include "formats/crc.h"

void initialize_nvm_xcfg_metadata_block(std::span<uint8_t> block, xcfg_kind kind) {
    const auto& groups = formats::layout_of(kind).group_words;
    formats::put(block, 0, uint32_t{std::size(formats::xcfg_layouts[0].group_words)});

    uint32_t place = 4, offset = xcfg_header_size;
    for (const uint32_t words : groups) {
        formats::put(block, place, words << 16 | offset);
        place += 4;
        offset += 4 * words;
    }
    formats::seal(block);
}
