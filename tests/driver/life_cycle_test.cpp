#include "adapter/chip.h"
#include "chip/instance/rings.h"
#include "driver/config.h"
#include "driver/loaded.h"
#include "host/memory.h"
#include "host/time.h"
#include "traffic/rings/chain.h"
#include "traffic/service.h"
#include "traffic/state.h"
#include <gtest/gtest.h>

namespace {

// Returns the next free id of each type of ring.
std::vector<uint32_t> next_ring_ids(const lm_device& device) {
    std::vector<uint32_t> ids;
    for (const uint8_t pool : {uint8_t{0}, uint8_t{2}, uint8_t{3}, uint8_t{4}}) {
        lm_hw_alloc_resource_id(device, pool, ids.emplace_back());
        lm_hw_free_resource_id(pool, ids.back());
    }
    return ids;
}

traffic::packet record(l2_packet_t::direction origin, uint32_t pipe = 0) {
    return std::make_shared<l2_packet_t>(l2_packet_t{.origin = origin, .pipe = pipe});
}

}

TEST(LifeCycle, NeedsAnAddressForTheDoorbells) { EXPECT_FALSE(DriverBench("nimbra unmapped=1").load()); }

TEST(LifeCycle, AStepThatFailsSaysSoAndLeavesNothingHeld) {
    using chip::settings;
    const struct {
        const char* told;
        void (*spoil)(settings&);
    } cases[] = {
        {"Physcial TX Ring Failed", [](settings& s) { s.tx_ring_cnt = 341, s.bd_page_size.fill(512); }},
        {"Physcial RX Ring Failed", [](settings& s) { s.rx_ring_cnt = 485, s.bd_page_size.fill(512); }},
        {"Physcial AGG Ring Failed", [](settings& s) { s.agg_ring_cnt = 145; }},
        {"Physcial COMP Ring Failed", [](settings& s) { s.cag_ring_cnt[0] = 605, s.bd_page_size.fill(512); }},
        {"failed with ejection STAT", [](settings& s) { s.stat_ejection = true, s.cag_ring_cnt[0] = 2; }},
        {"pages of 1000 bytes", [](settings& s) { s.bd_page_size[chip::cmp_ring] = 1000; }},
        {"pages of 65536 bytes", [](settings& s) { s.bd_page_size[chip::cmp_ring] = 65536; }},
        {"Cannot allocate", [](settings& s) { s.tx_ring_cnt = 1280; }},    // no memory for the rings
        {"Cannot allocate", [](settings& s) { s.rx_desc_cnt[0] = 1000; }}, // no memory for their buffers
        {"Cannot allocate 8589938688 ",
         [](settings& s) {
             s.eem[1] = {true, {{{false, 12}}}};
         }},
        {"not 14",
         [](settings& s) {
             s.eem[0] = {true, {{{false, 14}}}};
         }},
        {"lm_chip_init failed", [](settings& s) { s.agg_ring_cnt = 0; }},
        {"lm_chip_init failed", [](settings& s) { s.rss.on = true, s.rx_ring_cnt = s.cag_ring_cnt[1] = 0; }},
        {"lm_chip_init failed", [](settings& s) { s.cag_ring_cnt[1] = 341, s.bd_page_size.fill(512); }},
        {"lm_init_phy failed", [](settings& s) { s.req_line_speed = 0xE8; }},
    };
    DriverBench bench;
    const settings good = bench.settings;
    const auto held = bench.held();
    const auto ids = next_ring_ids(bench.function);
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        bench.console.written.clear();
        bench.settings = good;
        c.spoil(bench.settings);
        const uint32_t aggregation_rings = bench.settings.agg_ring_cnt;
        ASSERT_FALSE(bench.load());
        EXPECT_NE(bench.console.written.find(c.told), std::string::npos) << bench.console.written;
        EXPECT_EQ(bench.function.state, drv_state::setup);
        EXPECT_EQ(bench.settings.agg_ring_cnt, aggregation_rings);
        EXPECT_EQ(bench.held(), held);
        EXPECT_EQ(next_ring_ids(bench.function), ids);

        bench.settings = good;
        ASSERT_TRUE(bench.load());
        ASSERT_EQ(um_unload_drv(bench.function), 0);
    }
}

