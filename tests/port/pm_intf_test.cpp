#include "adapter/chip.h"
#include "adapter/parts/port_macro.h"
#include "bench.h"
#include "host/console.h"
#include "platform/interrupt.h"
#include "port/pm_intf.h"
#include <gtest/gtest.h>

namespace {

using adapter::PortMacro;

struct PortMacroWays : testing::Test {
    Bench bench;
    lm_device& device = bench.device();
    PortMacro& macro = bench.board->inside().own<PortMacro>();

    bool said(std::string_view text) const { return bench.console.written.find(text) != std::string::npos; }
};

TEST_F(PortMacroWays, RegistersAreKeptByPortAndGlobally) {
    ASSERT_EQ(pm_intf_mac_reg_write(device, {0x60D, 2}, 0x1122334455667788), 0);
    EXPECT_EQ(lm_reg_rd(device, 0x25000C), 0x60D02u);
    ASSERT_EQ(pm_intf_mac_reg_write(device, port::global_register(0x20A), 7), 0);
    EXPECT_EQ(lm_reg_rd(device, 0x25000C), 0x2020A00u);
    EXPECT_EQ(macro.of_port(2, 0x60D), 0x1122334455667788u);
    EXPECT_EQ(macro.global(0x20A), 7u);

    uint64_t value = 0;
    ASSERT_EQ(pm_intf_mac_reg_read(device, {0x60D, 2}, value), 0);
    EXPECT_EQ(value, 0x1122334455667788u);
    EXPECT_EQ(lm_reg_rd(device, 0x250000), 0u) << "the block wasn't given back";
}

TEST_F(PortMacroWays, AMaskedWriteChangesOnlyItsBitsOfTheCore) {
    uint16_t content = 0;
    PortMacro::CoreAddress last{};
    macro.core.read = [&](auto) { return content; };
    macro.core.write = [&](auto at, uint16_t value) { last = at, content = value; };

    ASSERT_EQ(pm_intf_bus_write(&device, 1, 0x0902D147, 0xFFFF), 0);
    EXPECT_EQ(std::tuple(last.phy, last.device, last.pll, last.lanes, last.reg), std::tuple(1, 1, 1, 2, 0xD147));
    ASSERT_EQ(pm_intf_bus_write(&device, 1, 0x0902D147, 0x00FF0012), 0);
    uint32_t value = 0;
    ASSERT_EQ(pm_intf_bus_read(&device, 1, 0x0902D147, value), 0);
    EXPECT_EQ(value, 0xFF12u);

    ASSERT_EQ(pm_intf_bus_write_ext(&device, 1, 0xD147, 5), 0);
    EXPECT_EQ(lm_reg_rd(device, 0x25000C), 0x4000000u);
    bench.board->fail("stuck=0x250014:0xABCD1234");
    ASSERT_EQ(pm_intf_bus_read_ext(&device, 1, 0xD147, value), 0);
    EXPECT_EQ(value, 0xABCDu);
}

TEST_F(PortMacroWays, AMemoryEntryHasTheLengthOfItsBlock) {
    const std::array<uint32_t, 10> entry = {1, 2, 3, 4, 5, 6, 7, 8, 9, 10};
    for (const auto& [index, dwords] : {std::pair{0u, 2}, {1u, 4}, {10u, 9}, {11u, 3}}) {
        std::array<uint32_t, 10> read{}, expected{};
        std::copy_n(entry.begin(), dwords, expected.begin());
        ASSERT_EQ(pm_intf_bus_mem_write(&device, index, 5, entry.data()), 0);
        ASSERT_EQ(pm_intf_bus_mem_read(&device, index, 5, read.data()), 0);
        EXPECT_EQ(read, expected) << index;
        EXPECT_EQ(macro.global(0x15), 0u);
    }
    EXPECT_EQ(pm_intf_bus_mem_write(&device, 12, 5, entry.data()), -1);
}

// If Ctrl-C ended the tool before it gives the block back, the firmware couldn't use the block until the next reset.
TEST_F(PortMacroWays, CtrlCWaitsUntilTheBlockIsGivenBack) {
    static lm_device* used;
    used = &device;
    macro.core.read = [](auto) {
        platform::interrupt();
        return uint16_t{0};
    };
    os_if_attach_ctrl_c_handler([] { std::fprintf(stderr, "the block shows %u", lm_reg_rd(*used, 0x250000)); });
    const auto read = [&] {
        uint32_t value = 0;
        pm_intf_bus_read(&device, 1, 0xD147, value);
    };
    EXPECT_EXIT(read(), testing::ExitedWithCode(1), "the block shows 0");
    os_if_attach_ctrl_c_handler(nullptr);
}

TEST_F(PortMacroWays, ABlockThatHangsFailsAndIsGivenBack) {
    for (const char* fault : {"stuck=0x250000:0", "stuck=0x250008:0"}) {
        bench.board->fail(fault);
        uint64_t value = 99;
        uint32_t dwords[9];
        EXPECT_EQ(pm_intf_mac_reg_read(device, {0x600}, value), -1) << fault;
        EXPECT_EQ(value, 99u);
        EXPECT_EQ(pm_intf_bus_mem_read(&device, 1, 0, dwords), -1);
        bench.board->repair();
        EXPECT_EQ(lm_reg_rd(device, 0x250000), 0u);
        EXPECT_EQ(macro.global(0x15), 0u);
    }
    EXPECT_TRUE(said("PM_wait failed"));
}

TEST_F(PortMacroWays, ExternalPhysAreReachedByBothClauses) {
    std::map<std::tuple<int, int, int>, uint16_t> content;
    for (const uint8_t phy : {uint8_t{4}, uint8_t{5}}) {
        macro.phys[phy] = {[&, phy](uint8_t mmd, uint16_t reg) {
                               return content[{phy, mmd, reg}];
                           },
                           [&, phy](uint8_t mmd, uint16_t reg, uint16_t value) {
                               content[{phy, mmd, reg}] = value;
                           }};
    }
    ASSERT_EQ(pm_intf_miim_c45_write_ports(device, 4, 30, 0x4186, 0x8000, 2), 0);
    ASSERT_EQ(pm_intf_miim_c22_write(device, 4, 9, 0x300), 0);
    EXPECT_EQ(lm_reg_rd(device, 0x4010228), 0x7000u);
    EXPECT_EQ(lm_reg_rd(device, 0x4010220), 0x04890300u);
    EXPECT_EQ(content.size(), 3u);
    EXPECT_EQ(pm_intf_miim_c45_read(device, 5, 30, 0x4186), 0x8000);
    EXPECT_EQ(pm_intf_miim_c22_read(device, 4, 9), 0x300);
    EXPECT_EQ(pm_intf_miim_c22_read(device, 6, 9), port::no_phy);

    bench.board->fail("stuck=0x4010220:0x20001234");
    EXPECT_EQ(pm_intf_miim_c22_read(device, 4, 9), port::no_phy);
}

TEST_F(PortMacroWays, TheMacCountsAFrameWithItsCrc) {
    std::vector<uint8_t> broadcast(60, 0xFF), tagged(1518);
    tagged[12] = 0x81;
    macro.count_sent(1, broadcast);
    macro.count_received(1, tagged);
    macro.count_received(1, tagged, false);

    std::map<uint32_t, uint64_t> counted;
    for (const auto& [address, value] : macro.registers) counted[address >> 8] = value;
    const std::map<uint32_t, uint64_t> expected = {{6, 1},     {7, 1},  {11, 2}, {12, 1}, {15, 1}, {31, 1},  {34, 1},
                                                   {61, 3044}, {64, 1}, {75, 1}, {76, 1}, {79, 1}, {111, 64}};
    EXPECT_EQ(counted, expected);
}

}
