// The simulated core must give a link only to a port that has really been brought up, because other tests rely on that.
#include "bench.h"
#include "noise.h"
#include "port/pm_intf.h"
#include "port/serdes/pmd/micro.h"
#include "serdes_bench.h"
#include <gtest/gtest.h>

using namespace serdes;

namespace {

// A Qscf16 core whose port has two lanes and runs at a forced speed of 50 Gb/s.
struct SerdesLink : testing::Test, SerdesBench {
    // Stands before port, which is built with it: members are initialised in the order of their
    // declaration.
    int status = 0;
    const lanes port{access(0x3), status}, first = port.lane(0);

    // Leaves the port with a link, so that a test can take away one condition at a time. The
    // microcode is loaded before its reset is released, and the speed is forced last.
    SerdesLink() : SerdesBench(adapter::serdes::qscf16) {
        ucode_load(kavrel16_pmd, first, kavrel16_microcode().bytes);
        uc_reset_set(kavrel16_pmd, first, false);
        first.set({{pmd(0xD147), 7}, {pmd(0xD104, 13), 1}, {pcs(0x9000, 6, 4), 2}});
        port.set({{pmd(0xD0B0), 0x8000}, {pmd(0xD0B1), 1}, {pcs(0xC113), 3}, {pcs(0xC137), 1}});
        // Bit 8 switches the forced speed on, and the low byte is a speed ID, not a number of
        // Gb/s: ID 50 gives 50 Gb/s here, but ID 2 gives 10.
        first.set(pcs(0xC050), 0x100 + 50);
    }