TEST(LifeCycle, MoreRoundsThanThereAreIdsLeakNothing) {
    DriverBench bench;
    const auto held = bench.held();
    const size_t stack = bench.function.resources.size() + 1; // the marker for the state SETUP stays on the stack
    for (int round = 0; round < 1100; ++round) {
        bench.settings.rx_desc_cnt[0] = 2;
        ASSERT_TRUE(bench.load()) << round;
        ASSERT_EQ(um_unload_drv(bench.function), 0);
    }
    EXPECT_EQ(bench.held(), held);
    EXPECT_EQ(bench.function.resources.size(), stack);
}

TEST(LifeCycle, WhatALoadLearnsOfItsFunctionGoesWithIt) {
    for (const uint32_t by_firmware : {0u, 1u}) {
        SCOPED_TRACE(by_firmware);
        DriverBench bench("", 1);
        lm_device& function = bench.function;
        const auto known = [&] { return std::tuple(function.driver_flag, function.port_num, function.max_vfs); };
        const auto before = known();
        hwrm_set_mode(function, by_firmware);
        bench.settings.device_mode = chip::device_mode::npar;
        bench.settings.req_line_speed = 0xE8;
        EXPECT_FALSE(bench.load());
        EXPECT_EQ(known(), before);

        bench.settings.req_line_speed = 0;
        ASSERT_TRUE(bench.load());
        um_enable_tpa(function, false);
        ASSERT_EQ(um_unload_drv(function), 0);
        EXPECT_EQ(known(), before);
    }
}

TEST(LifeCycle, EjectedStatisticsGetRingsOfTheirOwn) {
    DriverBench bench;
    bench.settings.stat_ejection = true;
    ASSERT_TRUE(bench.load());
    EXPECT_EQ(bench.function.rings.agg.size(), 2u);
    EXPECT_EQ(bench.function.rings.cag_ring_hw_id[chip::agg_cmp], (std::vector<uint16_t>{0, 1}));
    EXPECT_EQ(um_unload_drv(bench.function), 0);
    EXPECT_EQ(bench.settings.agg_ring_cnt, 1u);
}

TEST(LifeCycle, OfTheStatisticsOnlyTheFlowsOutlastAnUnload) {
    DriverBench bench;
    chip::statistics& stats = bench.function.stats;
    ASSERT_TRUE(bench.load());
    stats = {.collecting = true, .flows = {{7, {.tx_bytes = 60}}}, .driver = {3}};
    ASSERT_EQ(um_unload_drv(bench.function), 0);
    EXPECT_FALSE(stats.collecting);
    EXPECT_EQ(stats.driver[0], 0u);
    EXPECT_EQ(stats.flows[7].tx_bytes, 60u);
}

TEST(LifeCycle, BuffersAreCutFromFewBlocks) {
    DriverBench bench;
    bench.settings.mtu[0] = 1500;
    bench.settings.rx_desc_cnt[0] = 40;
    bench.settings.agg_len = 1000;
    ASSERT_TRUE(bench.load());

    const traffic::state& pools = traffic::state_of(bench.function);
    const auto& packets = pools.rx[0].all;
    ASSERT_EQ(packets.size(), 40u);
    EXPECT_EQ(packets[0].buffer.size(), 1600u);
    const uint64_t first = host::dma_address(packets[0].buffer.data());
    EXPECT_FALSE(bench.memory.at(first, 36 * 1600).empty()); // the first 36 buffers need 56 KiB
    EXPECT_TRUE(bench.memory.at(first, 36 * 1600 + 1).empty());
    EXPECT_EQ(host::dma_address(pools.agg[0].all[1].buffer.data()) % 64, 0u);
}

TEST(LifeCycle, BuffersStayUntilTheRingsAreOffAlsoWhenTheyDoNotDrain) {
    constexpr uint32_t receive_ring = 0x40D000, enabled = 1;
    DriverBench bench;
    hwrm_set_mode(bench.function, 0);
    ASSERT_TRUE(bench.load());
    const uint64_t buffer = host::dma_address(traffic::state_of(bench.function).rx[0].all[0].buffer.data());
    adapter::Bus& registers = bench.board->inside().registers;
    bool gone_too_early = false;
    bench.wire.written = [&] {
        gone_too_early |= registers.read(receive_ring) & enabled && bench.memory.at(buffer, 1).empty();
    };
    ASSERT_TRUE(bench.board->fail("stuck=0x216B84:1"));
    EXPECT_EQ(um_unload_drv(bench.function), -1);
    EXPECT_FALSE(gone_too_early);
    EXPECT_TRUE(bench.memory.at(buffer, 1).empty());
}

