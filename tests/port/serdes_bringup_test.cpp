// All steps from finding the SerDes core to a link at a forced speed.
#include "port/serdes/family.h"
#include "serdes_driver.h"
#include <map>

namespace {

FOR_EACH_CORE(SerdesBringUp);

TEST(SerdesProbe, TellsTheCoresApart) {
    const struct {
        uint16_t id;
        uint32_t type, version;
        const char* name;
    } cases[] = {{0x00D4, 3, 5, "QscfA7"},  {0x40D4, 3, 6, "QscfB7"},  {0x48D4, 3, 21, "QscfB7"},
                 {0x80D4, 3, 0, "QscfC7"},  {0xC0D5, 3, 35, "QscfD7"}, {0x0115, 4, 19, "Qscf16A7"},
                 {0x00D2, 2, 3, "qsce4A7"}, {0x40D3, 2, 4, "qsce12B7"}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.id);
        DriverBench bench({"", with_id(adapter::serdes::qscf, c.id), PHYHUB_CORE_NONE});
        uint32_t identified = 0;
        ASSERT_EQ(phyhub_core_probe(bench.access(0), bench.type, identified), 0);
        EXPECT_EQ(std::pair(identified, bench.type), std::pair(1U, c.type));

        phyhub_core_info_t info;
        ASSERT_EQ(phyhub_core_info_get(bench.handle(0), info), 0);
        EXPECT_EQ(std::tie(info.core_version, info.serdes_id, info.phy_id2, info.phy_id3, info.name),
                  std::tuple(c.version, c.id, 0x600D, 0x8770, c.name));
    }
}

TEST(SerdesProbe, AStrangerOrADeadBusIsNotIdentified) {
    DriverBench bench({"", with_id(adapter::serdes::qscf, 0x0114), PHYHUB_CORE_QSCF});
    EXPECT_FALSE(bench.get(0, &Slot::core_identify, 0));

    bench.reads = 0;
    EXPECT_FALSE(bench.get(0, &Slot::core_identify, 0x12345678));
    EXPECT_EQ(bench.reads, 0);

    bench.failing_access = 0;
    EXPECT_EQ(bench.set(0, &Slot::core_identify, 0U), -3);
}

TEST(SerdesLayer, RefusesBadArgumentsBeforeTheBusIsTouched) {
    DriverBench bench(qscf_16);
    phyhub_phy_access_t port = bench.handle(1);
    phyhub_phy_inf_config_t config;
    uint32_t link;
    for (const int result :
         {phyhub_phy_interface_config_get(port, 28, config), bench.speed(1, {46}), bench.speed(1, {.second_clock = 28}),
          bench.speed(1, {.mode_code = 9}), phyhub_phy_autoneg_set(port, {11, 1}),
          phyhub_phy_autoneg_set(port, {1, 1, 0, 2}), phyhub_phy_autoneg_set(port, {1, 3, 0, 1}),
          phyhub_phy_power_set(port, {4, 0}), phyhub_phy_autoneg_ability_set(port, {.sgmii_speed = 4}),
          phyhub_core_init(port, {.load_method = 4}, 0), phyhub_phy_init(port, {.option2 = 6}),
          phyhub_phy_link_status_get({.mode = 3, .access = port.access}, link),
          phyhub_phy_link_status_get({.access = port.access, .type = 7}, link)})
        EXPECT_EQ(result, -4);

    EXPECT_EQ(phyhub_phy_link_status_get({.access = port.access}, link), -12);
    EXPECT_EQ(bench.set(1, &Slot::core_reset_set, 0U), -12);
    EXPECT_EQ(bench.set(1, &Slot::core_reset_get, 1U), -11);
    bench.bus.write = nullptr;
    EXPECT_EQ(phyhub_phy_link_status_get(port, link), -4);
    EXPECT_EQ(bench.reads + bench.writes, 0);
}

