#include "formats/nvram/nvram.h"
#include <gtest/gtest.h>

TEST(Item, LiesInFlashOfUpTo32MiB) {
    constexpr uint32_t mib = 1 << 20;
    const struct {
        uint32_t offset, room, data_length;
        bool sound;
    } cases[] = {
        {31 * mib, mib, mib, true},
        {31 * mib, mib + 1, mib, false},
        {0xFFFFFFFF, 2, 1, false},
        {mib, mib, mib + 1, false},
    };
    for (const auto& [offset, room, data_length, sound] : cases)
        EXPECT_EQ(formats::is_sound({.offset = offset, .length = room, .data_length = data_length}), sound) << offset;
}
