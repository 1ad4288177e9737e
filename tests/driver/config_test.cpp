// Tests when a VNIC belongs to another PCI function. Also tests a setting that the driver refuses: no command shows
// this, because `lmdev` refuses the setting first.
#include "driver/config.h"
#include "loaded.h"
#include <gtest/gtest.h>

TEST(Settings, OnlyANeighbourOnTheSameAdapterHoldsTheVnic) {
    DriverBench bench;
    struct Elsewhere : Listener {
        using Listener::Listener;
        platform::Location location() const override { return {0, 5, 0, 0}; }
    } other_bus(bench.wire, bench.memory);
    const lm_device of_another_adapter(other_bus);

    lm_device& running = *br_devices()[1]->device;
    running.state = drv_state::running;
    EXPECT_TRUE(driver::vnic_is_anothers(bench.function));
    EXPECT_FALSE(driver::vnic_is_anothers(of_another_adapter));
    running.state = drv_state::setup;
}

TEST(Settings, OneBadDepthStoresNone) {
    Bench bench;
    lm_device& device = bench.device();
    EXPECT_EQ(um_set_bd_depth(device, {1, 2, 0, 0}), -1);
    EXPECT_EQ(um_get_bd_info(device, chip::tx_ring, 0).depth, 0u);
}
