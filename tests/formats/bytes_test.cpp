#include "formats/bits.h"
#include "formats/crc.h"
#include "noise.h"
#include <array>
#include <gtest/gtest.h>

using namespace formats;

TEST(Bytes, AReaderThatRanOutStaysOut) {
    const uint8_t data[] = {1, 2, 3, 4, 5, 6, 7, 8, 9, 10};
    reader in(data);
    EXPECT_EQ(in.get<uint16_t>(), 0x0201);
    EXPECT_EQ(in.be16(), 0x0304);
    EXPECT_EQ(in.be32(), 0x05060708u);
    EXPECT_TRUE(in.ok());

    EXPECT_EQ(in.get<uint32_t>(), 0u); // only two bytes are left
    EXPECT_EQ(in.get<uint8_t>(), 0);
    EXPECT_TRUE(in.take(0).empty());
    EXPECT_FALSE(in.ok());
}

TEST(Bytes, NothingIsReadOrWrittenInPart) {
    std::vector<uint8_t> data{1, 2};
    put(data, swapped(uint16_t{0x0304}));
    EXPECT_TRUE(put(data, 2, uint16_t{0x0605}));
    for (const uint64_t offset : {3ul, 4ul, 5ul, ~0ul}) {
        EXPECT_FALSE(put(data, offset, uint16_t{0xFFFF}));
        EXPECT_EQ(get<uint16_t>(data, offset), 0);
    }
    EXPECT_EQ(get<uint32_t>(data), 0x06050201u);
}

TEST(BitsNoise, AFieldIsItsBitsOneByOne) {
    Noise noise;
    for (int round = 0; round < 5000; ++round) {
        const std::array<uint32_t, 4> before{noise.word(), noise.word(), noise.word(), noise.word()};
        const field where{static_cast<uint16_t>(noise.below(140)), static_cast<uint8_t>(noise.below(65))};
        const uint64_t value = uint64_t{noise.word()} << 32 | noise.word();

        auto expected = before;
        uint64_t old = 0;
        for (unsigned i = 0, bit = where.low; i < where.width && bit < 128; ++i, ++bit) {
            old |= uint64_t{before[bit / 32] >> bit % 32 & 1} << i;
            if ((old ^ value) >> i & 1) expected[bit / 32] ^= 1u << bit % 32;
        }
        auto words = before;
        set(words, where, value);
        ASSERT_EQ(get(before, where), old) << where.low << " " << +where.width;
        ASSERT_EQ(words, expected) << where.low << " " << +where.width;
    }
}

TEST(Crc, EveryFormGivesTheStandardsCheckValue) {
    const uint32_t words[] = {0x31323334, 0x35363738};
    EXPECT_EQ(crc32(bytes_in("123456789")), 0xCBF43926);
    EXPECT_EQ(crc32(bytes_in("6789"), crc32({}, crc32(bytes_in("12345")))), 0xCBF43926);
    EXPECT_EQ(crc32(bytes_in("9"), crc32(swapped_words(bytes_of_row(std::span(words))))), 0xCBF43926);

    std::string item = "123456789....";
    EXPECT_FALSE(is_sealed(bytes_in(item)));
    seal({reinterpret_cast<uint8_t*>(item.data()), item.size()});
    EXPECT_EQ(item, "123456789\x26\x39\xF4\xCB");
    EXPECT_TRUE(is_sealed(bytes_in(item)));
    EXPECT_FALSE(is_sealed({}));
}
