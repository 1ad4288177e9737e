#include "port_bench.h"

namespace {

using B = PortBench;

struct CopperBench : PortBench {
    CopperBench(const char* name, uint8_t type, uint8_t first_address) : PortBench(name), address(first_address) {
        chip.nvram.write_item({.type = NVM_TYPE_EXT_PHY}, std::vector<uint8_t>(4102, 0x5A));
        set_port(phy, {type, address}, 0);
        set_port(phy, {type, static_cast<uint8_t>(address + 1)}, 1);
    }
    uint16_t read(uint8_t device, uint16_t reg) { return macro.phys.at(address).read(device, reg); }

    uint8_t address;
};

TEST(Copper, EachPhyLinksOnceItHasItsFirmware) {
    struct {
        const char* board;
        uint8_t type, address;
    } const cases[] = {{"nimbra", 1, 0}, {"nimbra", 3, 4}, {"nimbra", 4, 0}, {"skarrow", 4, 16}};
    for (const auto& c : cases) {
        SCOPED_TRACE(+c.type);
        CopperBench bench(c.board, c.type, c.address);
        EXPECT_EQ(bench.bring_up(), 10000u);
        EXPECT_EQ(bench.bring_up(chip::speed_autoneg, 1), 10000u);
        EXPECT_EQ(bench.times_said("\n"), 2u) << bench.said;
        EXPECT_EQ(std::tuple(bench.read(7, 0xFFE4), bench.read(1, 0xA83B), bench.macro.of_port(0, 0x60D)),
                  std::tuple(0x400, c.type == 1 ? 0 : 0x50, 0x60000u));

        EXPECT_EQ(bench.bring_up(chip::speed_1g), 1000u);
        EXPECT_EQ(bench.macro.of_port(0, 0x601), 0x20u);
        bench.board->fail("unplugged");
        EXPECT_EQ(bench.link(), 0u);
    }
}

TEST(Copper, TheSerdesFollowsASlowerPartner) {
    CopperBench bench("nimbra partner=1000", 3, 0);
    bench.set_port(B::eee, {1});
    EXPECT_EQ(bench.bring_up(), 1000u);
    EXPECT_EQ(std::tuple(bench.read(7, 0x3C), bench.read(30, 0x4038), bench.read(30, 0x403A)),
              std::tuple(12, 10, 0x4AA));
}

TEST(Copper, ALinkBelowThePartnersBestIsNegotiatedAgain) {
    CopperBench bench("nimbra partner=1000", 4, 0);
    ASSERT_EQ(bench.bring_up(), 1000u);
    for (const auto& [partner_status, kept] : {std::pair{0x2800, true}, {0x0800, false}}) {
        bench.macro.phys.at(0).write(7, 0x21, static_cast<uint16_t>(partner_status));
        port::macro_of(bench.first).ports[0].link_speed = 0;
        uint32_t medium;
        EXPECT_EQ(um_phy_get_link_state(bench.first, medium), kept);
    }
}

TEST(Copper, NegotiationStartsAgainOnlyForAnotherOffer) {
    CopperBench bench("nimbra", 3, 0);
    ASSERT_EQ(bench.bring_up(), 10000u);
    int restarts = 0;
    auto& write = bench.macro.phys.at(0).write;
    write = [&restarts, write](uint8_t device, uint16_t reg, uint16_t value) {
        restarts += device == 7 && reg == 0xFFE0;
        write(device, reg, value);
    };
    const auto restarts_with = [&](uint32_t offset, uint8_t value) {
        bench.set_port(offset, {value});
        EXPECT_EQ(bench.bring_up(), 10000u);
        return std::exchange(restarts, 0);
    };
    EXPECT_EQ(restarts_with(B::eee, 0), 0);
    EXPECT_EQ(restarts_with(B::eee, 1), 1);
    EXPECT_EQ(restarts_with(B::flow, 0x20), 1);
    EXPECT_EQ(restarts_with(B::flow, 0x20), 0);
    EXPECT_EQ(bench.read(7, 0xFFE4), 0xC00);
}

TEST(Copper, TheSecondPhyIsNamedByACodeOfItsOwn) {
    CopperBench bench("nimbra", 0, 2);
    bench.set_shared(B::second_phy, {2});
    bench.set_port(B::second_phy_type, {2});
    EXPECT_EQ(bench.bring_up(chip::speed_10g), 10000u);
    EXPECT_EQ(bench.read(30, 0x4188), 0x40);
}

TEST(Copper, AFailedDownloadIsSaidOnceAndRepeated) {
    const std::pair<std::vector<const char*>, const char*> cases[] = {
        {{"request=0xFFFD", "after=1", "error=1"}, "can't be read at offset 0x1000"},
        {{"stuck=0x4010220:0x20000000"}, "MII cycle timed out"},
        {{"stuck=0x4010220:0"}, "The PHY at address 1 didn't start"},
    };
    for (const auto& [faults, message] : cases) {
        CopperBench bench("nimbra", 3, 0);
        for (const char* fault : faults) bench.board->fail(fault);
        lm_init_port(bench.first);
        EXPECT_EQ(std::pair(bench.times_said(message), bench.times_said("Link is down")), std::pair(1ul, 1ul))
            << bench.said;
        bench.board->repair();
        EXPECT_EQ(bench.bring_up(), 10000u);
    }
}

TEST(Copper, ABusyMailboxIsLeftAloneAndCostsNoLink) {
    for (const uint16_t busy : {uint16_t{2}, uint16_t{0xBBBB}}) {
        CopperBench bench("nimbra", 3, 0);
        ASSERT_EQ(bench.bring_up(), 10000u);
        bench.set_port(B::eee, {1});
        bench.macro.phys.at(0).write(30, 0x4037, busy);
        EXPECT_EQ(bench.bring_up(), 10000u);
        EXPECT_EQ(std::pair(bench.times_said("didn't accept its EEE mode"), +bench.read(30, 0x4038)),
                  std::pair(1ul, 0));
    }
}

TEST(Copper, TheGigabitPhyIsSetUp) {
    CopperBench bench("nimbra", 7, 9);
    EXPECT_EQ(bench.bring_up(chip::speed_1g), 1000u);
    constexpr uint8_t clause22 = adapter::PortMacro::clause22;
    bench.macro.phys.at(9).write(clause22, 30, 0x21);
    EXPECT_EQ(std::tuple(bench.read(clause22, 0), bench.read(clause22, 21), bench.read(clause22, 31)),
              std::tuple(0x140, 0xC189, 0xFC01));
}

}