    uint32_t speed() {
        // Each call also checks that the link bit the driver would read agrees with the simulated
        // speed.
        EXPECT_EQ(first.get(pcs(0xC161, 1)), core.port_speed(0) != 0);
        return core.port_speed(0);
    }
    // Clears the forced speed, then raises and drops bit 0 while bit 10 stays set. What is
    // advertised after this counts only from the next call on.
    void negotiate() { first.set({{pcs(0xC050), 0}, {pcs(0xC1C0), 0x401}, {pcs(0xC1C0), 0x400}}); }
};

TEST_F(SerdesLink, EveryStepCounts) {
    const struct {
        uint32_t lane;
        bits field;
        uint32_t wrong;
    } cases[] = {
        {0, pmd(0xD201, 1), 0},    {0, pmd(0xD104, 13), 0}, {0, pmd(0xD147), 4},    {0, pmd(0xD119, 15), 1},
        {1, pmd(0xD0B0, 3, 0), 1}, {1, pmd(0xD0B1, 0), 0},  {1, pmd(0xD13B, 0), 1}, {1, pmd(0xD0E1, 7), 1},
        {1, pmd(0xD191, 0), 1},    {0, pcs(0xC113, 1), 0},  {0, pcs(0xC137, 0), 0}, {0, pcs(0xC050, 8), 0},
        {0, pcs(0x9000, 6, 4), 0},
    };
    // Spoils one field, expects the link to go, and puts the old value back. The link must then
    // return, so that each case starts from a working port. The cases on lane 1 show that one bad
    // lane takes down the port of both.
    for (const auto& test : cases) {
        const lanes one = port.lane(test.lane);
        const uint32_t right = one.get(test.field);
        one.set(test.field, test.wrong);
        EXPECT_EQ(speed(), 0) << std::hex << test.field.address;
        one.set(test.field, right);
        ASSERT_EQ(speed(), 50'000) << std::hex << test.field.address;
    }
    // Lane 1 belongs to the port that starts at lane 0, and has no speed of its own.
    EXPECT_EQ(core.port_speed(1), 0);

    // These conditions lie outside the registers. A partner of 25000 is there, but doesn't match
    // the forced 50 Gb/s.
    for (const char* fault : {"unplugged", "partner=25000", "unready"}) {
        ASSERT_TRUE(faults.add(fault));
        EXPECT_EQ(speed(), 0) << fault;
        faults.clear();
    }
    core.reset();
    EXPECT_EQ(speed(), 0);
    EXPECT_TRUE(core.micro.runs_whole_image()) << "the reset doesn't stop it";
}

// Tries all 32 × 16 pairs of PLL code and oversampling mode for each case, and expects a link from
// the listed pairs and no others.
TEST_F(SerdesLink, NoOtherPllOrOversamplingLinks) {
    using links = std::vector<std::array<uint32_t, 3>>; // PLL code, oversampling mode, Mb/s
    const struct {
        uint32_t id;
        double clock_mhz;
        uint32_t heartbeat;
        // Sorted by code and then by mode, as the loops find them, because the comparison respects
        // the order.
        links expected;
    } cases[] = {
        {2, 156.25, 625, {{4, 1, 10'000}, {6, 1, 12'000}}},
        {2, 125, 500, {{7, 1, 10'000}, {13, 1, 12'000}}},
        {2, 125, 625, {}},
        {2, 125, 0, {}},
        {2, 156.25, 500, {}},
        {1, 156.25, 0, {{4, 1, 10'000}}},
        {50, 156.25, 0, {{7, 0, 50'000}}},
        {54, 156.25, 0, {{7, 0, 50'000}, {10, 0, 53'000}}},
        {54, 125, 500, {}},
    };
    for (const auto& c : cases) {
        core.reference_mhz = c.clock_mhz;
        // A value other than 0 must be four times the clock: 4 × 156.25 = 625 and 4 × 125 = 500.
        // In these cases 0 works at 156.25 MHz but not at 125.
        first.set(pmd(0xD104, 9, 0), c.heartbeat);
        // Writing the ID alone clears bit 8, so the next line has to set it again.
        first.set(pcs(0xC050), c.id);
        first.set(pcs(0xC050, 8), 1);
        links found;
        for (uint32_t code = 0; code < 32; ++code) {
            for (uint32_t mode = 0; mode < 16; ++mode) {
                first.set(pmd(0xD147), code);
                // Goes to both lanes, since a single lane with another mode would prevent the
                // link.
                port.set(pmd(0xD0B0, 3, 0), mode);
                if (const uint32_t mbps = speed()) found.push_back({code, mode, mbps});
            }
        }
        EXPECT_EQ(found, c.expected) << "case " << &c - cases;
    }
}

TEST_F(SerdesLink, BestCommonSpeedThatFitsWins) {
    negotiate();
    first.set({{pcs(0xC1C4), 0x3F}, {pcs(0xC1C1), 0x40}, {pcs(0xC1C2), 0x8}});
    EXPECT_EQ(speed(), 0) << "advertised too late";
    negotiate();

    // Partner's speed, resulting speed and its ID. A partner of 40000 ends up at 25000. The
    // partner changes without another negotiate(), so the result must follow it.
    const uint32_t cases[][3] = {{100'000, 50'000, 50}, {40'000, 25'000, 18}, {10'000, 10'000, 2}, {1000, 1000, 88}};
    for (const auto [partner, mbps, id] : cases) {
        faults.clear();
        faults.add("partner=" + std::to_string(partner));
        EXPECT_EQ(std::tuple(speed(), first.get(pcs(0xC070, 15, 8)), first.get(pcs(0xC1E9, 15))),
                  std::tuple(mbps, id, 1));
    }
    // Read while the last partner, 1000, is still connected.
    EXPECT_EQ(std::tuple(first.get(pcs(0xC1D5)), first.get(pcs(0xC1D6))), std::tuple(0xC00, 0x20));
}

TEST(SerdesOnBoard, HangsOnThePortMacro) {
    for (const auto& [board, id] : {std::pair{"nimbra", 0x40D4}, {"skarrow", 0x0115}}) {
        Bench bench(board);
        lm_device& device = bench.device();
        const phyhub_bus_t bus = {.read = pm_intf_bus_read, .write = pm_intf_bus_write, .flags = 3};
        int status = 0;
        const lanes all({.user = &device, .bus = &bus, .lane_mask = 0xF, .phy_address = 1}, status);
        EXPECT_EQ(all.get(pcs(0x900E)), id);

        // Lanes 0 to 2 hold ID 2 and lane 3 holds 18 when bit 8 is cleared on all four at once.
        // Each lane must keep its own low byte: if the value of one lane were written to all, lane
        // 3 would read 2.
        all.set(pcs(0xC050), 0x102);
        all.lane(3).set(pcs(0xC050, 7, 0), 18);
        all.set(pcs(0xC050, 8), 0);
        EXPECT_EQ(std::tuple(all.get(pcs(0xC050)), all.lane(3).get(pcs(0xC050))), std::tuple(2, 18));

        // This write to the port macro must reach the SerDes core behind it: the register falls
        // from 2 to 0, and status shows that no access has failed.
        pm_intf_mac_reg_write(device, port::global_register(0x214), 24);
        EXPECT_EQ(std::tuple(all.get(pcs(0xC050)), status), std::tuple(0, 0));
    }
}

// A script may write any value to any register. The test fails if a sanitiser finds an error, or if a link comes up.
TEST(SerdesNoise, CoreBearsAnyValue) {
    constexpr uint16_t with_rules[] = {0x9000, 0xC050, 0xC070, 0xC161, 0xC1C0, 0xC1C4, 0xD03D, 0xD03E, 0xD0B1,
                                       0xD200, 0xD201, 0xD202, 0xD204, 0xD205, 0xD206, 0xD208, 0xD209, 0xD20A};
    // Half of the writes take one of these, because a random 16-bit value would seldom hit them.
    constexpr uint16_t telling[] = {0, 1, 3, 20, 0x2000, 0xFFF, 0xFFFF};
    Noise noise;
    SerdesBench bench(noise.below(2) ? adapter::serdes::qscf : adapter::serdes::qscf16);
    for (int i = 0; i < 10'000; ++i) {
        const uint16_t reg = with_rules[noise.below(std::size(with_rules))];
        const auto lane = static_cast<uint8_t>(noise.below(4));
        const auto value = noise.below(2) ? telling[noise.below(std::size(telling))] : noise.below(0x10000);
        // In these tests, registers from 0xD000 up belong to the PMD and the lower ones to the
        // PCS.
        bench.core.write(reg >= 0xD000, lane, reg, static_cast<uint16_t>(value));
        bench.core.read(reg >= 0xD000, lane, reg);
        ASSERT_EQ(bench.core.port_speed(lane), 0);
    }
}

}
