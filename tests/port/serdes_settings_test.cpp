// The settings of a port's lanes. Each one must reach its registers and read back correctly, and some must take the
// link down.
#include "port/serdes/operations/pcs.h"
#include "serdes_driver.h"

namespace {

// The parameterised cases below choose their expected values by is_16 and is_21, so a change for
// one model must leave the other branch of each such expression intact.
FOR_EACH_CORE(SerdesSettings);

// Fits ports of two lanes, 0xC or 0x3 in the cases below, whose link is expected at the full
// 50000.
constexpr phyhub_phy_inf_config_t at_50g = {PHYHUB_IF_KR2, 50000};

// Polarity bits and tap rows count from the port's first lane, not the core's. In port 0xC, rx = 1
// therefore inverts lane 2 and tx = 2 inverts lane 3, while the rows with main 60 and 70 go to
// lanes 2 and 3.
TEST_P(SerdesSettings, PhyInitGivesEachLaneItsPolarityAndTaps) {
    ASSERT_EQ(bench.core_init(), 0);
    ASSERT_EQ(phyhub_phy_init(bench.handle(0xC), {.polarity = {1, 2}, .tx = {{{4, 60, 10}, {2, 70, 8}}}}), 0);
    for (const uint8_t lane : {uint8_t{2}, uint8_t{3}}) {
        // A handle for one lane reads that lane alone, so a value that landed on the wrong lane of
        // the pair shows up.
        const phyhub_polarity_t polarity = bench.get(1U << lane, &Slot::phy_polarity_get);
        EXPECT_EQ(std::tie(polarity.rx, polarity.tx), std::tuple(lane == 2, lane == 3));
        EXPECT_EQ(bench.pmd(0xD163, lane), lane == 2);
        EXPECT_EQ(bench.pmd(is_16 ? 0xD130 : 0xD095, lane), lane == 2 ? 60 : 70);
        EXPECT_EQ(bench.pmd(is_16 ? 0xD132 : 0xD131, lane), 0); // a tap that wasn't given
    }
    EXPECT_EQ(std::tuple(bench.pcs(0xC056, 3), bench.pcs(0xC053, 3), bench.pcs(0xC13E, 3)),
              is_21 ? std::tuple(0x10, 0x20, 1) : std::tuple(0, 0, 0));
    EXPECT_EQ(bench.pcs(0xC133, 3), is_16 ? 0x4000 : 0);
    // Lane 0 lies outside the port that was set up, and the value here differs from the 60 and 70
    // given above.
    EXPECT_EQ(bench.get(1, &Slot::phy_media_type_tx_get, 0).main, is_16 ? 65 : 102);
}

// A field of zero leaves the stored value alone, so a call is judged together with the taps
// already in place. The amplitude reads back as what the tap sizes leave of 100: 4 + 60 + 10 = 74
// gives 26.
TEST(SerdesQscf16, TapsAreCheckedAsASet) {
    DriverBench bench(qscf_16);
    ASSERT_EQ(bench.set(1, &Slot::phy_tx_set, phyhub_phy_tx_t{4, 60, -10, 0, 0}), 0);
    phyhub_phy_tx_t tx = bench.get(1, &Slot::phy_tx_get);
    EXPECT_EQ(std::tie(tx.pre, tx.main, tx.post, tx.amplitude), std::tuple(4, 60, -10, 26));

    // The stored 4 and -10 still count, so a main of 90 makes 4 + 90 + 10 = 104, which is over
    // 100. The refusal also leaves main at 60, as the later read shows.
    EXPECT_EQ(bench.set(1, &Slot::phy_tx_set, phyhub_phy_tx_t{.main = 90}), -8);
    // 0xFF reads back as -1, a signed byte. It adds one to the sum, 75 in all, and so the
    // amplitude drops from 26 to 25.
    ASSERT_EQ(bench.set(1, &Slot::phy_tx_set, phyhub_phy_tx_t{.post2 = 0xFF}), 0);
    tx = bench.get(1, &Slot::phy_tx_get);
    EXPECT_EQ(std::tie(tx.main, tx.post2, tx.amplitude), std::tuple(60, -1, 25));
}

TEST(SerdesQscf, TheDriverModeNeedsTheHandlesLeave) {
    DriverBench bench(qscf_20);
    phyhub_phy_access_t port = bench.handle(1);
    // Without the flag on the handle the call still succeeds and the amplitude is written, but the
    // driver mode is dropped: the register holds 12 and nothing above it.
    ASSERT_EQ(phyhub_call(port, &Slot::phy_tx_set, phyhub_phy_tx_t{.amplitude = 12, .driver_mode = 3}), 0);
    EXPECT_EQ(bench.pmd(0xD0D2), 12);

    port.flags = PHYHUB_PHY_TX_DRIVER_MODE;
    // With the flag, mode 3 is stored as 1 from bit 13 up, so the field is not the mode number
    // itself. The amplitude of zero keeps the 12 from the earlier call.
    ASSERT_EQ(phyhub_call(port, &Slot::phy_tx_set, phyhub_phy_tx_t{.driver_mode = 3}), 0);
    EXPECT_EQ(bench.pmd(0xD0D2), 1 << 13 | 12);
    EXPECT_EQ(bench.get(1, &Slot::phy_tx_get).driver_mode, 3);
    EXPECT_EQ(phyhub_call(port, &Slot::phy_tx_set, phyhub_phy_tx_t{.driver_mode = 4}), -4);
}

// Setting a receiver by hand has to stop its adaptation, or the firmware could move the values
// again. The stop lasts until a separate resume call, so a caller who sets values must also end
// it.
TEST_P(SerdesSettings, ReceiversAreStoppedWhileTheyAreSetByHand) {
    bench.start(0xC, at_50g);
    const uint32_t taps = is_16 ? 6 : 5;
    // One tap more than the model has, 7 on model 16 and 6 on the others, is refused with -11. The
    // same settings then pass once the count is corrected.
    phyhub_phy_rx_t rx = {.vga = {0, 20}, .dfe_count = taps + 1, .peaking = {0, 9}, .peaking2 = {0, 3}};
    rx.dfe[taps - 1].value = -6;
    EXPECT_EQ(bench.set(0xC, &Slot::phy_rx_set, rx), -11);
    rx.dfe_count = taps;
    ASSERT_EQ(bench.set(0xC, &Slot::phy_rx_set, rx), 0);

    // Lane 3 is read although the port was set as a whole, which proves that the values got past
    // the first lane.
    const phyhub_phy_rx_t read = bench.get(0x8, &Slot::phy_rx_get, false);
    EXPECT_EQ(std::tie(read.dfe_count, read.dfe[taps - 1].value, read.peaking.value, read.peaking2.value),
              std::tuple(taps, -6, 9, 3));
    EXPECT_EQ(bench.pmd(0xD05C, 3), 0x8000 | 20 << 8);

    // The lambda reads the variable afresh at each call, so the same check serves before and after
    // the resume.
    const auto stopped = [&](uint8_t lane) { return bench.core.micro.lane_variable(lane, 21); };
    EXPECT_TRUE(stopped(2) && stopped(3));
    ASSERT_EQ(bench.set(0xC, &Slot::phy_rx_adaptation_resume), 0);
    EXPECT_FALSE(stopped(2) || stopped(3));
}

// Lane 1 stands for the neighbours: its register has to stay 0 while lanes 2 and 3 both get the
// value 2.
TEST_P(SerdesSettings, ARestartReachesOnlyThePortsReceivers) {
    ASSERT_EQ(bench.set(0xC, &Slot::phy_rx_restart), 0);
    EXPECT_EQ(std::tuple(bench.pmd(0xD069, 1), bench.pmd(0xD069, 2), bench.pmd(0xD069, 3)), std::tuple(0, 2, 2));
}

TEST_P(SerdesSettings, TheTxOptionIsAVariableOfTheCore) {
    bench.start(0xC, at_50g);
    ASSERT_EQ(bench.set(0xC, &Slot::phy_tx_option_set, uint8_t{0x5A}), is_16 ? 0 : -12);

    int status = 0;
    // The option was set through lanes 2 and 3 but is read through lane 0, which works because the
    // variable belongs to the core and not to a lane. Errors of the read would land in status, not
    // in the return value.
    EXPECT_EQ(serdes::uc_ram_read({bench.access(1), status}, serdes::uc_size::byte, 0x400 + 24), is_16 ? 0x5A : 0);
    EXPECT_EQ(bench.link_rate(0xC), 50000);
}

// Rows run in order on one port and their effects carry over. Commands with an opposite are
// therefore paired, such as transmitter control 0 then 1 and receiver control 3 then 0; a
// reordering could leave the port stopped and break the link check after the loop. The value read
// is a state and need not equal the value written: receiver control 0 reads back as 2.
TEST_P(SerdesSettings, WordsReachTheirFieldsAndReadBack) {
    using namespace serdes;
    const struct {
        bool applies;
        setter<uint32_t> Slot::*set;
        getter<uint32_t> Slot::*get;
        uint32_t value;
        bits field;
        uint32_t stored, read;
    } cases[] = {
        {true, &Slot::phy_pcs_codec_set, &Slot::phy_pcs_codec_get, 1, pcs(0xC111), 0x1C00, 1},
        {true, &Slot::phy_pcs_codec_set, &Slot::phy_pcs_codec_get, 2, pcs(0xC134), 0x3000, 2},
        {true, &Slot::phy_pcs_codec_set, &Slot::phy_pcs_codec_get, 3, pcs(0xC134), 0x2200, 0},
        {is_21, &Slot::phy_pcs_mode_select_set, &Slot::phy_pcs_mode_select_get, 1, pcs(0xC055), 8, 1},
        {is_21, &Slot::phy_pcs_mode_select_set, &Slot::phy_pcs_mode_select_get, 2, pcs(0xC055), 8, 1},
        {!is_21, &Slot::phy_pcs_mode_select_set, &Slot::phy_pcs_mode_select_get, 0, pcs(0x9003, 10, 9), 2, 0},
        {!is_21, &Slot::phy_pcs_mode_select_set, &Slot::phy_pcs_mode_select_get, 1, pcs(0x9003, 10, 9), 0, 1},
        {true, &Slot::phy_lane_option_set, &Slot::phy_lane_option_status_get, 3, pmd(0x96), 2, 1},
        {true, &Slot::phy_lane_option_set, &Slot::phy_lane_option_get, 0, pmd(0x96), 0, 0},
        {is_16, &Slot::phy_rx_pcs_option2_set, &Slot::phy_rx_pcs_option2_get, 0, pcs(0xC133), 0, 0},
        {true, &Slot::phy_tx_lane_control_set, &Slot::phy_tx_lane_control_get, 0, pcs(0xC113), 2, 0},
        {true, &Slot::phy_tx_lane_control_set, &Slot::phy_tx_lane_control_get, 1, pcs(0xC113), 3, 1},
        {true, &Slot::phy_tx_lane_control_set, &Slot::phy_tx_lane_control_get, 3, pmd(is_16 ? 0xD13B : 0xD139), 1, 3},
        {true, &Slot::phy_tx_lane_control_set, &Slot::phy_tx_lane_control_get, 4, pmd(is_16 ? 0xD13B : 0xD139), 0, 1},
        {true, &Slot::phy_tx_lane_control_set, &Slot::phy_tx_lane_control_get, 5, pmd(0xD0D2, 15), 1, 1},
        {true, &Slot::phy_rx_lane_control_set, &Slot::phy_rx_lane_control_get, 1, pmd(0xD0E1), 0x80, 1},
        {true, &Slot::phy_rx_lane_control_set, &Slot::phy_rx_lane_control_get, 2, pmd(0xD0E1), 0, 2},
        {true, &Slot::phy_rx_lane_control_set, &Slot::phy_rx_lane_control_get, 3, pcs(0xC137), 0, 0},
        {true, &Slot::phy_rx_lane_control_set, &Slot::phy_rx_lane_control_get, 0, pcs(0xC137), 1, 2},
    };
    bench.start(0xC, at_50g);
    for (const auto& c : cases) {
        if (!c.applies) continue;
        SCOPED_TRACE(&c - cases);
        ASSERT_EQ(bench.set(0xC, c.set, c.value), 0);
        // The register is read on lane 3, the port's second lane, then masked and shifted down.
        // For bits 10 to 9 of 0x9003, a raw 0x400 compares as 2.
        EXPECT_EQ((bench.get(0x8, &Slot::phy_reg_read, c.field.address) & c.field.mask()) >> c.field.low, c.stored);
        EXPECT_EQ(bench.get(0xC, c.get), c.read);
    }
    EXPECT_EQ(bench.link_rate(0xC), 50000);

    EXPECT_EQ(bench.set(0xC, &Slot::phy_rx_pcs_option_set, 1U), -12);
    // The option word carries its kind in the upper digit and the setting in the low bit. The
    // getter is asked by kind, 0x10, and answers with the whole word, 0x11.
    EXPECT_EQ(bench.set(0xC, &Slot::phy_rx_pcs_option_set, 0x11U), 0);
    EXPECT_EQ(bench.get(0xC, &Slot::phy_rx_pcs_option_get, 0x10), 0x11);
    EXPECT_EQ(bench.set(0xC, &Slot::phy_tx_pi_freq_override_set, true, -300), 0);
    EXPECT_EQ(bench.get(0xC, &Slot::phy_tx_pi_freq_override_get), -300);
    EXPECT_EQ(bench.set(0xC, &Slot::phy_osr_mode_set, true, 5U), is_16 ? 0 : -12);
    if (is_16) { EXPECT_EQ(bench.get(0xC, &Slot::phy_osr_mode_get), 5); }

    bench.start(1, {PHYHUB_IF_SGMII, 1000});
    // The same option that the port at 50G accepted is refused with -11 on SGMII, so its validity
    // depends on the interface.
    EXPECT_EQ(phyhub_phy_lane_option_set(bench.handle(1), 3), -11);
}

TEST_P(SerdesSettings, MeasurementsComeFromThePortsFirstLane) {
    bench.start(0xC, at_50g);
    // Both raw values are planted on lane 2 alone, so the results can come from nowhere else in
    // port 0xC. 0xFFAC is -84 as a signed 16-bit number and has to keep its sign on the way to -1.
    bench.pmd(0xD078, 2) = 0xFFAC;
    bench.core.micro.lane_variable(2, 18) = 100;
    EXPECT_EQ(bench.get(0xC, &Slot::phy_rx_ppm_get), -1);
    EXPECT_EQ(bench.get(0xC, &Slot::phy_eye_margin_est_get, 1), 195);
    EXPECT_EQ(bench.get(0xC, &Slot::phy_eye_margin_est_get, 4), 0);
}

TEST_P(SerdesSettings, ClocksBelongToThePhysicalLane) {
    // The map must be in place before core_init. It turns lane 1, which is handle 2, into receive
    // lane 2, and that is where the clock word 0xABCD is looked for.
    bench.init.lane_map.rx = {3, 2, 1, 0};
    ASSERT_EQ(bench.core_init(), 0);
    ASSERT_EQ(bench.set(2, &Slot::phy_clock_ctrl_set, phyhub_clock_ctrl_t{1, 3, 0xABCD}), 0);
    EXPECT_EQ(std::tuple(bench.pcs(0x9002), bench.pcs(0x9001), bench.pcs(0xC13D, 2)), std::tuple(0x10, 0x30, 0xABCD));
    const phyhub_clock_ctrl_t read = bench.get(2, &Slot::phy_clock_ctrl_get);
    EXPECT_EQ(std::tie(read.mode2, read.mode1, read.rx_clock), std::tuple(1, 3, 0xABCD));
}

TEST_P(SerdesSettings, FirmwareWordsReadBackUnlessWritesAreDisabled) {
    bench.start(0xC, at_50g);
    const serdes::uc_core_config core = {1, 99, 1, 1};
    // A handle with no lanes addresses the core's own word. The code 99 sits in the low byte, so
    // the word is 0x563 on model 16 and 0x363 on the others.
    ASSERT_EQ(bench.set(0, &Slot::phy_firmware_core_config_set, core), 0);
    EXPECT_EQ(bench.core_word(), (is_16 ? 0x500 : 0x300) | 99);
    EXPECT_EQ(bench.get(0, &Slot::phy_firmware_core_config_get).vco_code, 99);

    const serdes::uc_lane_config lane = {.option3 = 1, .media = 2, .option10 = 1};
    ASSERT_EQ(bench.set(0xC, &Slot::phy_firmware_lane_config_set, lane), 0);
    EXPECT_EQ(bench.lane_word(3), 0x50);
    EXPECT_EQ(bench.link_rate(0xC), 50000);

    // The comma expression sets the flag and returns 0, so the hook itself reports success. The
    // write that follows is skipped without an error, and media keeps its 2 instead of being
    // cleared.
    bench.bus.write_disabled = [](void*, uint32_t& disabled) { return disabled = 1, 0; };
    EXPECT_EQ(bench.set(0xC, &Slot::phy_firmware_lane_config_set, serdes::uc_lane_config{}), 0);
    EXPECT_EQ(bench.get(0xC, &Slot::phy_firmware_lane_config_get).media, 2);
}

// In the power rows, rx comes first and 3 means keep, so a row depends on those before it. {1, 3}
// follows {0, 0}: the receiver reports power, but the transmitter is still off and there is no
// link. An rx of 0 next to a tx of 1 does not take the receiver down, whereas {0, 3} does.
TEST_P(SerdesSettings, PowerAndResetsTakeTheLinkAndGiveItBack) {
    bench.start(0x3, at_50g);
    const struct {
        phyhub_phy_power_t power;
        bool link, reported;
    } powers[] = {{{0, 1}, true, true}, {{3, 3}, true, true},  {{0, 0}, false, false}, {{1, 3}, false, true},
                  {{3, 1}, true, true}, {{3, 0}, false, true}, {{0, 3}, false, false}, {{1, 1}, true, true}};
    for (const auto& c : powers) {
        SCOPED_TRACE(&c - powers);
        ASSERT_EQ(phyhub_phy_power_set(bench.handle(0x3), c.power), 0);
        EXPECT_EQ(bench.link_rate(0x3) != 0, c.link);
        EXPECT_EQ(bench.get(0x3, &Slot::phy_power_get).rx, c.reported);
    }
    // 0 holds the port in reset until another call. Both 1 and 2 bring it back from there, and
    // both read back as 1, so the getter can't tell them apart.
    for (const uint32_t direction : {0U, 1U, 0U, 2U}) {
        ASSERT_EQ(bench.set(0x3, &Slot::phy_reset_set, phyhub_phy_reset_t{direction, direction}), 0);
        EXPECT_EQ(bench.link_rate(0x3) != 0, direction != 0);
        EXPECT_EQ(bench.get(0x3, &Slot::phy_reset_get).tx, direction != 0);
    }
    ASSERT_EQ(bench.set(0x3, &Slot::phy_reset_set, phyhub_phy_reset_t{1, 0}), 0);
    const phyhub_phy_reset_t reset = bench.get(0x3, &Slot::phy_reset_get);
    // On model 16 a transmitter held in reset makes the receiver read as reset too, although 1 was
    // asked for it.
    EXPECT_EQ(std::tie(reset.rx, reset.tx), std::tuple(!is_16, 0));

    // With autonegotiation on, some direct controls are refused with -12, and which ones depends
    // on the model.
    ASSERT_EQ(phyhub_phy_autoneg_set(bench.handle(0x3), {1, 1, 0, 1}), 0);
    EXPECT_EQ(bench.set(0x3, &Slot::phy_tx_lane_control_set, 5U), -12);
    EXPECT_EQ(bench.set(0x3, &Slot::phy_reset_set, phyhub_phy_reset_t{}), is_16 ? 0 : -12);
}

TEST_P(SerdesSettings, LoopbacksLinkWithoutACable) {
    bench.start(0xC, at_50g);
    // This baseline shows that signal and lock are present before the cable goes, so the final
    // check for their absence means something.
    EXPECT_TRUE(bench.get(0xC, &Slot::phy_rx_signal_detect_get) && bench.get(0xC, &Slot::phy_rx_pmd_locked_get));
    bench.faults.add("unplugged");
    for (const uint32_t type : {0U, 1U, 3U}) {
        SCOPED_TRACE(type);
        ASSERT_EQ(bench.set(0xC, &Slot::phy_loopback_set, type, true), 0);
        EXPECT_EQ(bench.get(0xC, &Slot::phy_loopback_get, type), 1);
        EXPECT_EQ(bench.get(0x3, &Slot::phy_loopback_get, type), 0);
        EXPECT_EQ(bench.get(0xC, &Slot::phy_power_get).tx, 1);
        // With the cable out, a link can come only from the loopback. Type 3 is reported as on but
        // gives no link.
        EXPECT_EQ(bench.link_rate(0xC), type == 3 ? 0 : 50000);

        // While link training is on, a loopback that is ended and begun again stays off. Only type 3 is an exception.
        ASSERT_EQ(phyhub_phy_lane_option_set(bench.handle(0xC), 1), 0);
        ASSERT_EQ(bench.set(0xC, &Slot::phy_loopback_set, type, false), 0);
        ASSERT_EQ(bench.set(0xC, &Slot::phy_loopback_set, type, true), 0);
        EXPECT_EQ(bench.get(0xC, &Slot::phy_loopback_get, type), type == 3);
        EXPECT_EQ(bench.link_rate(0xC), 0);
        // Link training goes off again here, or the next type would not turn on at the start of
        // its round.
        ASSERT_EQ(phyhub_phy_lane_option_set(bench.handle(0xC), 0), 0);
    }
    EXPECT_EQ(bench.set(0xC, &Slot::phy_loopback_set, 4U, true), -11);

    // The port has two lanes, so a signal on one of them isn't enough.
    ASSERT_EQ(bench.set(0x4, &Slot::phy_loopback_set, 1U, true), 0);
    EXPECT_FALSE(bench.get(0xC, &Slot::phy_rx_signal_detect_get) || bench.get(0xC, &Slot::phy_rx_pmd_locked_get));
}

TEST_P(SerdesSettings, FecByKindAndWidth) {
    constexpr uint32_t base_r = 0, rs = 0x10000, rs_25g = 0x100000;
    const struct {
        uint32_t lanes, kind;
        int result;
        uint32_t field; // the value of the RS FEC field in model 21
    } cases[] = {{0x1, base_r, 0, 0}, {0x1, rs, is_21 ? 0 : -12, 2},     {0x3, rs, is_21 ? 0 : -12, 3},
                 {0xF, rs, 0, 4},     {0x1, rs_25g, is_21 ? 0 : -12, 5}, {0x3, rs_25g, is_16 ? -1 : -12, 0}};
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        // The rate grows with the width, 25000 a lane: lanes 0x3 give 50000 and 0xF gives 100000.
        const uint32_t rate = 25000 * static_cast<uint32_t>(std::popcount(c.lanes));
        bench.start(c.lanes, {PHYHUB_IF_KR4, rate});
        // Bit 0 of the word is the switch and the rest is the kind, so the kind alone turns that
        // FEC off, as the end of the loop does.
        ASSERT_EQ(phyhub_phy_fec_enable_set(bench.handle(c.lanes), c.kind | 1), c.result);
        if (c.result != 0) continue;

        EXPECT_EQ(bench.pcs(0xC115) >> 9, is_21 ? c.field : 0);
        EXPECT_EQ(bench.pcs(0xC130), c.kind == base_r ? 2 : is_21 ? c.field << 2 : 0);
        EXPECT_EQ(bench.get(c.lanes, &Slot::phy_fec_enable_get, c.kind), 1);
        // Asking for a different kind must give 0, which also keeps the two RS kinds apart.
        EXPECT_EQ(bench.get(c.lanes, &Slot::phy_fec_enable_get, c.kind == rs ? base_r : rs), 0);
        EXPECT_EQ(bench.link_rate(c.lanes), rate);
        ASSERT_EQ(phyhub_phy_fec_enable_set(bench.handle(c.lanes), c.kind), 0);
        EXPECT_EQ(bench.get(c.lanes, &Slot::phy_fec_enable_get, c.kind), 0);
    }
}

