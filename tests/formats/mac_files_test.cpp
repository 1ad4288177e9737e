#include "formats/mac_files.h"
#include <gtest/gtest.h>

TEST(MacTexts, GiveTheirOctetsAsNumbers) {
    constexpr std::string_view mac = "02:7d:5A:10:fe:01";
    EXPECT_EQ(mac_str_hi16_to_u32(mac), 0x027du);
    EXPECT_EQ(mac_str_to_u32(mac.substr(6)), 0x5a10fe01u);
    EXPECT_EQ(mac_str_lo24_to_u32(mac), 0x10fe01u);
    EXPECT_EQ(mac_str_lo24_to_u32("10:fe:01"), 0x10fe01u);
    EXPECT_EQ(mac_str_to_u32("12:34"), 0x12340000u);
    EXPECT_EQ(mac_str_lo24_to_u32(""), 0u);
}
