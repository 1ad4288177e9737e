// Tests the rings in situations that no command can bring about, by completions that are written by hand. Also compares
// the ring entries byte for byte.
#include "adapter/chip.h"
#include "adapter/parts/resources.h"
#include "chip/instance/rings.h"
#include "classify/init.h"
#include "classify/state.h"
#include "driver/loaded.h"
#include "host/memory.h"
#include "traffic/rings/completions.h"
#include "traffic/service.h"
#include "traffic/state.h"
#include <gtest/gtest.h>

namespace {

using words = std::array<uint32_t, 4>;

// In these tests, the test plays the chip's part. The simulated chip has lost its rings, and doesn't react to
// doorbells.
struct Rings : testing::Test, DriverBench {
    traffic::state& own = traffic::state_of(function);
    uint32_t written = 0;

    void SetUp() override {
        ASSERT_TRUE(load());
        board->inside().own<adapter::Resources>().rings = {};
    }

    void complete(words entry) {
        entry[2] |= 1;
        std::memcpy(traffic::entry_at(function.rings.cmp[0], written++), &entry, sizeof entry);
    }
    void complete(words first, words second) {
        complete(first);
        complete(second);
    }
    traffic::packet received() {
        um_poll(function);
        return um_proto_receive(function);
    }

    words sent_entry(uint32_t index) {
        return traffic::read_entry<words>(traffic::entry_at(function.rings.tx[0], index));
    }
    static traffic::packet frame(uint32_t length, std::vector<uint32_t> pieces) {
        const traffic::packet record = l2_main_genmagic(std::array<uint8_t, 6>{}, length - 116);
        l2_main_set_bd_lengths(*record, pieces);
        return record;
    }
    bool said(std::string_view text) const { return console.written.find(text) != std::string::npos; }
};

TEST_F(Rings, APacketBecomesALongEntryItsExtensionAndItsFurtherFragments) {
    const traffic::packet record = frame(1500, {14, 20, 1466});
    record->tx.flags = TX_FLAG_INSERT_VLAN | TX_FLAG_IP_XSUM | TX_FLAG_NO_CRC_GEN | TX_FLAG_COALESCE | TX_FLAG_FCOE_CRC;
    record->tx.vlan_tpid = 0x9100;
    record->vlan_tci = 0x123;
    ASSERT_EQ(um_proto_send(function, record), 0);
    ASSERT_EQ(um_proto_send(function, frame(116, {116})), 0);

    const uint32_t opaque = sent_entry(0)[1];
    const auto at = static_cast<uint32_t>(host::dma_address(record->pieces[0].data()));
    EXPECT_EQ(opaque >> 8, 1500u << 9);
    EXPECT_EQ(sent_entry(0), (words{14 << 16 | 0xC410, opaque, at, 0}));
    EXPECT_EQ(sent_entry(1), (words{0x206, 0, 0, 0x10020123}));
    EXPECT_EQ(sent_entry(2), (words{20 << 16 | 0x0400, opaque, at + 14, 0}));
    EXPECT_EQ(sent_entry(3), (words{1466 << 16 | 0x0440, opaque, at + 34, 0}));
    EXPECT_EQ(sent_entry(4)[0], 116u << 16 | 0x0250);
    EXPECT_EQ(sent_entry(4)[1], 116u << 17 | ((opaque + 4) & 0xFF));

    EXPECT_EQ(record->tx.status, 0);
    EXPECT_EQ(own.tx[0].active_descq[0]->size, 1500u);
    complete({0, opaque, 0x40});
    um_poll(function);
    EXPECT_EQ(record->tx.status, 1);
    EXPECT_EQ(function.rings.tx[0].bd_left, 2046);
    EXPECT_TRUE(said("TX_CMPL_ERRORS_DMA_ERROR") && said("Tx COMP Summary Error Flag is Wrong"));
}

TEST_F(Rings, TagsAndTunnelsGoThroughTheClassificationsRecords) {
    ASSERT_EQ(lm_cfa_init(function), 0);
    classify::engine_state& engine = classify::state_of(function, classify::tx);
    engine.active = {.format = classify::fmt_3, .index = 5, .bd_action = true, .spif = true, .vlan_action = 2};
    engine.fields.enable = true;
    function.hwrm.brought_up = false; // the firmware would leave the frame bare
    const traffic::packet tagged = frame(116, {116}), wrapped = frame(116, {116});
    tagged->tx = {.flags = TX_FLAG_INSERT_VLAN, .vlan_tpid = 0x8100};
    wrapped->tx = {.flags = TX_FLAG_TUN_ENCAP, .tun_encap = {0x3C, 0x51}};
    for (const auto& record : {tagged, tagged, wrapped}) ASSERT_EQ(um_proto_send(function, record), 0);

    const uint32_t action = lm_cfa_act_rec_base(function, classify::tx, engine.action_address);
    ASSERT_NE(action, 0u);
    EXPECT_EQ(sent_entry(1), (words{0, 0, action << 16, 0}));
    EXPECT_EQ(sent_entry(3), (words{0, 0, 0, 0x10010000})); // the action record's setting is used for one packet only
    EXPECT_EQ(sent_entry(5), (words{0, 0, action << 16, 0}));
    function.hwrm.brought_up = true;
}

TEST_F(Rings, WhatEntriesCantDescribeProducesNone) {
    const traffic::packet tiny = frame(116, {116}), holed = frame(116, {14, 102}), many = frame(116, {116});
    tiny->pieces[0] = tiny->pieces[0].first(13);
    holed->pieces.push_back({});
    many->pieces.assign(34, many->pieces[0]);

    EXPECT_EQ(um_proto_send(function, std::make_shared<l2_packet_t>()), -1);
    EXPECT_TRUE(said("Invalid frag count."));
    EXPECT_EQ(um_proto_send(function, tiny), -1);
    EXPECT_EQ(um_proto_send(function, holed), -1);
    EXPECT_EQ(um_proto_send(function, many), -4);
    EXPECT_EQ(function.rings.tx[0].bd_left, 2048);
    EXPECT_EQ(own.tx[0].free_descq.size(), 500u);
}

TEST_F(Rings, ADescriptorKeepsTheFramesFirstBytesWhereverTheyAreCut) {
    const traffic::packet record = frame(116, {3, 113});
    l2_main_get_byte(*record, 7)[0] = 0x5A;
    ASSERT_EQ(um_proto_send(function, l2_main_fragment_frame(record, false)), 0);
    EXPECT_EQ(own.tx[0].active_descq[0]->dst_mac,
              (std::array<uint8_t, 8>{0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0, 0x5A}));
}

TEST_F(Rings, AStalledRingIsMarkedUntilItsNextCompletion) {
    const traffic::packet record = frame(116, std::vector<uint32_t>(33, 1));
    while (um_proto_send(function, record) == 0) {}
    EXPECT_EQ(own.tx[0].active_descq.size(), 2048u / 34);
    EXPECT_EQ(own.tx[0].stalls, 2u);

    own.tx[0].free_descq.clear();
    EXPECT_EQ(um_proto_send(function, record), -2);
    EXPECT_EQ(own.tx[0].stalls, 3u);

    complete({TX_L2, sent_entry(0)[1]});
    EXPECT_EQ(um_isr_handler(function), 1u);
    EXPECT_EQ(own.tx[0].stalls, 0u);
    EXPECT_EQ(um_isr_handler(function), 0u);
}

TEST_F(Rings, APacketMayChooseItsRingButAReceivedOneKeepsItsOwn) {
    const traffic::packet record = frame(116, {116});
    ASSERT_TRUE(l2_main_set_pipe(*record, 7));
    lm_hwrm_set_tx_ring_type("PKT", 0);
    EXPECT_EQ(um_proto_send(function, record), -1);
    lm_hwrm_set_tx_ring_type("FIX", 0);
    EXPECT_TRUE(said("invalid chain index (7, 1)"));

    complete({60 << 16 | RX_L2, 0xE000}, {});
    EXPECT_FALSE(l2_main_set_pipe(*received(), 7));
}

TEST_F(Rings, ABufferAheadOfItsTurnFreesItsEntryWithTheOlderOne) {
    const lm_bd_chain_t& chain = function.rings.rx[0];
    complete({60 << 16 | RX_L2, 0xE001}, {});
    EXPECT_EQ(received()->pieces[0].data(), own.rx[0].all[1].buffer.data());
    EXPECT_EQ(chain.cons_idx, 0);

    complete({60 << 16 | RX_L2, 0xE000}, {});
    EXPECT_EQ(received()->pieces[0].data(), own.rx[0].all[0].buffer.data());
    EXPECT_EQ(chain.cons_idx, 2);
}

TEST_F(Rings, ALengthBeyondItsBufferIsNoFrame) {
    complete({0xFFFFu << 16 | RX_L2, 0xE000}, {});
    EXPECT_EQ(received(), nullptr);
    EXPECT_EQ(own.debug_breaks, 1u);
}

TEST_F(Rings, AKeptCrcLeavesTheFrame) {
    own.crc_kept = true;
    formats::put(own.rx[0].all[0].buffer, 60, std::array<uint8_t, 4>{1, 2, 3, 4});
    complete({64 << 16 | RX_L2, 0xE000}, {});

    const traffic::packet record = received();
    EXPECT_EQ(record->length, 60u);
    EXPECT_EQ(record->rx.crc, 0x01020304u);
    EXPECT_EQ(record->rx.flags, 0x30u);
}

TEST_F(Rings, AnAggregatedFlowComesAsOnePacketWhenItsLastBufferHas) {
    complete({54 << 16 | 2 << 12 | 6 << 7 | RX_TPA_START, 0xE000, 0, 0xABCD}, {0x102});
    complete({0xFFFFu << 16 | RX_TPA_END, 0xE001, 2 << 1}, {});
    complete({1000 << 16 | RX_AGG, 0xF001});
    EXPECT_EQ(received(), nullptr);

    complete({500 << 16 | RX_AGG, 0xF000});
    const traffic::packet record = received();
    ASSERT_TRUE(record);
    EXPECT_EQ(record->length, 1554u);
    ASSERT_EQ(record->pieces.size(), 3u);
    EXPECT_EQ(record->pieces[1].data(), own.agg[0].all[1].buffer.data());
    EXPECT_EQ(record->rx.flags, 0x108002Cu); // IPv6, aggregated with split headers, TCP with a good sum
    EXPECT_EQ(record->rx.hash, 0xABCDu);

    um_proto_return_packet(function, *record);
    EXPECT_EQ(own.rx[0].active_descq.size(), 8u);
    EXPECT_EQ(own.agg[0].active_descq.size(), 8u);
}

TEST_F(Rings, AnAggregationBufferOfNoPacketIsToldAndPostedAgain) {
    complete({500 << 16 | RX_AGG, 0xF000});
    EXPECT_EQ(received(), nullptr);
    EXPECT_TRUE(said(" AGG RX BD frag can't be 0"));
    EXPECT_EQ(own.agg[0].active_descq.size(), 8u);
}

TEST_F(Rings, AFrameThatLacksOneOfItsBuffersIsNotDelivered) {
    complete({54 << 16 | 1 << 7 | RX_L2, 0xE000, 2 << 1}, {});
    complete({500 << 16 | RX_AGG, 0xF000});
    complete({500 << 16 | RX_AGG, 0xF123});
    EXPECT_EQ(received(), nullptr);
    EXPECT_TRUE(said("  aggr  bad pkt status 0x1"));
    EXPECT_EQ(own.rx[0].active_descq.size() + own.agg[0].active_descq.size(), 16u);
}

TEST_F(Rings, EjectedCountersAreAddedToTheirFlows) {
    const uint32_t records[] = {0x80050011, 0x10, 0x00050000, 64, 0x00060020, 1};
    for (size_t i = 0; i < std::size(records); ++i)
        formats::put(own.agg[0].all[0].buffer, 4 * i, formats::swapped(records[i]));
    complete({24 << 16 | STAT_EJECT, 0xF000});
    um_poll(function);

    EXPECT_EQ(function.stats.flows, (decltype(function.stats.flows){{5, {.tx_packets = 0x100000010, .rx_bytes = 64}}}));
    EXPECT_EQ(own.agg[0].active_descq.size(), 8u);
}

TEST_F(Rings, OtherCompletionsDontBlockTheRing) {
    complete({HWRM_DONE});
    complete({ERROR_STATUS});
    complete({60 << 16 | RX_L2, 0xE000}, {});
    EXPECT_TRUE(received());
    EXPECT_EQ(own.debug_breaks, 1u);
    EXPECT_EQ(function.intr.intr_cnt, 1u);
}

TEST_F(Rings, ABurstStepsThroughItsLengthsAndNeedsRoomForAPoll) {
    ASSERT_EQ(traffic::start_burst(function, {.min = 65, .max = 67, .frames = 2}), nullptr);
    um_poll(function);
    um_poll(function);
    const uint32_t at = sent_entry(0)[2];
    for (uint32_t i = 0; const uint32_t length : {65u, 66u, 67u, 65u}) {
        EXPECT_EQ(sent_entry(i), (words{length << 16 | 0x140, length << 17 | i, at, 0}));
        ++i;
    }
    EXPECT_EQ(function.rings.tx[0].prod_idx, 4);

    function.state = drv_state::unloading;
    um_poll(function);
    function.state = drv_state::running;
    function.rings.tx[0].bd_left = 31;
    um_poll(function);
    EXPECT_EQ(function.rings.tx[0].prod_idx, 4);
    function.rings.tx[0].bd_left = 32;
    own.blast.frames = 500;
    um_poll(function);
    EXPECT_EQ(function.rings.tx[0].bd_left, 1);
}

}