TEST(LifeCycle, AResetRingHasItsDescriptorsBack) {
    DriverBench bench;
    ASSERT_TRUE(bench.load());
    traffic::descriptors& pool = traffic::state_of(bench.function).tx[0];
    lm_bd_chain_t& chain = bench.function.rings.tx[0];
    pool.active_descq.push_back(pool.free_descq.front());
    pool.free_descq.pop_front();
    for (int i = 0; i < 2; ++i) lm_bd_chain_produce_bd(chain);

    EXPECT_EQ(um_tx_bd_reset(bench.function, all_rings), 0);
    EXPECT_EQ(pool.free_descq.size(), 500u);
    EXPECT_EQ(chain.bd_left, 2048);
}

TEST(LifeCycle, TheServiceRunsWhileInterruptsAreOnOrWhenPolled) {
    static int served;
    DriverBench bench;
    lm_device& device = bench.function;
    const auto served_in_a_wait = [] {
        served = 0;
        os_if_udelay(100);
        return served;
    };
    ASSERT_EQ(um_init_drv(device), 0);
    device.intr.service = [](lm_device&) { ++served; };
    EXPECT_EQ(served_in_a_wait(), 0);

    ASSERT_EQ(um_start_drv(device), 0);
    ASSERT_EQ(um_start_drv(device), 0);
    EXPECT_EQ(served_in_a_wait(), 1);
    um_intr_enable(device, false);
    EXPECT_EQ(served_in_a_wait(), 0);
    EXPECT_EQ(device.intr.ticks, 2u); // there is one timer, and it runs even while interrupts are off
    um_poll(device);
    EXPECT_EQ(served, 1);

    ASSERT_EQ(um_unload_drv(device), 0);
    um_intr_enable(device, true);
    um_poll(device);
    EXPECT_EQ(served, 1);
    EXPECT_EQ(served_in_a_wait(), 0);
    EXPECT_FALSE(device.intr.timer_attached);
}

TEST(Protocol, NumbersEachPipesPacketsUntilTheUnload) {
    DriverBench bench;
    lm_device& device = bench.function;
    const traffic::packet sent = record(l2_packet_t::direction::transmit, 7);
    EXPECT_EQ(um_proto_send(device, sent), -1);

    ASSERT_TRUE(bench.load());
    EXPECT_EQ(um_proto_send(device, record(l2_packet_t::direction::transmit, 1280)), -1);
    EXPECT_EQ(um_get_next_tseq(device, 7), 0u);
    EXPECT_EQ(um_get_next_tseq(device, 7), 1u);
    EXPECT_EQ(um_pick_next_tseq(device, 7), 2u);
    EXPECT_EQ(um_pick_next_tseq(device, 6), 0u);
    for (const uint32_t number : {5u, 3u}) {
        sent->tx = {.status = 0, .tseq = number};
        um_proto_complete_tx_packet(device, *sent);
        EXPECT_EQ(sent->tx.status, 1);
    }
    EXPECT_EQ(um_pick_last_posted_tseq(device, 7), 5u);

    ASSERT_EQ(um_unload_drv(device), 0);
    EXPECT_EQ(um_pick_next_tseq(device, 7), 0u);
}

TEST(Protocol, QueuesWhatComesUnlessTheHostLoopsItBack) {
    DriverBench bench;
    lm_device& device = bench.function;
    ASSERT_TRUE(bench.load());
    const auto first = record(l2_packet_t::direction::received), second = record(l2_packet_t::direction::received, 3);
    proto_indicate_rx_packet(device, first);
    proto_indicate_rx_packet(device, second);
    EXPECT_EQ(um_proto_receive(device), first);
    EXPECT_EQ(um_proto_receive(device), second);

    traffic::state_of(device).proto.host_loopback = true;
    second->rx.flags = 0x23;
    proto_indicate_rx_packet(device, second);
    EXPECT_EQ(um_proto_receive(device), nullptr);
    EXPECT_EQ(second->tx.flags, 0x41u);
    EXPECT_EQ(second->pipe, 0u);
    EXPECT_EQ(um_proto_send(device, record(l2_packet_t::direction::transmit)), -1);
    EXPECT_NE(bench.console.written.find("Host loopback mode on"), std::string::npos);
}
