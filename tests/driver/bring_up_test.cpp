// Tests the requests that start and stop a PCI function through the firmware: each field must be at its place in the
// request.
#include "chip/firmware/manuf.h"
#include "driver/config.h"
#include "driver/loaded.h"
#include <gtest/gtest.h>

namespace {

using numbers = std::vector<uint64_t>;

void set_receive_rings(chip::settings& settings, uint32_t count) {
    settings.rx_ring_cnt = settings.cag_ring_cnt[chip::rx_cmp] = count;
}

}

TEST(BringUp, TakesTwentyOneRequestsAndNineToStop) {
    DriverBench bench;
    ASSERT_TRUE(bench.load());
    EXPECT_EQ(bench.wire.types(),
              (std::vector<uint16_t>{0x00, 0x1D, 0x1F, 0x15, 0x11, 0x16, 0x50, 0x50, 0x50, 0x50, 0x60,
                                     0x40, 0x70, 0x42, 0x31, 0x31, 0x90, 0x93, 0x20, 0x21, 0x27}));
    bench.wire.requests.clear();
    ASSERT_EQ(um_unload_drv(bench.function), 0);
    EXPECT_EQ(bench.wire.types(), (std::vector<uint16_t>{0x91, 0x71, 0x41, 0x51, 0x51, 0x51, 0x51, 0x61, 0x1A}));
    EXPECT_EQ(bench.wire.fields<uint8_t>(0x51, 16), (numbers{1, 2, 2, 0}));
    EXPECT_EQ(bench.wire.fields<uint32_t>(0x1A, 16), numbers{1});
}

TEST(BringUp, FillsItsRequestsForTheSecondFunction) {
    const struct {
        uint16_t type;
        size_t offset;
        numbers halves; // 16 bits at this place, for each request of this type
    } cases[] = {
        {0x1D, 20, {0x17}},
        {0x1D, 24, {1}},
        {0x1D, 104, {221}},
        {0x1D, 108, {117}}, // registration
        {0x1F, 22, {1}},
        {0x1F, 24, {0x1000}},
        {0x1F, 28, {0x1000}},
        {0x11, 22, {1}}, // buffers, reset
        {0x50, 20, {0, 1, 2, 2}},
        {0x50, 40, {4096, 2048, 1024, 1024}}, // ring types, lengths
        {0x50, 44, {0, 0, 0, 340}},
        {0x50, 48, {10, 10, 0, 0}}, // logical ids, queues
        {0x50, 76, {2, 0, 0, 0}},
        {0x50, 36, {0, 0, 0, 0}}, // MSI-X, no pages
        {0x42, 20, {0x11}},
        {0x42, 28, {0xFFFF}},
        {0x42, 34, {9728}},
        {0x31, 16, {0, 1}}, // VNIC, queues
        {0x90, 20, {0x8003}},
        {0x90, 28, {0x0100}},
        {0x90, 36, {0xFFFF}},
        {0x90, 52, {0x0100}}, // filter
        {0x90, 72, {1}},
        {0x90, 76, {1}},
        {0x93, 20, {8}},
        {0x20, 16, {0}},
        {0x20, 20, {0x15B}},
        {0x20, 24, {1}},
        {0x20, 28, {0x0200}}, // port
        {0x20, 32, {0x64}},
        {0x20, 34, {0x7FA}},
        {0x20, 38, {3}},
        {0x21, 20, {2}},
        {0x21, 24, {1}},
        {0x27, 16, {1}},
    };
    DriverBench bench("", 1);
    ASSERT_TRUE(bench.load());
    for (const auto& c : cases)
        EXPECT_EQ(bench.wire.fields<uint16_t>(c.type, c.offset), c.halves)
            << std::hex << c.type << std::dec << " @" << c.offset;
    EXPECT_EQ(bench.function.svif, 5);
}

TEST(BringUp, RingsTakeTurnsInTheGroups) {
    DriverBench bench;
    set_receive_rings(bench.settings, 4);
    bench.settings.agg_ring_cnt = 2;
    bench.settings.cag_ring_cnt[chip::rx_cmp] = 6;
    ASSERT_TRUE(bench.load());
    EXPECT_EQ(bench.wire.fields<uint16_t>(0x60, 18), (numbers{0, 1, 2, 3, 0, 1}));
    EXPECT_EQ(bench.wire.fields<uint16_t>(0x60, 20), (numbers{4, 5, 4, 5, 4, 5})); // after the receive rings' ids
    EXPECT_EQ(um_unload_drv(bench.function), 0);
    EXPECT_EQ(bench.board->ids_taken(), 0u);
}