// Turning off a kind that isn't running is refused with -1, even while another kind is on. Turning
// one on replaces the other directly, and the id in the high byte moves from 114 to 18. Setting
// the same speed again must not lose the 114.
TEST(SerdesQscf16, TheFecOf25GHasItsOwnSpeedId) {
    DriverBench bench(qscf_16);
    const auto fec = [&](uint32_t word) { return phyhub_phy_fec_enable_set(bench.handle(1), word); };
    bench.start(1, at_25g);
    EXPECT_EQ(fec(PHYHUB_FEC_RS_25G), -1);
    ASSERT_EQ(fec(PHYHUB_FEC_RS_25G | 1), 0);
    EXPECT_EQ(bench.pcs(0xC070) >> 8, 114);
    ASSERT_EQ(bench.speed(1, at_25g), 0);
    EXPECT_EQ(bench.pcs(0xC070) >> 8, 114);
    EXPECT_EQ(fec(PHYHUB_FEC_RS), -1);
    ASSERT_EQ(fec(PHYHUB_FEC_RS | 1), 0);
    EXPECT_EQ(bench.pcs(0xC070) >> 8, 18);
}

TEST(SerdesPcs, AFieldOverrideEndsWithoutLosingItsValue) {
    // Each row has the types that set and remove an override, the register and the bits that it changes, and the
    // register and the bit that enable it.
    constexpr uint16_t overrides[][6] = {
        {0x8001, 0xFF0C, 0xC113, 0xFFFF, 0xC061, 0x8000}, {0x8002, 0xFF0D, 0xC135, 0x0020, 0xC061, 0x4000},
        {0x8004, 0xFF0E, 0xC135, 0x0010, 0xC061, 0x2000}, {0x8008, 0xFF0F, 0xC135, 0x000C, 0xC061, 0x1000},
        {0x8010, 0xFF10, 0xC135, 0x0003, 0xC061, 0x0800}, {0x8020, 0xFF11, 0x9000, 0x3C00, 0xC060, 0x0080},
        {0xF040, 0xFF12, 0xC100, 0x3FFF, 0xC061, 0x0200}, {0x8080, 0xFF13, 0xC101, 0x00FF, 0xC061, 0x0100},
        {0x8100, 0xFF14, 0xC102, 0x3FC0, 0xC061, 0x0080}, {0x8200, 0xFF15, 0xC102, 0x003F, 0xC061, 0x0040},
        {0x8400, 0xFF16, 0xC103, 0x1FFF, 0xC061, 0x0020}, {0x8040, 0xFF12, 0xC100, 0x0000, 0xC061, 0x0000},
    };
    DriverBench bench(qscf_20);
    int status = 0;
    for (const auto& [set, end, reg, field, enables, enable] : overrides) {
        SCOPED_TRACE(set);
        // Ending an override leaves its value behind, and several rows share a register. Without
        // this, the 0x0020 of one row in 0xC135 would still be there when the next expects exactly
        // 0x0010.
        bench.pcs(reg) = 0;
        // Writing all ones makes the stored value equal to the mask of the field. The last row has
        // a type that matches no override, so neither register may change, even though its end
        // type is a valid one.
        serdes::field_override_set({bench.access(1), status}, set, 0xFFFF);
        EXPECT_EQ(std::tuple(bench.pcs(reg), bench.pcs(enables)), std::tuple(field, enable));
        serdes::field_override_set({bench.access(1), status}, end, 0);
        EXPECT_EQ(std::tuple(bench.pcs(reg), bench.pcs(enables)), std::tuple(field, 0));
    }
}

