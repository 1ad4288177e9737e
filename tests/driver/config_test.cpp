// What the settings refuse, where the command has refused it before them.
#include "bench.h"
#include "driver/config.h"
#include <gtest/gtest.h>

TEST(Settings, OneBadDepthStoresNone) {
    Bench bench;
    lm_device& device = bench.device();
    EXPECT_EQ(um_set_bd_depth(device, {1, 2, 0, 0}), -1);
    EXPECT_EQ(um_get_bd_info(device, chip::tx_ring, 0).depth, 0u);
}