TEST(BringUp, TwoRingsMayShareACompletionSlot) {
    DriverBench bench;
    bench.settings.tx_ring_cnt = bench.settings.cag_ring_cnt[chip::tx_cmp] = 2;
    bench.settings.tx_ring_client[1] = 0;
    ASSERT_TRUE(bench.load());
    EXPECT_EQ(bench.wire.fields<uint16_t>(0x50, 46), (numbers{0, 0, 0, 0, 0, 0})); // the ring that the tool reads
    EXPECT_EQ(um_unload_drv(bench.function), 0);
    EXPECT_EQ(bench.board->ids_taken(), 0u);
}

TEST(BringUp, SpreadsByRssAndAggregates) {
    DriverBench bench;
    set_receive_rings(bench.settings, 3);
    bench.settings.rss.on = true;
    bench.settings.rss.key[39] = 0xFA;
    um_enable_tpa(bench.function, true);
    ASSERT_TRUE(bench.load());
    EXPECT_EQ(bench.wire.fields<uint32_t>(0x42, 20), numbers{0x12});
    EXPECT_EQ(bench.wire.fields<uint32_t>(0x46, 16), numbers{0x1B});
    const auto table = bench.memory.at(bench.wire.fields<uint64_t>(0x46, 24).at(0), 128);
    EXPECT_EQ((numbers{table[0], table[2], table[3], table[127]}), (numbers{0, 2, 0, 1}));
    EXPECT_EQ(bench.memory.at(bench.wire.fields<uint64_t>(0x46, 32).at(0), 40)[39], 0xFA);
    EXPECT_EQ(bench.wire.fields<uint32_t>(0x44, 16), numbers{9});
    EXPECT_EQ(bench.wire.fields<uint32_t>(0x44, 26), numbers{7 << 16 | 31});
}

TEST(BringUp, AsksForSpeedAndLoopback) {
    const struct {
        bool forced;
        uint8_t medium;
        uint64_t flags, enables, forced_speed, phy_loopback, mac_loopback;
    } cases[] = {
        {true, 3, 5, 0x140, 0x190, 0, 0}, {true, 0xFD, 5, 0x140, 0x190, 1, 1}, {false, 8, 1, 0x15B, 0, 1, 0},
        {false, 0xF6, 1, 0x15B, 0, 1, 0}, {false, 0xFC, 0, 0x15B, 0, 0, 0},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(int{c.medium});
        DriverBench bench;
        bench.settings.req_line_speed = 0x0E;
        bench.settings.forced_speed = c.forced;
        bench.settings.advertised_speeds = 0b10010;
        bench.settings.req_medium = c.medium;
        ASSERT_TRUE(bench.load());
        EXPECT_EQ(bench.wire.fields<uint32_t>(0x20, 16), numbers{c.flags});
        EXPECT_EQ(bench.wire.fields<uint32_t>(0x20, 20), numbers{c.enables});
        EXPECT_EQ(bench.wire.fields<uint16_t>(0x20, 26), numbers{c.forced_speed});
        EXPECT_EQ(bench.wire.fields<uint16_t>(0x20, 34), numbers{c.forced ? 0u : 0x472});
        EXPECT_EQ(bench.wire.fields<uint8_t>(0x20, 37), numbers{c.phy_loopback});
        EXPECT_EQ(bench.wire.fields<uint8_t>(0x21, 27), numbers{c.mac_loopback});
    }
}

