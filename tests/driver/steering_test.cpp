#include "adapter/chip.h"
#include "bench.h"
#include "chip/chip_id.h"
#include "driver/config.h"
#include "driver/steering.h"
#include <gtest/gtest.h>

namespace {

using words = std::vector<uint32_t>;

// A device with two receive rings. The rings have ids, as if the driver were loaded.
struct Steering : testing::Test {
    Bench bench;
    lm_device& device = bench.device();

    Steering() {
        bench.board->inside().registers.keeps = {}; // the simulated board then has the registers of every chip
        um_set_lmdev_ring_num(device, "rx", 2);
        device.vnic_id = 3;
        device.settings.mtu[0] = 1500;
        device.rings.rx_ring_hw_id = {5, 6};
        device.rings.agg_ring_hw_id = {340};
        device.rings.cag_ring_hw_id[chip::rx_cmp] = {8, 9};
    }

    words read(uint32_t address, uint32_t count) {
        words values;
        for (uint32_t i = 0; i < count; ++i) values.push_back(lm_reg_rd(device, address + 4 * i));
        return values;
    }
};

TEST_F(Steering, WithoutRssAllGoesToTheFirstRing) {
    ASSERT_EQ(um_set_lmdev_rss(device, {}, 0, 0, 0), 0);
    EXPECT_EQ(read(0x1401000 + 8 * 3, 2), (words{1500 << 10 | 8, 1 << 11}));
    EXPECT_EQ(read(0x1440000 + 8 * 8, 2), (words{1 << 30 | 8 << 20 | 340 << 10 | 5, 1}));
}

TEST_F(Steering, TheChipsOwnFieldsHaveTheirPlaces) {
    const lm_vnic_lookup_req_t vnic = {.flags = 3, .mru = 1, .default_ring = 604, .extra = 0x41, .extra_mru = 2};
    lm_set_vnic_lookup(device, 1, vnic);
    EXPECT_EQ(read(0x1401008, 2), (words{0x08000C00, 0xC0000002}));

    device.driver_flag |= chip::p45;
    lm_set_vnic_lookup(device, 1, vnic);
    EXPECT_EQ(read(0x1448020, 5), (words{0x41, 0, 0, 0, 0xC0000001}));
    lm_set_cring_lookup(device, 0, {.valid = true, .second_valid = true, .extra_low = 7, .extra_high = 9});
    lm_set_cring_lookup(device, 1, {.second_valid = true, .extra_low = 7});
    EXPECT_EQ(read(0x1460010, 1), words{0xC0090007});
    EXPECT_EQ(read(0x1460030, 1), words{0});
}

TEST_F(Steering, LaterChipsHaveWideEntriesAndPlacedContexts) {
    device.driver_flag |= chip::p4 | chip::p45 | chip::skarrow_rev1;
    ASSERT_EQ(um_set_lmdev_cos(device, 0x21, 2, 1), 0);
    EXPECT_EQ(read(0x1404040, 1), words{0x010A});
    EXPECT_EQ(read(0x1448000 + 32 * 3, 5), (words{0, 0x80000001, 0, 0, 1500}));
    EXPECT_EQ(read(0x1446004, 1), words{4});
    EXPECT_EQ(read(0x1420000 + 4 * 70, 4), (words{0, 1, 0, 0}));
    EXPECT_EQ(read(0x1460020, 4), (words{6, 340, 9, 6}));

    ASSERT_EQ(um_set_lmdev_hash_key(device, {}, 5), 0);
    EXPECT_EQ(read(0x1446014, 1), words{21});
    EXPECT_EQ(read(0x1420000 + 4 * (320 + 126), 4), (words{0, 1, 0, 0}));
}

}
