/*
 * Checks how ring identifiers are handed out and how a transmit ring is chosen. Identifiers come
 * from pools whose ranges depend on the chip and the ring type. Both the pools and the transmit
 * policy live outside the device, so each test gives back what it took and restores the policy
 * before it ends.
 */
#include "bench.h"
#include "chip/instance/rings.h"
#include <gtest/gtest.h>

namespace {

// The values are the type numbers that the ring functions take, so the order counts: l2_cmpl is 0
// and no_type is 6.
enum : uint8_t { l2_cmpl, tx, rx, roce_cmpl, rx_agg, nq, no_type };

}

TEST(RingIds, LieInTheRangeOfTheirTypeAndChip) {
    struct {
        uint8_t cfg_id, type;
        uint32_t first, count;
    } const cases[] = {
        {5, l2_cmpl, 0, 4096}, {5, tx, 0, 4096},   {5, nq, 0, 4096},      {5, rx, 0, 340}, {5, roce_cmpl, 0, 484},
        {5, rx_agg, 340, 144}, {7, rx, 0, 1040},   {16, rx_agg, 0, 2080}, {16, rx, 0, 0},  {23, rx, 0, 1280},
        {9, rx_agg, 256, 256},  {24, rx_agg, 0, 0}, {5, no_type, 0, 0},
    };
    Bench bench;
    lm_device& device = bench.device();
    for (const auto& c : cases) {
        // In a failure message, 53 means chip 5 and type 3.
        SCOPED_TRACE(c.cfg_id * 10 + c.type);
        device.chip_cfg_id = c.cfg_id;
        uint32_t id = 0, count = 0;
        // Takes identifiers until none is left. They must come in rising order without a gap.
        for (; lm_hw_alloc_resource_id(device, c.type, id) == 0; ++count) EXPECT_EQ(id, c.first + count);
        EXPECT_EQ(count, c.count);
        // Identifiers that stayed taken would be missing in the next case.
        for (; count > 0; --count) EXPECT_EQ(lm_hw_free_resource_id(c.type, c.first + count - 1), 0);
        EXPECT_EQ(lm_hw_free_resource_id(c.type, c.first), 1);
    }
    EXPECT_EQ(lm_hw_free_resource_id(rx, 1280), 1);
}

TEST(RingIds, AreSharedByTypesOfOnePool) {
    Bench bench;
    lm_device& device = bench.device();
    uint32_t id = 9;
    ASSERT_EQ(lm_hw_alloc_resource_id(device, l2_cmpl, id), 0);
    ASSERT_EQ(lm_hw_alloc_resource_id(device, nq, id), 0);
    EXPECT_EQ(id, 1u);
    ASSERT_EQ(lm_hw_alloc_resource_id(device, rx, id), 0);
    EXPECT_EQ(id, 0u);
    // This frees the identifier that l2_cmpl took, since tx, l2_cmpl and nq draw on one pool. The
    // lowest free number is given next.
    EXPECT_EQ(lm_hw_free_resource_id(tx, 0), 0);
    ASSERT_EQ(lm_hw_alloc_resource_id(device, tx, id), 0);
    EXPECT_EQ(id, 0u);
    EXPECT_EQ(lm_hw_free_resource_id(tx, 0) | lm_hw_free_resource_id(tx, 1) | lm_hw_free_resource_id(rx, 0), 0);
}

TEST(TransmitRing, FollowsThePolicy) {
    Bench bench;
    lm_device& device = bench.device();
    device.settings.tx_ring_cnt = 3;
    const auto next_four = [&] {
        std::vector<uint32_t> rings(4);
        for (uint32_t& ring : rings) ring = lm_hwrm_get_tx_ring_id(device);
        return rings;
    };
    EXPECT_EQ(next_four(), (std::vector<uint32_t>{0, 0, 0, 0}));
    EXPECT_EQ(lm_hwrm_set_tx_ring_type("RR", 7), 0);
    // The 7 has no effect with this policy: the rings run from 0 to tx_ring_cnt - 1 and start
    // over.
    EXPECT_EQ(next_four(), (std::vector<uint32_t>{0, 1, 2, 0}));
    EXPECT_EQ(lm_hwrm_set_tx_ring_type("PKT", 0), 0);
    EXPECT_EQ(lm_hwrm_set_tx_ring_type("rr", 0), 1);
    // The refused name in lower case leaves PKT in force.
    EXPECT_EQ(next_four(), (std::vector<uint32_t>(4, 0xFFFF)));
    EXPECT_EQ(bench.console.written, "lm_hwrm_set_tx_ring_type: Type error Only can be (FIX,RR,PKT)\n");
    EXPECT_EQ(lm_hwrm_set_tx_ring_type("FIX", 2), 0);
    EXPECT_EQ(next_four(), (std::vector<uint32_t>(4, 2)));
    lm_hwrm_set_tx_ring_type("FIX", 0);
}