TEST(BringUp, ForcesAChosenSpeedThatTheRequestCanName) {
    // Indices in the list of speeds that `lmdev set_speed` accepts.
    enum : uint32_t { at_1g = 2, at_10g = 4, at_25g = 6, at_50g = 8, at_100g, autoneg };
    // An index in the list of media that `lmdev set_medium` accepts.
    constexpr uint32_t hw_default = 3;
    const struct {
        int (*set)(lm_device&, uint32_t);
        uint32_t choice;
        uint64_t forced_speed; // 0 if the speed is negotiated
    } cases[] = {
        {um_set_speed, at_10g, 0x64},       {um_set_speed, at_25g, 0xFA}, {um_set_speed, at_50g, 0x1F4},
        {um_set_speed, at_1g, 0},           {um_set_speed, at_100g, 0},   {um_set_speed, autoneg, 0},
        {um_set_req_medium, hw_default, 0},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.choice);
        DriverBench bench;
        ASSERT_EQ(um_set_speed(bench.function, at_25g), 0);
        ASSERT_EQ(c.set(bench.function, c.choice), 0);
        ASSERT_TRUE(bench.load());
        EXPECT_EQ(bench.wire.fields<uint32_t>(0x20, 16), numbers{c.forced_speed ? 5u : 0u});
        EXPECT_EQ(bench.wire.fields<uint16_t>(0x20, 26), numbers{c.forced_speed});
    }
}

TEST(BringUp, ListsThePagesOfTransmitRingsFromTheLast) {
    DriverBench bench;
    bench.settings.bd_pte_depth = {1, 1, 0, 0};
    bench.settings.bd_page_size[chip::tx_ring] = 512;
    bench.settings.num_bd[chip::tx_ring] = 1000; // more entries than eight pages hold
    ASSERT_TRUE(bench.load());
    EXPECT_EQ(bench.wire.fields<uint16_t>(0x50, 36), (numbers{0, 0x109, 0x10C, 0}));
    EXPECT_EQ(bench.wire.fields<uint32_t>(0x50, 40), (numbers{4096, 1000, 1024, 1024}));

    const numbers tables = bench.wire.fields<uint64_t>(0x50, 24);
    const lm_bd_chain_t &tx = bench.function.rings.tx[0], &rx = bench.function.rings.rx[0];
    EXPECT_EQ(formats::get<uint64_t>(bench.memory.at(tables[1], 32 * 8)), tx.bd_chain_phy + 31 * 512);
    EXPECT_EQ(tx.next_bd, tx.bd_chain_virt + 31 * 512);
    EXPECT_EQ(formats::get<uint64_t>(bench.memory.at(tables[2], 4 * 8), 8), rx.bd_chain_phy + 4096);
}

TEST(BringUp, GoesOnOnlyWithAFirmwareThatMakesSense) {
    const struct {
        uint16_t type;
        size_t offset;
        uint16_t value;
        bool loads;
    } cases[] = {
        {0x00, 130, 8, true},    {0x00, 128, 2, false},     // the interface's minor and major version
        {0x15, 10, 3, false},    {0x15, 34, 0xFFFF, false}, // port, first virtual function
        {0x15, 36, 0xFF, false}, {0x15, 38, 257, false},    // how many, statistics contexts
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.offset);
        DriverBench bench;
        lm_set_stats_enable(bench.function, true);
        bench.wire.edit = [&](uint16_t type, std::span<uint8_t> response) {
            if (type == c.type) formats::put(response, c.offset, c.value);
        };
        EXPECT_EQ(bench.load(), c.loads);
    }
}

TEST(BringUp, LoadsOnTheSecondPortOfAQuillet) {
    DriverBench bench("nimbra stuck=0x260048:0x1720", 1);
    EXPECT_TRUE(bench.load());
}

TEST(BringUp, ADirectoryOfAnImpossibleSizeIsNotAskedFor) {
    const struct {
        std::array<uint32_t, 2> entries_and_length;
        size_t reads;
    } cases[] = {{{256, 64}, 1}, {{257, 24}, 0}, {{8, 3}, 0}, {{2, 0x80000000}, 0}};
    for (const auto& c : cases) {
        DriverBench bench;
        bench.wire.edit = [&](uint16_t type, std::span<uint8_t> response) {
            if (type == HWRM_NVM_GET_DIR_INFO) formats::put(response, 8, c.entries_and_length);
        };
        EXPECT_EQ(lm_read_dev_info(bench.function), 0);
        EXPECT_EQ(bench.wire.fields<uint16_t>(HWRM_NVM_GET_DIR_ENTRIES, 0).size(), c.reads) << &c - cases;
    }
}