TEST(SerdesLayer, TheLockBracketsTheOperation) {
    static int take, give, held;
    DriverBench bench(qscf_16);
    bench.bus.lock_take = [](void*) { return take ? take : (++held, 0); };
    bench.bus.lock_give = [](void*) { return --held, give; };

    const int cases[][4] = {
        {0, 0, false, 0}, {5, 0, false, -8}, {-2, 0, false, -2}, {0, 0, true, -1}, {0, 3, true, -8}};
    for (const auto [taking, giving, bus_fails, result] : cases) {
        take = taking, give = giving, bench.writes = 0;
        bench.failing_access = bus_fails ? 0 : UINT64_MAX;
        EXPECT_EQ(phyhub_phy_reg_write(bench.handle(1), 0x7000C13D, 7), result);
        EXPECT_EQ(bench.writes, taking == 0);
        EXPECT_EQ(held, 0);
    }
}

TEST(SerdesLayer, OversamplingRatios) {
    uint32_t whole = 0, thousandths = 0;
    EXPECT_EQ(phyhub_osr_mode_to_os(6, whole, thousandths), 0);
    EXPECT_EQ(std::pair(whole, thousandths), std::pair(7U, 500U));
    EXPECT_EQ(phyhub_osr_mode_to_os(12, whole, thousandths), -4);
    EXPECT_EQ(phyhub_osr_mode_to_os(-1, whole, thousandths), -1);
}

TEST_P(SerdesBringUp, CoreInitLeavesThePllAndTimersSet) {
    bench.init.interface = {.ref_clock = 1, .pll_multiplier = 165};
    bench.init.lane_clock = {1, 9, 1};
    bench.init.flags |= PHYHUB_INIT_HIGH_SPEED | PHYHUB_INIT_PLL_OPTION;
    bench.pcs(0xC141, 2) = 7;
    ASSERT_EQ(bench.core_init(), 0);

    EXPECT_EQ(bench.pmd(0xD104), 0xA000 | 500);
    EXPECT_EQ(bench.get(0, &Slot::phy_pll_multiplier_get), 175);
    EXPECT_EQ(std::tuple(bench.pcs(0x9010), bench.pcs(0x9254), bench.pcs(0x9255), bench.pcs(0xC141, 2)),
              std::tuple(3, 666, 0x8382, 0));
    EXPECT_EQ(bench.pcs(0x9003) >> 11, is_21);
    EXPECT_EQ(bench.pmd(0xD112), is_16 ? 9 : 9 << 1 | 1);
    EXPECT_EQ(std::tuple(bench.pmd(0xD0B0, 3), bench.pmd(0xD0D3, 3), bench.pmd(0xD110)),
              is_16 ? std::tuple(0x8000, 0x600, 3) : std::tuple(0, 0, 0));
    EXPECT_EQ(bench.core_word(), is_16 ? 0x400 | 118 : 0x200 | 214); // 118: 21875 MHz
}

TEST_P(SerdesBringUp, RunningMicrocodeIsNotLoadedAgain) {
    bench.start(1, at_25g);
    bench.writes = 0;
    ASSERT_EQ(bench.core_init(), 0);
    EXPECT_LT(bench.writes, 1000);
    bench.start(1, at_25g);
    EXPECT_EQ(bench.link_rate(1), 25000);
}

TEST_P(SerdesBringUp, OnlyOurMicrocodeIsKept) {
    bench.faults.add("microcode");
    EXPECT_EQ(bench.core_init(), -8);
    bench.faults = {};
    EXPECT_EQ(bench.core_init(), 0) << "the damaged one still runs";
}

TEST_P(SerdesBringUp, AnExternalLoaderGetsTheImage) {
    bench.init.load_method = 3;
    EXPECT_EQ(bench.core_init(), -11);
    bench.init.load_method = PHYHUB_LOAD_EXTERNAL;
    EXPECT_EQ(bench.core_init(), -4);
    bench.init.loader = [](const phyhub_phy_access_t&, std::span<const uint8_t>) { return 7; };
    EXPECT_EQ(bench.core_init(), -8);

    bench.init.loader = [](const phyhub_phy_access_t& core, std::span<const uint8_t> image) {
        int status = 0;
        serdes::ucode_load(core.type == 4 ? serdes::kavrel16_pmd : serdes::qscf_pmd, {core.access, status}, image);
        return status;
    };
    bench.start(1, at_10g);
    EXPECT_EQ(bench.link_rate(1), 10000);
}

