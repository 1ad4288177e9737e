// The code that all drivers share for the PMD, on a simulated core of each family.
#include "port/serdes/pmd/micro.h"
#include "port/serdes/qscf/qscf_pmd.h"
#include "serdes_bench.h"
#include <algorithm>
#include <gtest/gtest.h>

using namespace serdes;
namespace model = adapter::serdes;

namespace {

// Joins the bench's simulated core to one driver family, so that a test can call the shared
// functions and then look at the core's registers. Failures of calls made through lane0 gather in
// status. It must stay declared above lane0, which is built from it.
struct Rig : SerdesBench {
    const pmd_family& family;
    const bool kavrel = &family == &kavrel16_pmd;
    int status = 0;
    const lanes lane0{access(0x1), status};

    explicit Rig(const pmd_family& which)
        : SerdesBench(&which == &qscf_pmd ? model::qscf : model::qscf16), family(which) {}

    // Hands over the status and sets it back to 0, so that an expected refusal can't be mistaken
    // for the result of the next step.
    int taken() { return std::exchange(status, 0); }
    uint16_t& reg(uint16_t number, uint8_t lane = 0) { return core.registers.at(model::pmd, lane, number); }
    void start(std::span<const uint8_t> image = {}) {
        ucode_load(family, lane0, image);
        uc_reset_set(family, lane0, false);
    }
};

struct Pmd : testing::TestWithParam<const pmd_family*>, Rig {
    Pmd() : Rig(*GetParam()) {}
};
INSTANTIATE_TEST_SUITE_P(Family, Pmd, testing::Values(&qscf_pmd, &kavrel16_pmd));

struct Kavrel16 : testing::Test, Rig {
    Kavrel16() : Rig(kavrel16_pmd) {}
};

struct QscfPmd : testing::Test, Rig {
    QscfPmd() : Rig(qscf_pmd) {}
};

TEST_P(Pmd, MicrocodeArrivesWhole) {
    const microcode& image = family.micro.image();
    EXPECT_EQ(image.bytes.size(), kavrel ? 36'844 : 32'764);
    EXPECT_EQ(image.crc, kavrel ? 0xF411 : 0x2299);

    start(image.bytes);
    ucode_crc_verify(family, lane0, image);
    EXPECT_EQ(taken(), 0);
    EXPECT_TRUE(core.micro.runs_whole_image());

    faults.add("microcode");
    start(image.bytes);
    ucode_crc_verify(family, lane0, image);
    EXPECT_EQ(taken(), 28);
    EXPECT_FALSE(core.micro.runs_whole_image());
}

TEST_P(Pmd, ImageIsPaddedOrRefused) {
    // One byte more than 80 KiB for kavrel16 or 32 KiB for qscf is refused before the first write,
    // so the core stays untouched.
    ucode_load(family, lane0, std::vector<uint8_t>(kavrel ? 0x14001 : 0x8001));
    EXPECT_EQ(taken(), 12);
    EXPECT_EQ(writes, 0);

    start(std::vector<uint8_t>{1, 2, 3, 4, 5});
    EXPECT_EQ(reg(0xD204), 8);
}

TEST_P(Pmd, CommandsThatFailLeaveItReady) {
    const uint64_t before = clock.now();
    uc_ready_wait(family, lane0, 100);
    EXPECT_EQ(taken(), kavrel ? 54 : 3);
    EXPECT_EQ((clock.now() - before) / 1'000'000, 89);
    EXPECT_EQ(reg(0xD03D), 0x80);

    start();
    // Command 33 is refused with 24. The wait after it must find the microcontroller ready and
    // leave that status alone, so a refused command doesn't block the next one.
    uc_cmd_send(family, lane0, 33, 0, 7);
    uc_ready_wait(family, lane0, 1);
    EXPECT_EQ(taken(), 24);
    EXPECT_EQ(reg(0xD03D), 0x80);
    EXPECT_EQ(reg(0xD03E), 0);
}

TEST_P(Pmd, ConfigurationWords) {
    const lanes pair = lane0.with_mask(0xC);
    uc_lane_config_set(family, pair, {.an_enabled = 1, .option3 = 1, .media = 2, .forced_speed = 1, .option10 = 1});
    EXPECT_EQ(uc_ram_read(lane0, uc_size::word, kavrel ? 0x6E0 : 0x680), kavrel ? 0x452 : 0xC52);
    const uc_lane_config lane = uc_lane_config_get(family, pair);
    EXPECT_EQ(std::tuple(lane.option3, lane.second_equaliser, lane.media), std::tuple(1, 0, 2));

    // A vco_mhz other than 0 takes the place of vco_code: on kavrel16, 25,000 MHz gives 168 in the
    // low byte, not 5, which fits steps of 62.5 MHz from 14,500. Bits 8 and 10 make up the 0x500,
    // and qscf leaves bit 10 out. Without vco_mhz, as in the next call, the code is stored as
    // given.
    uc_core_config_set(family, lane0, {.core_cfg_from_pcs = 1, .vco_code = 5, .cfg_bit10 = 1, .vco_mhz = 25'000});
    EXPECT_EQ(uc_core_config_get(family, lane0).word, kavrel ? 0x500 + 168 : 0x100 + 176);
    EXPECT_EQ(uc_core_config_get(family, lane0).vco_mhz, 25'000);
    uc_core_config_set(family, lane0, {.vco_code = 5});
    EXPECT_EQ(uc_core_config_get(family, lane0).word, 5);
    EXPECT_EQ(taken(), 0);

    writes = 0;
    uc_core_var_read(family, lane0, uc_size::word, 5);
    EXPECT_EQ(taken(), 1);
    uc_lane_var_write(family, lane0, uc_size::word, 304, 0);
    EXPECT_EQ(taken(), 1);
    EXPECT_EQ(writes, 0);
}

TEST_P(Pmd, ReceiverParameters) {
    start();
    lane0.set(family.lane_released, 1);
    rx_afe_set(family, lane0, rx_vga, 99);
    EXPECT_EQ(taken(), 27);
    uc_lane_stop_set(family, lane0, true);

    const int8_t most_vga = kavrel ? 37 : 39;
    // Rows for refused values leave out reg and holds, so the loop then looks at register 0, which
    // must hold 0. The order matters: selector 1 adds 7 << 8 to the 15 << 11 that selector 0 left
    // in 0xD000, giving 0x7F00. Some signed values are cut to their field and repeated: -7 is 9 in
    // four bits, so 0xD019 holds 0x9999.
    const struct {
        uint32_t selector;
        int value, status;
        uint16_t reg, holds;
    } cases[] = {
        {0, 15, 0, 0xD000, 0x7800}, {0, 16, 20},           {1, 7, 0, 0xD000, 0x7F00},   {1, 8, 20},
        {2, 37, 0, 0xD05C, 0xA500}, {2, most_vga + 1, 19}, {3, -1, 0, 0xD05D, 0xFF00},  {4, -15, 0, 0xD011, 0x1111},
        {5, 3, 0, 0xD012, 0x0303},  {6, 8, 512},           {11, -7, 0, 0xD019, 0x9999}, {12, 1, 0, 0xD020, 0x1111},
        {16, 7, 0, 0xD024, 0x7777}, {17, 0, 26},
    };
    for (const auto& test : cases) {
        rx_afe_set(family, lane0, test.selector, static_cast<int8_t>(test.value));
        EXPECT_EQ(taken(), test.status) << test.selector;
        EXPECT_EQ(reg(test.reg), test.holds) << test.selector;
    }
    reg(0xD014) = 0xFFFE;
    reg(0xD04D) = 0x147F;
    EXPECT_EQ(rx_afe_get(family, lane0, 4), -15);
    EXPECT_EQ(rx_afe_get(family, lane0, 6), -2);
    EXPECT_EQ(rx_afe_get(family, lane0, rx_dfe1), -1);
    EXPECT_EQ(rx_afe_get(family, lane0, rx_vga), kavrel ? 10 : 20);

    uc_lane_stop_set(family, lane0, false);
    EXPECT_EQ(lane_stopped_get(family, lane0), 0);
}

TEST_P(Pmd, Measurements) {
    // The first two bytes are scaled by 125/64: 100 gives 195.3, cut to 195. The other two are
    // negative, 0x81 being -127, and come back as 16 bits in two's complement, so 65273 means
    // -263.
    const uint8_t margins[] = {64, 100, 0x81, 0xF6};
    std::ranges::copy(margins, &core.micro.lane_variable(1, 17));
    using four = std::array<uint32_t, 4>;
    EXPECT_EQ(eye_margin_get(family, lane0.lane(1)),
              (kavrel ? four{125, 195, 65273, 65516} : four{125, 195, 0xFED4, 65513}));

    reg(0xD078) = 0xFFAB;
    EXPECT_EQ(rx_ppm_get(family, lane0), -1);
    tx_pi_override_set(family, lane0, true, -5);
    EXPECT_EQ(std::tuple(reg(0xD0A0), reg(0xD0A1), tx_pi_override_get(family, lane0)), std::tuple(9, 0x7FFB, -5));
}

TEST_P(Pmd, PowerAndLoopbacksAreUndone) {
    lane0.set(family.lane_released, 1);
    lane_power_set(family, lane0, lane_power::deep_off);
    EXPECT_EQ(reg(0xD0B1), kavrel ? 0 : 0xC);
    EXPECT_EQ(reg(kavrel ? 0xD1A7 : 0xD0B7), 9);
    remote_loopback_set(family, lane0, true);
    EXPECT_EQ(std::tuple(reg(0xD052), reg(0xD0A0), reg(0xD172)), std::tuple(0x40, 7, 1));

    lane_power_set(family, lane0, lane_power::on);
    remote_loopback_set(family, lane0, false);
    for (const uint16_t number :
         std::to_array<uint16_t>({0xD0B1, 0xD0B7, 0xD191, 0xD197, 0xD1A1, 0xD052, 0xD0A0, 0xD172}))
        EXPECT_EQ(reg(number), 0) << std::hex << number;
}

TEST_P(Pmd, RatesFitTheirDividers) {
    for (const pll_rate& rate : family.rates) {
        // Multiplying by the clock in hundredths of a MHz before dividing keeps the quarter of
        // 156.25: divider 66 gives 1,031,250 / 100 = 10312, with the half dropped at the very end.
        EXPECT_EQ(pll_code_to_divider(rate.pll_code) * (rate.refclk ? 12'500 : 15'625) / 100, rate.vco_mhz);
        EXPECT_EQ(rate.osr_mode == 8 ? rate.vco_mhz * 2 / 33 : rate.vco_mhz >> rate.osr_mode, rate.mbps);
    }
    EXPECT_EQ(speed_to_pll(family, lane0, 1, 10312).pll_code, 7);
    speed_to_pll(family, lane0, 0, 28000);
    EXPECT_EQ(taken(), 768);
}

TEST_F(QscfPmd, TransmitterAndDivider) {
    const int cases[][3] = {{1, 112, 0}, {1, 113, 258}, {0, 31, 0},  {2, 64, 260}, {3, -15, 0},
                            {4, 8, 272}, {5, 16, 21},   {5, -1, 21}, {6, 3, 26},   {7, 0, 26}};
    for (const auto [selector, value, wanted] : cases) {
        tx_afe_set(family, lane0, static_cast<uint32_t>(selector), static_cast<int8_t>(value));
        EXPECT_EQ(taken(), wanted) << selector << " " << value;
    }
    EXPECT_EQ(std::tuple(reg(0xD094), reg(0xD095), reg(0xD131), reg(0xD0D2)), std::tuple(31, 112, 0x11, 0));

    qscf_pmd_osr_div_set(lane0, 6);
    EXPECT_EQ(std::tuple(reg(0xD147), reg(0xD114)), std::tuple(10, 0));
    qscf_pmd_osr_div_set(lane0, 12);
    EXPECT_EQ(std::tuple(reg(0xD147), reg(0xD114)), std::tuple(11, 0x7000));
    qscf_pmd_osr_div_set(lane0, 13);
    EXPECT_EQ(taken(), 17);

    // Two bits of each digit count, so 5, 6, 7, 2 read back as 1, 2, 3, 2. Counted from the right,
    // the first three take five bits each in 0xD10B: 2 + (3 << 5) + (2 << 10) = 0x862.
    tx_lane_map_set(qscf_pmd, lane0, 0x5672);
    EXPECT_EQ(std::tuple(reg(0xD10B), tx_lane_map_get(qscf_pmd, lane0)), std::tuple(0x862, 0x1232));
}

TEST_F(Kavrel16, TapSetsAreCheckedAsAWhole) {
    EXPECT_EQ(kavrel16_qsc_validate_txfir_cfg({10, 20, -10, 0, 0}), 0x120);
    EXPECT_EQ(kavrel16_qsc_validate_txfir_cfg({31, 60, -12, 0, 0}), 0x140);
    EXPECT_EQ(kavrel16_qsc_validate_txfir_cfg({0, 60, 0, 16, -8}), 0x118);
    // The set is checked before the first write, so a bad tap can't leave the others half changed.
    kavrel16_qsc_apply_txfir_cfg(lane0, {-1, 60, 0, 0, 0});
    EXPECT_EQ(taken(), 0x101);
    EXPECT_EQ(writes, 0);

    kavrel16_qsc_apply_txfir_cfg(lane0, {4, 60, -20, 0, 0});
    // 0x454 holds 4 in the high byte and, below it, -20 as a magnitude with bit 6 as its sign:
    // 0x40 + 20 = 0x54.
    EXPECT_EQ(std::tuple(reg(0xD130), reg(0xD131), reg(0xD133), reg(0xD134)), std::tuple(60, 0x454, 16, 1));
    EXPECT_EQ(tx_afe_get(family, lane0, tx_post1), -20);
}

TEST_F(Kavrel16, AnyTwoPllValuesGiveTheThird) {
    using enum kavrel16_pll_option;
    // A 0 among the three values means that it isn't given. In row three, 25,000 MHz / 160 =
    // 156.25 MHz is the clock after halving, so the clock itself is 312.5 MHz. If three are given
    // they must agree: 165 x 156.25 is not 25,000, hence 37. With unchecked even a frequency of 1
    // passes, but a missing one isn't worked out and gives 36.
    const struct {
        kavrel16_pll_t given;
        int status;
        uint32_t refclk_hz, divider, vco_khz;
    } cases[] = {
        {{0x400271, 175}, 0, 156'250'000, 175, 27'343'750},
        {{0x10007D, 0, 25'000'000}, 0, 125'000'000, 200, 25'000'000},
        {{0, 160, 25'000'000, refclk_halved}, 0, 312'500'000, 160, 25'000'000},
        {{0x400271, 66, 0, refclk_doubled}, 0, 156'250'000, 66, 20'625'000},
        {{0x400271, 190, 1, unchecked}, 0, 156'250'000, 190, 1},
        {{0x400271, 66}, 35},
        {{0x400271, 190}, 34},
        {{0x400271, 0, 25'003'000}, 35},
        {{0x400271, 165, 25'000'000}, 37},
        {{0x400272, 160}, 33},
        {{0x400271}, 36},
        {{0x400271, 160, 0, unchecked}, 36},
    };
    // The row is copied because the function fills in the missing value in place, and the rows are
    // const.
    for (auto [pll, wanted, refclk_hz, divider, vco_khz] : cases) {
        ASSERT_EQ(kavrel16_qsc_INTERNAL_resolve_pll_parameters(pll), wanted) << pll.divider << " " << pll.vco_khz;
        if (wanted != 0) continue;
        EXPECT_EQ(std::tuple(pll.refclk_hz, pll.divider, pll.vco_khz), std::tuple(refclk_hz, divider, vco_khz));
    }
}

TEST_F(Kavrel16, PllIsProgrammedAndReadBack) {
    // A divider has its whole part in the low 16 bits and its fraction in the high 16: 0x33330093
    // is 147.2. Times 156.25 MHz that is 23,000 MHz, and (23000 - 14500) / 62.5 = 136 is the
    // expected vco_code.
    const struct {
        uint32_t divider;
        uint16_t d147, d119, d110, d114, vco_code;
    } cases[] = {
        {175, 10, 0, 0, 0x5000, 206},
        {100, 0, 0x8324, 0, 0x7300, 18},
        {0x33330093, 0, 0x8496, 0x1F0, 0x5100, 136},
    };
    for (const auto& test : cases) {
        kavrel16_qsc_configure_pll(lane0, KAVREL16_REFCLK_156P25, test.divider);
        EXPECT_EQ(std::tuple(reg(0xD147), reg(0xD119), reg(0xD110), reg(0xD114)),
                  std::tuple(test.d147, test.d119, test.d110, test.d114));
        EXPECT_EQ(uc_core_config_get(family, lane0).vco_code, test.vco_code);
        EXPECT_EQ(kavrel16_qsc_INTERNAL_read_pll_div(lane0), test.divider);
    }
    EXPECT_EQ(taken(), 0);

    reg(0xD119) = 0;
    reg(0xD147) = 20;
    kavrel16_qsc_INTERNAL_read_pll_div(lane0);
    EXPECT_EQ(taken(), 34);
}

TEST_F(Kavrel16, PllFollowsItsReferenceClock) {
    using enum kavrel16_pll_option;
    const struct {
        kavrel16_pll_t pll;
        uint16_t d111, d116, d11b, d145;
    } cases[] = {
        {{0x400271, 66, 0, refclk_doubled}, 0x80, 0xE300, 0, 0},
        {{0x100142, 160, 0, refclk_halved}, 0, 2, 2, 78},
        {{0, 200, 20'000'000, refclk_quartered}, 0x82, 4, 2, 78},
    };
    for (const auto& test : cases) {
        reg(0xD111) = reg(0xD116) = reg(0xD11B) = reg(0xD145) = 0;
        kavrel16_qsc_INTERNAL_configure_pll(lane0, test.pll);
        EXPECT_EQ(std::tuple(taken(), reg(0xD111), reg(0xD116), reg(0xD11B), reg(0xD145)),
                  std::tuple(0, test.d111, test.d116, test.d11b, test.d145));
    }
}

TEST_F(Kavrel16, ProgramRamReadsBack) {
    using bytes = std::vector<uint8_t>;
    const auto ring_read = kavrel16_qsc_INTERNAL_rdblk_uc_generic_ram;
    start(bytes{1, 2, 3, 4, 5});
    // The arguments after the lanes are the ring's start and size, the offset in it and the count.
    // The next call has a ring of four bytes from address 1, which are 2, 3, 4, 5, and wraps after
    // the 5. An offset equal to the size is refused with 26.
    EXPECT_EQ(ring_read(lane0, 0, 8, 1, 5), (bytes{2, 3, 4, 5, 0}));
    EXPECT_EQ(ring_read(lane0, 1, 4, 1, 6), (bytes{3, 4, 5, 2, 3, 4}));
    ring_read(lane0, 0, 4, 4, 1);
    EXPECT_EQ(taken(), 26);

    kavrel16_qsc_ucode_load_verify(lane0, bytes{1, 2, 3, 4, 5});
    EXPECT_EQ(taken(), 0);
    kavrel16_qsc_ucode_load_verify(lane0, bytes{1, 2, 3, 4, 6});
    EXPECT_EQ(taken(), 15);
}

TEST_F(Kavrel16, LaterStartsMustRunTheFirstVersion) {
    std::vector<uint8_t> image(kavrel16_microcode().bytes.begin(), kavrel16_microcode().bytes.begin() + 0x200);
    // Changes one byte of the original image, so changes don't add up from call to call. The reset
    // is held before the load, because the microcontroller may still run from the call before. The
    // order of the calls matters: 13 is the answer to a start that differs from one accepted
    // earlier.
    const auto start_with = [&](size_t offset, uint8_t byte) {
        std::vector<uint8_t> changed = image;
        changed[offset] = byte;
        uc_reset_set(family, lane0, true);
        start(changed);
        kavrel16_qsc_wait_uc_active(lane0);
        kavrel16_qsc_init_kavrel16_qsc_info(lane0);
        return taken();
    };
    EXPECT_EQ(start_with(0x103, '1'), 32);
    EXPECT_EQ(start_with(0x10C, 0), 32);
    EXPECT_EQ(start_with(0x103, 'Z'), 0);
    EXPECT_EQ(start_with(0x100, 0), 0);
    EXPECT_EQ(start_with(0x104, 9), 13);
    kavrel16_qsc_INTERNAL_match_ucode_from_info(lane0);
    EXPECT_EQ(taken(), 15);
}

TEST_F(Kavrel16, LaneMapNeedsAHeldCoreAndEveryLane) {
    const auto map = [&](std::vector<uint8_t> tx, std::vector<uint8_t> rx) {
        kavrel16_qsc_map_lanes(lane0, tx, rx);
        return taken();
    };
    EXPECT_EQ(map({0, 1}, {0, 1}), 38);
    EXPECT_EQ(map({0, 1, 2, 3}, {0, 1, 1, 3}), 39);
    // A lane's register has the transmit lane in the high byte and the receive lane in the low
    // one: lane 0 gets 1 and 3, so 0x103.
    EXPECT_EQ(map({1, 0, 3, 2}, {3, 2, 1, 0}), 0);
    EXPECT_EQ(std::tuple(reg(0xD180), reg(0xD183)), std::tuple(0x103, 0x200));
    start();
    EXPECT_EQ(map({0, 1, 2, 3}, {0, 1, 2, 3}), 40);
}

TEST_F(Kavrel16, RunningLaneKeepsItsConfiguration) {
    lane0.set(family.lane_released, 1);
    uc_lane_config_set(family, lane0, {.media = 1});
    EXPECT_EQ(taken(), 30);
    EXPECT_EQ(uc_lane_config_get(family, lane0).word, 0);
}

TEST_F(Kavrel16, StopThatIsNotHeardIsForced) {
    start();
    reg(0xD03D) = 0; // the microcontroller is busy with another command
    // The stop command can't be delivered, yet no error is reported and the lane reads as stopped.
    // With the fault below, the microcontroller stays unready and status 54 comes out instead.
    uc_lane_stop_set(family, lane0, true);
    EXPECT_EQ(taken(), 0);
    EXPECT_EQ(lane_stopped_get(family, lane0), 1);

    faults.add("unready");
    uc_lane_stop_set(family, lane0.lane(1), true);
    EXPECT_EQ(taken(), 54);
}

}
