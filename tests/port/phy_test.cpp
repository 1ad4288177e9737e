#include "bench.h"
#include "chip/firmware/requests.h"
#include "port/state.h"
#include <gtest/gtest.h>

namespace {

struct Phy : testing::Test {
    Bench bench;
    lm_device& device = bench.device();
    vlink_params_t& params = port::state_of(device).link_params;
};

TEST_F(Phy, TheRequestBecomesLinkParameters) {
    struct {
        uint32_t medium, flow;
        uint16_t speed, duplex, flow_control;
    } const cases[] = {{0x0000, 0x80000000, 0, 1, 0},
                       {0x10100, 0, 10, 2, 0x400},
                       {0x0D00, 3, 25000, 1, 0x300},
                       {0x1000, 1, 50000, 1, 0x200},
                       {0xFF00, 2, 100, 2, 0x100}};
    device.link_cfg = 0x30000;
    for (const auto& c : cases) {
        ASSERT_EQ(lm_set_phy_link_params(device, c.medium, c.flow, 1), 0);
        EXPECT_EQ(std::tuple(params.req_line_speed[1], params.req_duplex[1], params.req_flow_ctrl[1]),
                  std::tuple(c.speed, c.duplex, c.flow_control))
            << c.medium;
    }
    port::state_of(device).flow_follows_autoneg = true;
    ASSERT_EQ(lm_set_phy_link_params(device, 0, 3, 1), 0);
    EXPECT_EQ(params.req_flow_ctrl[1], 0);

    port::state_of(device).speed_from_config = true;
    ASSERT_EQ(lm_set_phy_link_params(device, 0x0D00, 3, 1), 0);
    EXPECT_EQ(std::tuple(params.req_line_speed[1], params.req_flow_ctrl[1]), std::tuple(100, 0x300));
}

TEST_F(Phy, OnlyOneMediumIsALoopback) {
    for (const auto& [medium, mode] : {std::pair<uint8_t, int>{8, 0}, {9, 6}, {10, 0}}) {
        device.settings.req_medium = medium;
        ASSERT_EQ(lm_init_phy(device), 0);
        EXPECT_EQ(params.loopback_mode, mode);
    }
}

TEST_F(Phy, TheLinkIsWhatWasLastReported) {
    uint32_t medium;
    device.settings.req_line_speed = 5;
    EXPECT_EQ(lm_init_phy(device), 6);
    EXPECT_FALSE(um_phy_get_link_state(device, medium));
    device.settings.req_line_speed = 0;
    ASSERT_EQ(lm_init_phy(device), 0);
    EXPECT_EQ(device.link.link_state, 8u); // nobody has brought the port up

    port::report_link(device, true, 25000);
    device.settings.req_medium = 8;
    port::report_link(device, true, 20000);
    EXPECT_EQ(device.link.link_speed, 0xC08u);
    port::report_link(device, true, 50100); // with PAM4
    EXPECT_EQ(device.link.link_speed, 0xF08u);
    port::report_link(device, false, 0);
    EXPECT_FALSE(um_phy_get_link_state(device, medium));
    EXPECT_EQ(device.link.changes, 2u);
}

TEST_F(Phy, ItsFirmwareIsReadAheadAndNeverMadeUp) {
    std::vector<uint8_t> item(10002);
    for (size_t i = 0; i < item.size(); ++i) item[i] = static_cast<uint8_t>(i % 251);
    uint32_t length = 0, dword = 0;
    EXPECT_EQ(lm_phy_ext_fw_read_dword(device, 0, dword), -1);
    ASSERT_EQ(fw_raw_pg(device, {.dir_type = 27, .item_length = 0x3000}, item), chip::ok);

    const uint64_t before = bench.board->requests();
    ASSERT_EQ(lm_phy_ext_fw_open(device, length), 0);
    ASSERT_EQ(length, item.size());
    item.resize(10004);
    for (uint32_t offset = 0; offset < length; offset += 4) {
        ASSERT_EQ(lm_phy_ext_fw_read_dword(device, offset, dword), 0);
        ASSERT_EQ(dword, formats::get<uint32_t>(item, offset));
    }
    EXPECT_EQ(bench.board->requests() - before, 4u);
    EXPECT_EQ(lm_phy_ext_fw_read_dword(device, 10004, dword), -1);

    bench.board->fail("error=1");
    EXPECT_EQ(lm_phy_ext_fw_read_dword(device, 0, dword), -1);
    EXPECT_EQ(lm_phy_ext_fw_open(device, length), -1);
}

}