TEST_P(SerdesBringUp, LaneMapsReadBack) {
    const phyhub_lane_map_t map = bench.init.lane_map = {4, {1, 2, 3, 0}, {2, 0, 1, 3}};
    ASSERT_EQ(bench.core_init(), 0);
    const phyhub_lane_map_t read = bench.get(0, &Slot::core_lane_map_get);
    EXPECT_EQ(std::tie(read.count, read.rx, read.tx), std::tie(map.count, map.rx, map.tx));

    EXPECT_EQ(bench.pcs(is_21 ? 0x9225 : 0x9003) & 0xFF, 0b00'11'10'01);
    if (is_16) {
        EXPECT_EQ(std::tuple(bench.pcs(0x9200), bench.pmd(0xD180), bench.pmd(0xD182)),
                  std::tuple(0b11'01'00'10, 0x0103, 0x0001));
    } else {
        EXPECT_EQ(std::tuple(bench.pmd(0xD10B), bench.pmd(0xD10C), bench.pmd(0xD10D)),
                  std::tuple(2 | 3 << 5 | 1 << 10, 0 | 3 << 5 | 0 << 10, 0x0201));
    }

    bench.writes = 0;
    EXPECT_EQ(bench.set(0, &Slot::core_lane_map_set, phyhub_lane_map_t{3}), -11);
    EXPECT_EQ(bench.set(0, &Slot::core_lane_map_set, phyhub_lane_map_t{4, {0, 1, 2, 4}, {0, 1, 2, 3}}), -11);
    if (is_16) { EXPECT_EQ(bench.set(0, &Slot::core_lane_map_set, phyhub_lane_map_t{4}), -11); }
    EXPECT_EQ(bench.writes, 0);
}

TEST_P(SerdesBringUp, EverySpeedLinksAndReadsBack) {
    constexpr uint32_t alt = 1, fibre = 0x10, cable = 0x400;
    const std::map<uint32_t, uint32_t> multipliers = {{4, 132}, {5, 140}, {6, 160}, {7, 165}, {10, 175}, {13, 200}};
    enum { both, qscf, qscf16 };
    // clang-format off
    const struct {
        int family;
        uint32_t lanes, type, rate, modes;
        uint16_t multiplier;
        uint32_t id;
        uint32_t pll_code[2];          // by clock; 0: the driver's divider misses the rate, so there is no link
        uint32_t lane_word;            // without bit 10, which says "forced"
        uint32_t type_read, rate_read; // 0 if they are as requested
    } cases[] = {
        {both,   0x1, 20, 1000,   0,     0,   88, {4,  7},  0x00},
        {both,   0x2, 19, 1000,   fibre, 165, 96, {7,  0},  0x40},
        {both,   0x1, 20, 100,    0,     0,   88, {4,  7},  0x04, 20, 1000},
        {qscf,   0x4, 16, 10000,  fibre, 0,   2,  {4,  7},  0x44},
        {qscf16, 0x4, 16, 10000,  fibre, 0,   2,  {4,  7},  0x40},
        {qscf16, 0x4, 15, 10000,  0x2000, 165, 2, {7,  0},  0x80},
        {both,   0x8, 11, 10000,  cable, 0,   2,  {4,  7},  0x24},
        {both,   0x1, 5,  2500,   0,     0,   2,  {4,  7},  0x00, 15, 10000},
        {both,   0x1, 5,  11000,  0,     0,   6,  {5,  10}, 0x00},
        {qscf16, 0x1, 11, 10600,  cable, 0,   6,  {5,  10}, 0x24, 11, 11000},
        {both,   0x1, 5,  20000,  0,     0,   10, {4,  7},  0x04},
        {both,   0x1, 5,  21200,  0,     0,   14, {5,  10}, 0x04, 5,  21000},
        {both,   0x2, 11, 25000,  cable, 0,   18, {7,  0},  0x24},
        {qscf,   0x2, 1,  25000,  fibre, 0,   18, {7,  0},  0x44},
        {qscf16, 0x2, 1,  25000,  fibre, 0,   18, {7,  0},  0x40},
        {qscf16, 0x1, 5,  25000,  alt,   0,   22, {7,  0},  0x04},
        {both,   0x1, 5,  27000,  fibre, 0,   22, {10, 0},  0x04},
        {both,   0x3, 34, 20000,  fibre, 0,   26, {4,  7},  0x44},
        {qscf,   0x3, 6,  20000,  alt,   0,   26, {4,  7},  0x00},
        {qscf16, 0x3, 6,  20000,  alt,   0,   30, {4,  0},  0x00},
        {qscf,   0xC, 12, 21000,  cable, 0,   30, {5,  10}, 0x20},
        {qscf16, 0xC, 12, 21000,  cable, 0,   30, {5,  10}, 0x00, 6,  21000},
        {both,   0xC, 6,  40000,  0,     0,   34, {4,  7},  0x0C},
        {both,   0xC, 25, 40000,  0,     0,   34, {4,  7},  0x00},
        {qscf16, 0x3, 6,  40000,  alt,   0,   38, {4,  0},  0x0C},
        {both,   0x3, 6,  42000,  0,     0,   38, {5,  10}, 0x0C},
        {both,   0x3, 12, 50000,  cable, 0,   50, {7,  0},  0x24},
        {qscf16, 0x3, 6,  50000,  alt,   0,   54, {7,  0},  0x04},
        {qscf,   0x3, 6,  53000,  0,     0,   50, {10, 0},  0x04},
        {qscf16, 0x3, 6,  53000,  0,     0,   54, {10, 0},  0x04},
        {both,   0x3, 6,  53000,  alt,   0,   54, {10, 0},  0x04},
        {both,   0x3, 7,  100000, 0,     0,   26, {4,  7},  0x04, 6,  20000},
        {both,   0xF, 7,  40000,  0,     0,   42, {4,  7},  0x0C},
        {both,   0xF, 24, 40000,  0,     0,   42, {4,  7},  0x00},
        {both,   0xF, 2,  40000,  fibre, 0,   42, {4,  7},  0x40},
        {both,   0xF, 7,  40000,  alt,   0,   46, {4,  7},  0x0C},
        {both,   0xF, 7,  42000,  0,     0,   46, {5,  10}, 0x0C},
        {both,   0xF, 7,  48000,  0,     0,   42, {6,  13}, 0x00},
        {both,   0xF, 7,  50000,  0,     0,   58, {7,  0},  0x04},
        {qscf,   0xF, 7,  53000,  0,     0,   62, {7,  0},  0x04},
        {qscf16, 0xF, 7,  53000,  0,     0,   62, {10, 0},  0x04},
        {both,   0xF, 13, 100000, cable, 0,   66, {7,  0},  0x24},
        {both,   0xF, 2,  100000, fibre, 0,   66, {7,  0},  0x40},
        {both,   0xF, 36, 100000, cable, 0,   66, {7,  0},  0x0C},
        {both,   0xF, 7,  100000, alt,   0,   70, {7,  0},  0x04},
        {both,   0xF, 7,  106000, 0,     0,   70, {10, 0},  0x04},
        {both,   0x1, 5,  12000,  0,     0,   2,  {6,  13}, 0x04},
        {qscf16, 0xF, 7,  10000,  0,     0,   42, {4,  7},  0x00, 24, 40000},
    };
    // clang-format on
    for (const uint32_t clock : {0U, 1U}) {
        bench.power_up(clock);
        ASSERT_EQ(bench.probe(), GetParam().type);
        for (const auto& c : cases) {
            if (c.family == (is_16 ? qscf : qscf16)) continue;
            SCOPED_TRACE(testing::Message() << "type " << c.type << " at " << c.rate << " with clock " << clock);
            bench.start(c.lanes, {c.type, c.rate, c.modes, clock, 0, c.multiplier});

            const auto first = static_cast<uint8_t>(std::countr_zero(c.lanes));
            const auto last = static_cast<uint8_t>(std::bit_width(c.lanes) - 1);
            const uint32_t rate = c.pll_code[clock] == 0 ? 0 : c.rate_read ? c.rate_read : c.rate;
            EXPECT_EQ(bench.pcs(0xC050, first), 0x100 | c.id);
            EXPECT_EQ(bench.lane_word(last), 0x400 | c.lane_word);
            EXPECT_EQ(std::pair(bench.core.link_speed(first), bench.link_rate(c.lanes)), std::pair(rate, rate));
            if (rate == 0) continue;

            EXPECT_EQ(bench.pmd(0xD147) & 0x1F, c.pll_code[clock]);
            EXPECT_EQ(bench.get(0, &Slot::phy_pll_multiplier_get), multipliers.at(c.pll_code[clock]));
            EXPECT_EQ(bench.get(c.lanes, &Slot::phy_interface_config_get, clock).type,
                      c.type_read ? c.type_read : c.type);
        }
    }
}

TEST(SerdesSpeeds, EachSpeedModeHasItsIdAndClocking) {
    using row = std::array<uint32_t, 4>; // speed id, oversampling, multiplier at 156.25 and at 125 MHz
    const auto row_of = [](const serdes::family& core, uint32_t mode) {
        uint32_t id = 0;
        const auto* const found = phyhub_speed_id_to_index(mode, id) == 0 ? serdes::clocking_of(core, id) : nullptr;
        return found ? row{id, found->osr_mode, found->multiplier[0], found->multiplier[1]} : row{};
    };
    // clang-format off
    const std::pair<uint32_t, row> modes[] = {
        {5,  {2,  1, 132, 165}}, {6,  {6,  1,  140, 175}}, {7,  {10, 0, 132, 165}}, {8,  {14, 0,  140, 175}},
        {9,  {18, 0, 165, 165}}, {10, {22, 0,  175, 175}}, {11, {26, 1, 132, 165}}, {12, {30, 1,  140, 175}},
        {13, {34, 0, 132, 165}}, {14, {38, 0,  140, 175}}, {15, {42, 1, 132, 165}}, {16, {46, 1,  140, 175}},
        {17, {50, 0, 165, 165}}, {18, {54, 0,  175, 175}}, {19, {66, 0, 165, 165}}, {20, {70, 0,  175, 175}},
        {54, {0,  1, 132, 165}}, {55, {4,  1,  140, 175}}, {56, {72, 8, 140, 175}}, {57, {80, 12, 140, 175}},
        {58, {88, 8, 132, 165}}, {59, {96, 12, 165, 165}}, {52, {58, 1, 165, 165}}, {21, {}}, {61, {}},
    };
    // clang-format on
    for (const auto& [mode, expected] : modes) {
        EXPECT_EQ(row_of(serdes::qscf, mode), expected) << mode;
        EXPECT_EQ(row_of(serdes::qscf16, mode), expected) << mode;
    }
    EXPECT_EQ(row_of(serdes::qscf, 53), (row{62, 1, 165, 165}));
    EXPECT_EQ(row_of(serdes::qscf16, 53), (row{62, 1, 175, 165}));
    EXPECT_EQ(row_of(serdes::qscf, 60), (row{98, 5, 160, 200}));
    EXPECT_EQ(row_of(serdes::qscf16, 60), row{});
}

TEST(SerdesQscf, OnlyOneRevisionRuns10GOnFourLanes) {
    DriverBench able({"", with_id(adapter::serdes::qscf, 0x80D4), PHYHUB_CORE_QSCF});
    for (const uint32_t clock : {0U, 1U}) {
        able.power_up(clock);
        able.start(0xF, {PHYHUB_IF_XAUI, 10000, 0, clock});
        EXPECT_EQ(able.link_rate(0xF), 10000) << clock;
    }
    EXPECT_EQ(able.lane_word(3), 0x500);
}

TEST(SerdesQscf, TheCallersPllTableWins) {
    DriverBench bench(qscf_20);
    phyhub_pll_override_t table = {.keys = {5, 0, 6, 7}, .by_key = {{{1, 1}, {6, 0xFFFF}}}};
    table.by_lane[1] = {13, 2};
    const phyhub_phy_inf_config_t config = {.type = PHYHUB_IF_KR, .data_rate = 10000, .pll_override = &table};

    bench.start(1, config);
    EXPECT_EQ(std::tuple(bench.pmd(0xD147), bench.pmd(0xD0B0), bench.core_word()),
              std::tuple(6, 0x8001, 176)); // 25000 MHz
    bench.start(2, config);
    EXPECT_EQ(std::pair(bench.pmd(0xD147), bench.pmd(0xD0B0, 1)), (std::pair<uint16_t, uint16_t>(13, 0x8002)));
    EXPECT_EQ(bench.speed(0xF, {PHYHUB_IF_XAUI, 10000}), -11);
}

TEST(SerdesQscf16, APortAt10GCanKeepThePllOf25G) {
    using words = std::vector<uint16_t>;
    DriverBench bench(qscf_16);
    const auto override_set = [&] {
        words set;
        for (uint16_t reg = 0x9290; reg <= 0x9298; ++reg) set.push_back(bench.pcs(reg));
        return set;
    };
    bench.start(1, at_25g);
    ASSERT_EQ(bench.speed(2, {.type = PHYHUB_IF_SFI, .data_rate = 10000, .pll_multiplier = 165}, PHYHUB_KEEP_PLL), 0);
    EXPECT_EQ(override_set(), (words{0x0200, 0, 0x8082, 0x5570, 0x25, 0x19, 0x81, 0x0C, 0xA0}));
    EXPECT_EQ(std::tuple(bench.pmd(0xD0C8, 1), bench.pmd(0xD0D3, 1), bench.pmd(0xD0B0, 1), bench.link_rate(1)),
              std::tuple(0xC0, 0x600, 0x8000, 25000));

    ASSERT_EQ(bench.speed(2, at_10g), 0);
    EXPECT_EQ(override_set(), (words{0xFF00, 0, 0, 0, 0, 0, 0, 0, 0}));
    EXPECT_EQ(std::tuple(bench.pmd(0xD0C8, 1), bench.pmd(0xD0D3, 1)), std::tuple(0, 0));
}

TEST_P(SerdesBringUp, PortsShareThePll) {
    bench.start(0x3, {PHYHUB_IF_KR2, 50000});
    bench.start(0x4, at_25g);
    EXPECT_EQ(bench.link_rate(0x3), 50000);
    EXPECT_EQ(bench.link_rate(0x4), 25000);

    EXPECT_EQ(bench.speed(0x4, at_10g, PHYHUB_KEEP_PLL), -11);
    EXPECT_EQ(bench.link_rate(0x3), 50000);

    EXPECT_EQ(bench.speed(0x4, at_10g), 0);
    EXPECT_EQ(bench.link_rate(0x4), 10000);
    EXPECT_EQ(bench.pcs(0xC050, 0), 50); // stopped, with its own speed id
    EXPECT_EQ(bench.pcs(0x9000) >> 14, 2);
}

TEST_P(SerdesBringUp, WithoutPcsTheRateIsThatOfTheLine) {
    phyhub_phy_access_t port = bench.handle(1);
    port.flags = PHYHUB_PHY_PCS_BYPASSED;
    ASSERT_EQ(phyhub_core_init(port, bench.init, 0), 0);
    ASSERT_EQ(phyhub_phy_init(port, {}), 0);
    EXPECT_EQ(bench.pcs(0xC330), is_21 ? 0x8010 : 0x8008);
    EXPECT_EQ(bench.pcs(0xC058, 3), !is_16);

    const uint32_t rates[][2] = {{0, 10312}, {0, 25781}, {0, 6250}, {1, 11500}, {1, is_16 ? 5750U : 1250U}};
    for (const auto [clock, rate] : rates) {
        ASSERT_EQ(bench.speed(1, {PHYHUB_IF_RAW, rate, 0, clock}), 0);
        const phyhub_phy_inf_config_t read = bench.get(1, &Slot::phy_interface_config_get, clock);
        EXPECT_EQ(std::pair(read.type, read.data_rate), std::pair(0U, rate));
    }
    EXPECT_EQ(bench.speed(1, {PHYHUB_IF_RAW, 9999}), is_16 ? -8 : -11);
}

TEST_P(SerdesBringUp, BadMicrocodeFailsTheCore) {
    for (const char* const fault : {"microcode", "unready"}) {
        SCOPED_TRACE(fault);
        bench.faults.add(fault);
        EXPECT_EQ(bench.core_init(), -8);
        bench.faults = {};
        bench.core.reset();
    }
    bench.start(1, at_25g);
    EXPECT_EQ(bench.link_rate(1), 25000);
}

TEST_P(SerdesBringUp, ASpeedChangeThatNeverEndsTimesOut) {
    static auto real_read = bench.bus.read;
    bench.start(1, at_25g);
    bench.bus.read = [](void* user, uint32_t phy, uint32_t address, uint32_t& value) {
        const int result = real_read(user, phy, address, value);
        if ((address & 0xFFFF) == 0xC051) value = 0;
        return result;
    };
    EXPECT_EQ(bench.speed(1, at_10g), -9);
    EXPECT_EQ(bench.link_rate(1), 0);
}

TEST_P(SerdesBringUp, EveryFailedAccessIsReportedAndTheNextTryWorks) {
    const phyhub_phy_access_t port = bench.handle(0x3);
    const auto pass = [&](uint32_t only) {
        return phyhub_core_init(bench.handle(0), {.lane_map = bench.init.lane_map, .flags = only}, 0);
    };
    const auto unplug = [&] {
        bench.core.reset();
        kavrel16_qsc_INTERNAL_info_block().reset();
    };
    const struct {
        const char* name;
        std::function<int()> run;
        std::function<void()> before = [] {};
    } steps[] = {
        {"pass 1", [&] { return pass(PHYHUB_INIT_PASS1_ONLY); }, unplug},
        {"pass 2", [&] { return pass(PHYHUB_INIT_PASS2_ONLY); }},
        {"PHY init",
         [&] {
             return phyhub_phy_init(port, {.tx = {{{4, 60, 10}, {4, 60, 10}}}});
         }},
        {"abilities", [&] { return phyhub_phy_autoneg_ability_set(port, {.speeds = 4}); }},
        {"AN on",
         [&] {
             return phyhub_phy_autoneg_set(port, {9, 1, 1, 1});
         },
         [&] { bench.speed(0x3, at_10g); }},
        {"AN off",
         [&] {
             return phyhub_phy_autoneg_set(port, {9, 1, 1, 0});
         }},
        {"speed",
         [&] {
             return bench.speed(0x3, {PHYHUB_IF_KR2, 50000});
         },
         [&] { bench.speed(0x3, at_10g); }},
        {"FEC", [&] { return phyhub_phy_fec_enable_set(port, 1); }},
        {"training", [&] { return phyhub_phy_lane_option_set(port, 3); }, [&] { phyhub_phy_lane_option_set(port, 0); }},
        {"power",
         [&] {
             return phyhub_phy_power_set(port, {1, 1});
         }},
        {"speed again",
         [&] {
             return bench.speed(0x3, {PHYHUB_IF_KR2, 50000});
         }},
    };
    for (const auto& step : steps) {
        SCOPED_TRACE(step.name);
        bench.fail_each_access(step.run, step.before);
    }
    EXPECT_EQ(bench.link_rate(0x3), 50000);
}

}