TEST(SerdesPcs, AStoppedTransmitterSendsNothingUntilItIsStarted) {
    DriverBench bench(qscf_20);
    bench.start(1, at_10g);
    int status = 0;
    serdes::tx_lane_ctrl_set({bench.access(1), status}, serdes::tx_action::stop);
    EXPECT_EQ(std::tuple(bench.pcs(0xC113), bench.link_rate(1)), std::tuple(0, 0));
    serdes::tx_lane_ctrl_set({bench.access(1), status}, serdes::tx_action::start);
    EXPECT_EQ(bench.link_rate(1), 10000);
}

TEST(SerdesPcs, TheModeFieldFollowsTheNegotiatedFec) {
    DriverBench bench(qscf_21);
    int status = 0;
    const uint32_t cases[][2] = {{0x10001, 3}, {0x1, 2}, {0x100001, 1}, {0x10000, 0}};
    for (const auto [fec_word, field] : cases) {
        serdes::mode_select_write({bench.access(1), status}, fec_word);
        // The field starts at bit 3, so 0x10001 gives 3 << 3 = 0x18. The same kind without its low
        // bit, 0x10000, gives 0.
        EXPECT_EQ(bench.pcs(0xC055), field << 3) << fec_word;
    }
}

// A new port changes its own half and keeps the other where it can. Two lanes at 0 turn mode 1
// into 3, and one lane at 0 then turns 3 back into 1. Mode 4 behaves like 3, and four lanes lead
// to 0 from any of the five.
TEST(SerdesPcs, PortModeAfterAPortIsPlaced) {
    // Each row is a port mode, and each column a port that is then added: one lane at 0 or at 3, two lanes at 0 or at
    // 2, or four lanes. The values are the new port modes.
    constexpr uint32_t after[5][5] = {
        {0, 0, 2, 1, 0}, {1, 0, 3, 1, 0}, {0, 2, 2, 3, 0}, {1, 2, 3, 3, 0}, {1, 2, 3, 3, 0}};
    constexpr serdes::placement ports[] = {{0, 1}, {3, 1}, {0, 2}, {2, 2}, {0, 4}};
    DriverBench bench(qscf_20);
    int status = 0;
    for (uint16_t mode = 0; mode < 5; ++mode) {
        for (size_t i = 0; i < std::size(ports); ++i) {
            bench.pcs(0x9000) = static_cast<uint16_t>(mode << 4);
            serdes::port_mode_set({bench.access(1), status}, ports[i]);
            EXPECT_EQ(bench.pcs(0x9000) >> 4, after[mode][i]) << mode << ", port " << i;
        }
    }
    // Mode 5 is one past the last row of the table. It is refused through status, with no return
    // value to check.
    bench.pcs(0x9000) = 5 << 4;
    serdes::port_mode_set({bench.access(1), status}, ports[0]);
    EXPECT_EQ(status, -8);
}

}
