// Tests the three drivers for SerDes cores whose PCS isn't used.
#include "serdes_driver.h"

namespace {

using std::tuple;

// Two drivers accept the PMD of model 27, and the first one is chosen. The second one is chosen only if the core has a
// PCS that no driver knows.
constexpr CoreKind qsce_alone = {"Qsce", with_id(adapter::serdes::qsce, 0), 0},
                   qscf_alone = {"Qscf", with_id(adapter::serdes::qscf, 0), 1},
                   kavrel16_alone = {"Kavrel16", with_id(adapter::serdes::qscf16, 1), 5};

struct PmdOnly : testing::TestWithParam<CoreKind>, DriverBench {
    PmdOnly() : DriverBench(GetParam()) {}

    // Gives the value for the driver under test: type 0, type 1, or else the third. The three
    // arguments must have one type, hence the 0U beside unsigned values. probe() overwrites type,
    // and with it the choice.
    template <class T> T pick(T qsce, T qscf, T kavrel16) const {
        return type == 0 ? qsce : type == 1 ? qscf : kavrel16;
    }
    bool is_released(uint8_t lane) { return core.registers.get(core.kind.lane_released, lane); }
};
INSTANTIATE_TEST_SUITE_P(, PmdOnly, testing::Values(qsce_alone, qscf_alone, kavrel16_alone),
                         [](const auto& test) { return test.param.name; });

// 10.3125 Gb/s, cut to whole Mb/s.
constexpr phyhub_phy_inf_config_t line_10g = {0, 10312};

TEST_P(PmdOnly, EveryRateLocksFromTheProbeOn) {
    using rates = std::array<std::vector<uint32_t>, 2>; // one list for each reference clock
    // The index is the clock passed to power_up(): 0 for 156.25 MHz and 1 for 125 MHz.
    const rates all = pick<rates>(
        {{{1250, 3125, 5750, 6250, 10312, 10937, 11250, 11500, 12500}, {1250, 3125, 5750, 6250, 10312, 11500, 12500}}},
        {{{27343, 6250, 10312, 10937, 12500, 20625, 21875, 25000, 25781, 28125},
          {5750, 6250, 10312, 10937, 11250, 11500, 12500, 20625, 21875, 22500, 23000, 25000, 28000}}},
        {{{6250, 10312, 10937, 12500, 20625, 21875, 25000, 25781},
          {5750, 6250, 10312, 11250, 11500, 12500, 20625, 22500, 23000, 25000}}});

    for (const uint32_t clock : {0U, 1U}) {
        power_up(clock);
        init.interface.second_clock = clock;
        ASSERT_EQ(probe(), GetParam().type);
        ASSERT_EQ(core_init(), 0);
        ASSERT_EQ(phyhub_phy_init(handle(0xC), {}), 0);
        // Without a rate there must be no link yet, so the 1 in the loop below comes from setting
        // the speed.
        EXPECT_EQ(get(0xC, &Slot::phy_link_status_get), 0);

        // Each rate follows the one before it without a reset, so the driver must also leave the
        // old PLL setting cleanly. The rate has to appear on both simulated lanes and come back
        // from the driver unchanged.
        for (const uint32_t rate : all[clock]) {
            ASSERT_EQ(speed(0xC, {0, rate, 0, clock}), 0);
            EXPECT_EQ(tuple(core.locked_rate(2), core.locked_rate(3), get(0xC, &Slot::phy_link_status_get),
                            get(0xC, &Slot::phy_interface_config_get, clock).data_rate),
                      tuple(rate, rate, 1, rate));
        }
    }
    // No list above has 9999, so it must be refused with an error and not rounded to a near rate.
    EXPECT_EQ(speed(0xC, {0, 9999}), pick(-8, -11, -8));
    phyhub_phy_inf_config_t read;
    // The clock is 0 or 1, so 2 is an invalid argument.
    EXPECT_EQ(phyhub_phy_interface_config_get(handle(1), 2, read), -1);
}

// This is why 1250 is missing from this driver's 125 MHz list in the test above, which reads every
// rate back.
TEST(QscfAlone, TheSlowestRateLocksButCannotBeReadBack) {
    DriverBench bench(qscf_alone);
    bench.core.reference_mhz = 125;
    bench.start(1, {0, 1250, 0, 1});
    phyhub_phy_inf_config_t read;
    EXPECT_EQ(tuple(bench.core.locked_rate(0), phyhub_phy_interface_config_get(bench.handle(1), 1, read)),
              tuple(1250, -1));

    // 22500 / 125 = 180.
    ASSERT_EQ(bench.speed(1, {0, 22500, 0, 1}), 0);
    EXPECT_EQ(bench.pmd(0xD114), 0x7000); // the PLL uses the divider 180 with a low VCO frequency
}

TEST_P(PmdOnly, NothingIsWrittenToASleepingCore) {
    failing_access = 2; // lets the first write fail: a field takes a read and a write
    EXPECT_EQ(core_init(), -8);
    // The count of writes stays at 1: after the failed access the driver gives up and doesn't go
    // on to the next registers.
    EXPECT_EQ(tuple(pmd(pick<uint16_t>(0xD0F1, 0xD101, 0xD101)), writes), tuple(1, 1));
}

TEST_P(PmdOnly, BadMicrocodeGivesNoLock) {
    faults.add("microcode");
    EXPECT_EQ(core_init(), pick(0, -8, -8)); // the first driver doesn't check this
    // The results of these two calls are ignored, since two of the drivers have already failed in
    // core_init. What counts is that no driver reports a lock afterwards.
    phyhub_phy_init(handle(1), {});
    speed(1, line_10g);
    EXPECT_EQ(get(1, &Slot::phy_rx_pmd_locked_get), 0);
}

TEST_P(PmdOnly, TheCallerCanLoadBetweenTwoHalvesOfCoreInit) {
    init.load_method = PHYHUB_LOAD_EXTERNAL;
    // An external load without a loader is an error.
    EXPECT_EQ(core_init(), -4);
    init.flags = PHYHUB_INIT_UNTIL_LOAD;
    EXPECT_EQ(core_init(), pick(0, -4, -4));
    // This loader loads nothing and returns 1, which the driver must take as success. The test
    // loads the image itself further down, between the two halves.
    init.loader = [](const phyhub_phy_access_t&, std::span<const uint8_t>) { return 1; };
    ASSERT_EQ(core_init(), 0);
    EXPECT_EQ(pmd(0xD20C), pick(5, 1, 1));

    int status = 0;
    const serdes::pmd_family& family = *pick(&serdes::qsce_pmd, &serdes::qscf_pmd, &serdes::kavrel16_pmd);
    serdes::ucode_load(family, {access(1), status}, family.micro.image().bytes);
    // start() calls core_init() with these flags if the core isn't running yet, which does the
    // second half.
    init.flags = PHYHUB_INIT_AFTER_LOAD | PHYHUB_INIT_VERIFY;
    start(1, line_10g);
    EXPECT_EQ(tuple(link_rate(1), pmd(0xD20C)), tuple(10312, pick(2, 0, 0)));
}

TEST_P(PmdOnly, PhyInitGoesOverEveryLane) {
    init.lane_map.tx = {1, 0, 3, 2};
    ASSERT_EQ(core_init(), 0);
    // The port has lanes 2 and 3, so the first transmitter entry, with 60, is for lane 2 and the
    // second, with 70, for lane 3.
    ASSERT_EQ(phyhub_phy_init(handle(0xC), {{0b0110, 0b1001}, {{{4, 60}, {5, 70}}}, 1}), 0);

    const phyhub_polarity_t first = get(4, &Slot::phy_polarity_get);
    // Lane 2 is bit 2 if the masks count the lanes of the core, and bit 0 if they count from the
    // port's first lane. 0b0110 then gives 1 or 0, and 0b1001 gives 0 or 1. Qsce and the other two
    // treat the same masks differently, so a caller can't use one rule for all.
    EXPECT_EQ(tuple(first.rx, first.tx), type == 0 ? tuple(0, 1) : tuple(1, 0));
    EXPECT_EQ(pmd(pick<uint16_t>(0xD111, 0xD095, 0xD130), 3), 70);
    EXPECT_EQ(tuple(is_released(2), is_released(3), pmd(0x96, 2), pmd(0x96, 3)),
              tuple(true, true, pick(3, 2, 2), pick(3, 2, 2)));
    EXPECT_EQ(get(0, &Slot::core_lane_map_get).tx[2], pick(3, 3, 0));

    phyhub_core_info_t info;
    EXPECT_EQ(phyhub_core_info_get(handle(0), info), pick(-8, 0, 0));
    EXPECT_EQ(tuple(phyhub_phy_autoneg_set(handle(1), {1, 1, 0, 1}), phyhub_phy_fec_enable_set(handle(1), 1)),
              tuple(0, -12));
}

TEST_P(PmdOnly, OnlyQsceGetsItsPolarityWhileItRuns) {
    // bus.write gets a lambda without captures, so what it needs must be static. The real function
    // is stored once, for the first core, while the other two variables are set anew for each.
    static const auto real_write = bus.write;
    static uint16_t tx_polarity;
    static std::optional<bool> ran;
    tx_polarity = pick<uint16_t>(0xD0E3, 0xD173, 0xD173);
    ran.reset();
    ASSERT_EQ(core_init(), 0);
    bus.write = [](void* user, uint32_t phy, uint32_t address, uint32_t value) {
        adapter::serdes::Core& written = static_cast<SerdesBench*>(user)->core;
        // Notes whether lane 0 was released at the moment of the write. If the register is never
        // written, ran stays empty, which equals neither true nor false, and the test fails.
        if ((address & 0xFFFF) == tx_polarity) ran = written.registers.get(written.kind.lane_released, 0) != 0;
        return real_write(user, phy, address, value);
    };
    ASSERT_EQ(phyhub_phy_init(handle(1), {}), 0);
    EXPECT_EQ(ran, type == 0);
}

TEST_P(PmdOnly, ANewRateRespectsThePllAndHeldLanes) {
    start(0x3, {0, 10312, PHYHUB_MODE_COPPER});
    EXPECT_EQ(lane_word(1), pick(0x204, 0x424, 0x4A4));
    EXPECT_EQ(get(3, &Slot::phy_interface_config_get, 0).modes, pick(0, 0x402, 0x2));

    // Holds lane 1 behind the driver's back. Setting the speed of both lanes must still succeed,
    // but Qsce releases the lane in doing so and the others leave it held.
    core.registers.set(core.kind.lane_released, 1, 0);
    EXPECT_EQ(speed(0x3, line_10g), 0);
    EXPECT_EQ(is_released(1), type == 0);

    const int pll = core.registers.get(core.kind.pll_code);
    // Lane 2 is outside the running port, but the core has one PLL code, so a new PLL setting
    // would disturb lanes 0 and 1. With PHYHUB_KEEP_PLL, a rate that doesn't fit is refused, and
    // the code stays the same whether the call succeeds or not.
    EXPECT_EQ(speed(0x4, {PHYHUB_IF_KR, 12500}, PHYHUB_KEEP_PLL), -11);
    EXPECT_EQ(speed(0x4, {0, 12500}, PHYHUB_KEEP_PLL), pick(0, 0, -11));
    EXPECT_EQ(core.registers.get(core.kind.pll_code), pll);
}

TEST_P(PmdOnly, LaneControlsReadBackAndCostTheLock) {
    start(2, line_10g);
    for (const uint32_t on : {0U, 1U}) {
        // The 3 leaves the receiver as it is: it still reads 1. The transmitter goes off and on
        // again, and the link with it.
        ASSERT_EQ(phyhub_phy_power_set(handle(2), {3, on}), 0);
        const phyhub_phy_power_t power = get(2, &Slot::phy_power_get);
        EXPECT_EQ(tuple(power.rx, power.tx, link_rate(2)), tuple(1, on, on * 10312));
    }
    // Action 3 costs the link and action 4 brings it back, so the steps below start from a working
    // lane.
    for (const uint32_t action : {3U, 4U}) {
        ASSERT_EQ(set(2, &Slot::phy_tx_lane_control_set, action), 0);
        EXPECT_EQ(tuple(get(2, &Slot::phy_tx_lane_control_get), link_rate(2)), tuple(action, action == 4 ? 10312 : 0));
    }
    for (const uint32_t action : {1U, 2U}) {
        ASSERT_EQ(set(2, &Slot::phy_rx_lane_control_set, action), 0);
        // The third driver accepts both actions but reads back 0.
        EXPECT_EQ(get(2, &Slot::phy_rx_lane_control_get), pick(action, action, 0U));
    }
    for (const uint32_t direction : {0U, 2U}) {
        ASSERT_EQ(set(2, &Slot::phy_reset_set, phyhub_phy_reset_t{1, direction}), 0);
        const phyhub_phy_reset_t reset = get(2, &Slot::phy_reset_get);
        // Direction 2 reads back as 1 for the transmitter. For the receiver, the third driver
        // gives 0 after direction 0 and 1 after direction 2, while the others give 1 both times.
        EXPECT_EQ(tuple(reset.rx, reset.tx), tuple(type != 5 || direction, direction / 2));
    }

    faults.add("unplugged");
    EXPECT_EQ(link_rate(2), 0);
    // The loopback needs no cable: the link returns while the fault is still there.
    ASSERT_EQ(set(2, &Slot::phy_loopback_set, 1U, true), 0);
    EXPECT_EQ(tuple(link_rate(2), get(2, &Slot::phy_loopback_get, 1), get(2, &Slot::phy_loopback_get, 4)),
              tuple(10312, 1, 0));
}

TEST(QsceAlone, TheTransmitterReadsBackWithoutADriverMode) {
    DriverBench bench(qsce_alone);
    bench.start(2, line_10g);
    ASSERT_EQ(bench.set(2, &Slot::phy_tx_set, phyhub_phy_tx_t{4, 60, 10, -2, 1, 12}), 0);
    const phyhub_phy_tx_t tx = bench.get(2, &Slot::phy_tx_get);
    EXPECT_EQ(tuple(tx.pre, tx.main, tx.post, tx.post2, tx.post3, tx.amplitude, tx.driver_mode),
              tuple(4, 60, 10, -2, 1, 12, PHYHUB_TX_UNSET));
}

TEST_P(PmdOnly, TrainingIsSwitchedOnALaneThatGoesOnRunning) {
    start(2, line_10g);
    for (const uint32_t on : {1U, 0U}) {
        ASSERT_EQ(set(2, &Slot::phy_lane_option_set, on), 0);
        // Bit 1 of the register follows the option on lane 1. Lane 0 isn't in the mask and must
        // keep its 0, and lane 1 must not be left in reset.
        EXPECT_EQ(tuple(pmd(0x96, 1) >> 1, pmd(0x96, 0), is_released(1)), tuple(on, 0, true));
    }
}

TEST(CoreConfiguration, OnlyQscfTakesTheVcoCodeFromTheCaller) {
    for (const CoreKind& kind : {qscf_alone, kavrel16_alone}) {
        DriverBench bench(kind);
        ASSERT_EQ(bench.core_init(), 0);
        const uint32_t before = bench.get(1, &Slot::phy_firmware_core_config_get).vco_code;
        // Both drivers return 0, though the third keeps its old VCO code: a caller learns this
        // only by reading back.
        ASSERT_EQ(bench.set(1, &Slot::phy_firmware_core_config_set, serdes::uc_core_config{1, 7}), 0);
        const serdes::uc_core_config read = bench.get(1, &Slot::phy_firmware_core_config_get);
        EXPECT_EQ(tuple(read.core_cfg_from_pcs, read.vco_code), tuple(1, kind.type == qscf_alone.type ? 7 : before));
    }
}

TEST_P(PmdOnly, OnlyEnabledReceiverValuesAreForced) {
    start(1, line_10g);
    const auto stopped = [&] { return core.micro.lane_variable(0, pick<uint16_t>(17, 21, 21)); };
    // In each pair the first number enables the second. So -4 and 11 must arrive, while 7 and 3
    // are ignored and read back as 0.
    phyhub_phy_rx_t rx = {{1, 20}, 5, {{{0, 9}, {1, -4}, {0, 7}}}, {1, 11}, {0, 3}};
    ASSERT_EQ(set(1, &Slot::phy_rx_set, rx), 0);
    EXPECT_EQ(stopped(), 0);

    const phyhub_phy_rx_t read = get(1, &Slot::phy_rx_get, false);
    EXPECT_EQ(tuple(read.dfe_count, read.dfe[1].value, read.dfe[2].value, read.peaking.value, read.peaking2.value),
              tuple(pick(5, 6, 5), -4, 0, 11, 0));
    // Reading isn't free of effects: after a get with false the third driver leaves the lane
    // stopped, and the get with true makes it run again.
    EXPECT_EQ(stopped(), type == 5);
    get(1, &Slot::phy_rx_get, true);
    EXPECT_EQ(stopped(), 0);

    // Asks for a sixth DFE value, which only the second driver has. The others must refuse it
    // rather than drop it.
    rx.dfe_count = 6, rx.dfe[5].enable = 1;
    EXPECT_EQ(set(1, &Slot::phy_rx_set, rx), pick(-11, 0, -4));
}

TEST_P(PmdOnly, EveryFailedAccessIsReportedAndTheNextTryWorks) {
    fail_each_access([&] { return core_init(); }, [&] { core.reset(); });
    // Nothing is reset between the tries, so phy_init must also work on lanes that a failed try
    // has left half set up.
    fail_each_access([&] { return phyhub_phy_init(handle(3), {}); });
    // start() puts the lanes back to 10312 before each try. The last try meets no failure, which
    // is why the link then runs at 12500.
    fail_each_access([&] { return speed(3, {0, 12500}); }, [&] { start(3, line_10g); });
    EXPECT_EQ(link_rate(3), 12500);
}

}
