// Tests the driver for qsce cores on a simulated core.
#include "formats/maker.h"
#include "port/serdes/qsce/qsce.h"
#include "serdes_driver.h"
#include <algorithm>
#include <map>

namespace {

using namespace serdes;
using std::tuple;

// The first two members are the interface type and the data rate. The rest stay 0, and that
// includes the clock: 0 is 156.25 MHz and 1 is 125 MHz.
constexpr phyhub_phy_inf_config_t kr_10g = {5, 10000}, kr4_40g = {7, 40000};

// Drives the public calls of the driver on a simulated qsce core. start() asks for a speed,
// link_rate() tells what the link carries, and pcs(), pmd() and the word functions show the
// registers and variables behind it, so a test can check both the outcome and the way to it.
struct Qsce : testing::Test, DriverBench {
    Qsce() : DriverBench(qsce_18) {}

    phyhub_phy_inf_config_t interface(uint32_t lanes, uint32_t clock = 0) {
        return get(lanes, &Slot::phy_interface_config_get, clock);
    }
};

TEST_F(Qsce, EverySpeedLinksFromTheProbeOn) {
    constexpr uint32_t alt = 1, variant = 4, fibre = 0x10, cable = 0x400;
    // clang-format off
    const struct {
        // A row gives a request and what must come of it: the speed id, the PLL's code, the
        // oversampling and the lane's word. Several requests share an id, and then the reading
        // can't tell which was made: 25000 over four lanes with type 7 uses id 21 like 25450, so
        // it reads back as 25450.
        uint32_t lanes, type, rate, modes;
        uint16_t multiplier;
        uint32_t id, pll, osr, lane_word; // the word without bit 9, which says "forced"
        uint32_t type_read, rate_read;    // 0 if they are as requested
    } cases[] = {
        {0x1, 20, 10,     0,       0,  53, 10, 8, 0x00},
        {0x1, 20, 10,     0,       40, 1,  2,  5, 0x80},
        {0x2, 20, 100,    fibre,   0,  54, 10, 8, 0x00},
        {0x2, 20, 100,    0,       40, 2,  2,  5, 0x80},
        {0x4, 19, 1000,   0,       0,  55, 10, 8, 0x20},
        {0x4, 20, 1000,   0,       40, 3,  2,  5, 0x80},
        {0x8, 19, 2500,   0,       0,  56, 10, 3, 0x20},
        {0x8, 1,  2500,   0,       40, 6,  2,  1, 0xA0},
        {0x1, 19, 5000,   0,       0,  49, 10, 1, 0x20},
        {0x1, 1,  5000,   0,       40, 7,  2,  0, 0x24},
        {0x3, 22, 5000,   0,       0,  15, 2,  1, 0x80},
        {0x3, 22, 5000,   variant, 0,  16, 2,  1, 0x04},
        {0xF, 21, 10000,  0,       0,  9,  2,  1, 0x00, 4},
        {0xF, 18, 10000,  0,       0,  9,  2,  1, 0x00, 4},
        {0xC, 22, 10000,  0,       0,  15, 2,  0, 0x80},
        {0xC, 22, 10000,  variant, 0,  16, 2,  0, 0x04, 23},
        {0xC, 23, 10000,  0,       0,  16, 2,  0, 0x04},
        {0x1, 15, 10000,  fibre,   0,  28, 10, 0, 0x00},
        {0x1, 16, 10000,  0,       0,  28, 10, 0, 0x20},
        {0x1, 5,  10000,  0,       0,  28, 10, 0, 0x04},
        {0x1, 11, 10000,  fibre,   0,  28, 10, 0, 0x20, 16},
        {0x1, 17, 10000,  0,       0,  28, 10, 0, 0x14, 11},
        {0xF, 18, 10500,  0,       0,  50, 3,  1, 0x00},
        {0x1, 5,  11000,  0,       0,  28, 12, 0, 0x04},
        {0x1, 15, 11000,  alt,     0,  29, 12, 0, 0x04},
        {0x1, 15, 12000,  0,       0,  28, 13, 0, 0x00},
        {0x1, 5,  12000,  0,       0,  28, 13, 0, 0x04},
        {0x3, 22, 13000,  0,       0,  20, 3,  0, 0x04, 23},
        {0xF, 18, 13000,  0,       0,  11, 6,  1, 0x80},
        {0xF, 18, 15000,  0,       0,  12, 8,  1, 0x80},
        {0x3, 23, 15750,  alt,     0,  22, 6,  0, 0x04},
        {0x1, 20, 15750,  0,       0,  53, 10, 8, 0x00, 20, 10},
        {0xF, 18, 16000,  0,       0,  13, 9,  1, 0x80},
        {0x3, 12, 20000,  cable,   0,  30, 10, 0, 0x14},
        {0x3, 22, 20000,  0,       0,  26, 10, 0, 0x04, 23},
        {0xF, 10, 20000,  0,       0,  14, 2,  0, 0x80},
        {0xF, 18, 20000,  variant, 0,  17, 2,  0, 0x84},
        {0x3, 22, 21000,  0,       0,  26, 12, 0, 0x04, 23},
        {0x3, 6,  21000,  0,       0,  32, 12, 0, 0x04},
        {0xF, 10, 21000,  0,       0,  19, 3,  0, 0x04},
        {0xC, 6,  25000,  0,       0,  30, 13, 0, 0x04},
        {0xF, 7,  25000,  0,       0,  21, 3,  0, 0x04, 7,  25450},
        {0xF, 7,  25450,  0,       0,  21, 3,  0, 0x04},
        {0xF, 18, 30000,  0,       0,  23, 6,  0, 0x04, 18, 31500},
        {0xF, 18, 32000,  0,       0,  23, 6,  0, 0x04, 18, 31500},
        {0xF, 24, 40000,  fibre,   0,  33, 10, 0, 0x00},
        {0xF, 2,  40000,  fibre,   0,  33, 10, 0, 0x20},
        {0xF, 13, 40000,  0,       0,  33, 10, 0, 0x14},
        {0xF, 18, 40000,  0,       0,  27, 10, 0, 0x04},
        {0xF, 10, 40000,  alt,     0,  27, 10, 0, 0x04, 18},
        {0xF, 7,  40000,  alt | cable, 0, 33, 10, 0, 0x04},
        {0xF, 7,  42000,  alt,     0,  35, 12, 0, 0x04},
        {0xF, 13, 42000,  alt,     0,  35, 12, 0, 0x14},
        {0xF, 7,  42000,  0,       0,  35, 12, 0, 0x04},
        {0xF, 18, 42000,  0,       0,  27, 12, 0, 0x04},
        {0xF, 24, 42000,  alt,     0,  27, 12, 0, 0x04, 18},
        {0xF, 24, 48000,  0,       0,  33, 13, 0, 0x00},
        {0xF, 14, 100000, cable,   0,  36, 10, 0, 0x14},
        {0xF, 35, 106000, fibre,   0,  37, 12, 0, 0x24},
        {0xF, 26, 107000, 0,       0,  37, 12, 0, 0x04, 26, 106000},
        {0xF, 26, 120000, 0,       0,  38, 10, 0, 0x04},
        {0xF, 26, 127000, 0,       0,  39, 12, 0, 0x04},
    };
    // clang-format on
    // The PLL's settings for the same frequencies with a clock of 125 MHz: its integer code and its fractional divider.
    // Frequencies that aren't listed can't be reached with this clock.
    const std::map<uint32_t, tuple<uint32_t, uint32_t>> at_125 = {
        {2, {5, 0}}, {9, {13, 0}}, {10, {10, 0xC522}}, {12, {10, 0xC572}}, {13, {15, 0}}};

    for (const uint32_t clock : {0U, 1U}) {
        power_up(clock);
        ASSERT_EQ(probe(), 2);
        ASSERT_EQ(core_init(), 0);
        for (const auto& c : cases) {
            SCOPED_TRACE(testing::Message() << "type " << c.type << " at " << c.rate << " with clock " << clock);
            const phyhub_phy_inf_config_t config = {c.type, c.rate, c.modes, clock, 0, c.multiplier};
            if (clock == 1 && !at_125.contains(c.pll)) {
                // These speeds are refused, because they have no setting of the PLL for 125 MHz. The speed id 50 is an
                // exception: it uses the setting for 156.25 MHz, so the lanes run too slowly to get a link.
                EXPECT_EQ(speed(c.lanes, config), c.id == 50 ? 0 : -11);
                EXPECT_EQ(link_rate(c.lanes), 0);
                continue;
            }
            // Without this reset of the lane's settings, an equaliser stays on from the case before.
            ASSERT_EQ(set(c.lanes, &Slot::phy_firmware_lane_config_set, uc_lane_config{}), 0);
            start(c.lanes, config);

            // The lowest and the highest lane of the mask: 0xC gives 2 and 3. Registers are read
            // on the last lane and the speed on the first, so a driver that sets up just one end
            // of the port fails here.
            const auto first = static_cast<uint8_t>(std::countr_zero(c.lanes));
            const auto last = static_cast<uint8_t>(std::bit_width(c.lanes) - 1);
            const uint32_t rate = c.rate_read ? c.rate_read : c.rate;
            // With 156.25 MHz the listed code goes in unchanged and without a fraction. With 125
            // MHz it is translated: code 10 stays 10 but gains the fraction 0xC522, and code 2
            // becomes 5.
            EXPECT_EQ(tuple(pmd(0xD127), pmd(0xD0B8)), clock == 1 ? at_125.at(c.pll) : tuple(c.pll, 0U));
            EXPECT_EQ(tuple(pcs(0xC050, last) & 0xFF, pmd(0xD080, last), lane_word(last)),
                      tuple(c.id, 0x8000 | c.osr, 0x200 | c.lane_word));
            EXPECT_EQ(tuple(core.link_speed(first), link_rate(c.lanes)), tuple(rate, rate));
            EXPECT_EQ(tuple(interface(c.lanes, clock).type, interface(c.lanes, clock).modes & alt),
                      tuple(c.type_read ? c.type_read : c.type, c.modes & alt));
        }
    }
}

TEST_F(Qsce, IdsThatNoRequestChoosesReadBack) {
    const uint32_t cases[][3] = {{4, 8, 1000},   {5, 3, 1000},   {8, 10, 10000},  {10, 18, 10000}, {18, 23, 10500},
                                 {24, 7, 31500}, {25, 9, 20000}, {31, 12, 20000}, {34, 13, 40000}, {40, 20, 0}};
    ASSERT_EQ(core_init(), 0);
    for (const auto [id, kind, rate] : cases) {
        // The high byte of 0xC070 holds the id that the lane runs at. It is planted here, since no
        // request leads to these ids, and the driver must still name an interface and a rate for
        // them.
        pcs(0xC070) = static_cast<uint16_t>(id << 8);
        EXPECT_EQ(tuple(interface(1).type, interface(1).data_rate), tuple(kind, rate)) << id;
    }
}

TEST(QsceSpeeds, IdsThatNoRequestChoosesHaveTheirEntries) {
    using row = std::array<int, 5>; // oversampling, PLL mode by clock, equaliser, unscrambled
    const std::pair<uint8_t, row> cases[] = {
        {5, {8, 10, 16, 0, 1}}, {18, {0, 3, 18, 1, 0}}, {24, {0, 6, 18, 1, 0}}, {57, {5, 2, 5, 0, 1}}};
    for (const auto& [id, expected] : cases) {
        const qsce_speed_entry_t& entry = qsce_speed_entry_of(id);
        EXPECT_EQ((row{entry.osr_mode, entry.pll_mode[0], entry.pll_mode[1], entry.equalises, entry.unscrambled}),
                  expected)
            << +id;
    }
}

TEST(QsceSpeeds, EverySpeedModeLeadsToAnIdWithAnEntry) {
    // An id of 0 means that the mode has no speed. That holds on both sides of the range and also
    // for 37 inside it, which the loop below passes through, so entry 0 must exist and carry the
    // id 0.
    const std::map<uint32_t, int> ids = {{0, 0},  {1, 53},  {10, 5},  {25, 24}, {36, 18},
                                         {37, 0}, {40, 30}, {47, 39}, {48, 0}};
    for (const auto& [mode, id] : ids) EXPECT_EQ(qsce_pcs_speed_table_index(mode), id) << mode;
    for (uint32_t mode = 1; mode <= 47; ++mode) {
        const uint8_t id = qsce_pcs_speed_table_index(mode);
        EXPECT_EQ(qsce_speed_entry_of(id).id, id) << mode;
    }
}

TEST_F(Qsce, AWrongPllOrOversamplingGivesNoLink) {
    // Each row has the PLL mode and the oversampling that replace those for 10G, and the speed that they give with a
    // clock of 125 MHz. 0 means no link.
    const uint16_t cases[][3] = {{16, 0, 10000}, {16, 1, 0}, {10, 0, 0}, {13, 0, 0}, {17, 0, 11000}};
    power_up(1);
    for (const auto [pll, osr, rate] : cases) {
        const phyhub_pll_override_t table = {.keys = {28}, .by_key = {{{pll, osr}}}};
        start(1, {.type = 5, .data_rate = 10000, .ref_clock = 1, .pll_override = &table});
        EXPECT_EQ(core.link_speed(0), rate) << pll << ' ' << osr;
    }
}

TEST_F(Qsce, RxauiAt12GHasNoSpeedIdOfItsOwn) {
    start(0x3, {22, 12000});
    EXPECT_EQ(tuple(pcs(0xC050), pmd(0xD127), pmd(0xD080), link_rate(0x3)), tuple(0x100, 13, 0x8005, 0));
}

TEST_F(Qsce, TheSlowerClockTakesFractionalDividers) {
    power_up(1);
    // Whole multiples of 125 MHz need no fraction: 12500 is 100 times the clock. 10312.5 is 82.5
    // times and 10937.5 is 87.5 times, so these two do. The rate that reads back is the requested
    // one, not the one on the line.
    const uint32_t cases[][3] = {{10000, 0xC522, 10312}, {11000, 0xC572, 10937}, {12000, 0, 12500}};
    for (const auto [rate, fraction, on_the_line] : cases) {
        start(1, {5, rate, 0, 1});
        EXPECT_EQ(tuple(pmd(0xD0B8), core.locked_rate(0), interface(1, 1).data_rate),
                  tuple(fraction, on_the_line, rate));
    }
    EXPECT_EQ(tuple(pcs(0x9000) >> 13, pmd(0xD0F4) & 0x3FF), tuple(2, 500));
}

TEST_F(Qsce, WithoutPcsTheRateIsThatOfTheLine) {
    phyhub_phy_access_t port = handle(1);
    // With this flag a request names the rate on the line, without the overhead of the PCS: 10312
    // here is what 10000 needs elsewhere.
    port.flags = PHYHUB_PHY_PCS_BYPASSED;
    ASSERT_EQ(phyhub_core_init(port, init, 0), 0);
    ASSERT_EQ(phyhub_phy_init(port, {}), 0);
    EXPECT_EQ(tuple(pcs(0xC330), pcs(0xC058, 3)), tuple(0x8008, 1));

    const uint32_t rates[][2] = {{0, 1250}, {0, 3125}, {0, 10312}, {0, 11250}, {0, 12500}, {1, 5750}, {1, 11500}};
    for (const auto [clock, rate] : rates) {
        // The simulated clock must change along with the clock named in the request, or the PLL
        // would lock at a different rate.
        core.reference_mhz = clock ? 125 : 156.25;
        ASSERT_EQ(speed(1, {0, rate, 0, clock}), 0);
        EXPECT_EQ(tuple(core.locked_rate(0), interface(1, clock).data_rate, pmd(0xD118)), tuple(rate, rate, 2));
    }
    EXPECT_EQ(speed(1, {0, 9999}), -11);
    EXPECT_EQ(speed(1, {0, 11500}), -11); // the divider for this rate has no mode code
    // Both refusals leave the PLL as it was, so it still runs at 11500 from the last row. That row
    // had the clock of 125 MHz, where 11500 / 125 = 92; with 156.25 MHz the divider would be 73.6.
    EXPECT_EQ(core.locked_rate(0), 11500);
}

TEST_F(Qsce, CoreInitSetsTheCoreUp) {
    const phyhub_lane_map_t map = init.lane_map = {4, {1, 2, 3, 0}, {2, 0, 1, 3}};
    init.interface.modes = 0x60;
    // Planted values show what init clears: bits 7 and 8 of 0x9005 go, which turns 0x780 into
    // 0x600, and lane 3 loses its 1 in 0xC133.
    pcs(0x9005) = 0x780, pcs(0xC133, 3) = 1;
    ASSERT_EQ(core_init(), 0);

    EXPECT_EQ(tuple(pmd(0xD0F4), pmd(0xD127), pmd(0xD083), core_word()), tuple(0xA000 | 625, 10, 0, 19 << 1));
    EXPECT_EQ(tuple(pcs(0x9010), pcs(0x9005), pcs(0x925D), pcs(0xA000), pcs(0xA001), pcs(0xC133, 3)),
              tuple(3, 0x600, 15199, 0xFFFC, 0x70, 0));
    // 0x9003 holds two bits per lane from the low end: 1, 2, 3, 0 become 1 + (2 << 2) + (3 << 4) =
    // 0x39.
    EXPECT_EQ(tuple(pcs(0x9003), pmd(0xD0FB), pmd(0xD0FC), pmd(0xD0FD)), tuple(0x39, 0x462, 0x60, 0x0201));
    const phyhub_lane_map_t read = get(0, &Slot::core_lane_map_get);
    EXPECT_EQ(std::tie(read.rx, read.tx), std::tie(map.rx, map.tx));
    EXPECT_EQ(get(0, &Slot::core_firmware_info_get), (std::array<uint32_t, 2>{0xD10F, 0x6105}));

    EXPECT_EQ(set(0, &Slot::phy_firmware_core_config_set, uc_core_config{1, 27}), 0);
    // The core's word has a flag in bit 0 and the VCO code above it, so 1 and 27 give 55.
    EXPECT_EQ(tuple(core_word(), get(0, &Slot::phy_firmware_core_config_get).vco_code), tuple(27 << 1 | 1, 27));
    EXPECT_EQ(tuple(set(0, &Slot::core_reset_set, 2U), set(0, &Slot::core_reset_set, 3U)), tuple(0, -12));

    writes = 0;
    ASSERT_EQ(core_init(), 0);
    EXPECT_LT(writes, 1000);
}

TEST_F(Qsce, ALoadThatFailsSaysHow) {
    for (const char* const fault : {"microcode", "unready"}) {
        // Damaged microcode and a microcontroller that doesn't get ready both end in -8. The fault
        // is taken away and the core reset afterwards, so the next attempt isn't affected by this
        // one.
        faults.add(fault);
        EXPECT_EQ(core_init(), -8) << fault;
        faults = {};
        core.reset();
    }
    init.load_method = 3;
    EXPECT_EQ(core_init(), -11);
    init.load_method = PHYHUB_LOAD_EXTERNAL;
    EXPECT_EQ(core_init(), -4);
    // What the loader returns isn't passed on: its -4 becomes -13, so it can't be confused with
    // the -4 for a missing loader above.
    init.loader = [](const phyhub_phy_access_t&, std::span<const uint8_t>) { return -4; };
    EXPECT_EQ(core_init(), -13);

    // The driver prepares the core before it calls the loader and puts it back afterwards: 0x9010
    // goes from 0x103 to 3 and 0xD20C from 5 to 2. The loader gets no status from the driver, so
    // it keeps its own for the accesses it makes and returns it.
    init.loader = [](const phyhub_phy_access_t& handle, std::span<const uint8_t> image) {
        int status = 0;
        const lanes on(handle.access, status);
        EXPECT_EQ(tuple(on.get(serdes::pcs(0x9010)), on.get(serdes::pmd(0xD20C))), tuple(0x103, 5));
        ucode_load(qsce_pmd, on, image);
        return status;
    };
    start(1, kr_10g);
    EXPECT_EQ(tuple(link_rate(1), pcs(0x9010), pmd(0xD20C)), tuple(10000, 3, 2));
}

TEST_F(Qsce, AShortImageIsPaddedAndAMiscountedOneRefused) {
    constexpr uint8_t image[] = {1, 2, 3, 4, 5};
    int status = 0;
    const lanes on(access(1), status);
    ucode_load(qsce_pmd, on, image);
    EXPECT_EQ(tuple(status, pmd(0xD200)), tuple(0, 7));

    uc_reset_set(qsce_pmd, on, true);
    EXPECT_EQ(tuple(pmd(0xD200), pmd(0xD202), pmd(0xD20A), pmd(0xD20C), pmd(0xD20D)), tuple(0, 0, 0x080F, 2, 0));

    // This span has no bytes but a valid pointer, so it gets past the check that stops the null
    // span below. Its length of 0, less 1 for a register that counts from 0, wraps to 0xFFFF.
    ucode_load(qsce_pmd, on, std::span(image, 0)); // an empty image is announced to the core as 64 KiB
    EXPECT_EQ(tuple(status, pmd(0xD200), pmd(0xD202) & 2), tuple(14, 0xFFFF, 0));

    status = 0, writes = 0;
    ucode_load(qsce_pmd, on, {}); // as if the microcode file were missing
    EXPECT_EQ(tuple(status, writes), tuple(26, 0));
}

TEST_F(Qsce, DividersReadBackAndARefusedOneLeavesThePll) {
    int status = 0;
    const lanes on(access(1), status);
    const uint32_t cases[][4] = {{0, 0, 0x6300, 0x40},   {7, 8, 0x5100, 0},      {15, 16, 0x7300, 0},
                                 {13, 13, 0x4200, 0x38}, {22, 22, 0x6100, 0x38}, {2, 2, 0, 0},
                                 {23, 23, 0x4300, 0x78}};
    for (const auto [id, read, d0b4, d0b1] : cases) {
        qsce_pmd_pll_div_set(on, id);
        EXPECT_EQ(tuple(qsce_pmd_pll_div_get(on), pmd(0xD0B4), pmd(0xD0B1), status), tuple(read, d0b4, d0b1, 0));
    }
    // 24 is refused with 17. The registers must keep what 23, the last id that was accepted, put
    // there.
    qsce_pmd_pll_div_set(on, 24);
    EXPECT_EQ(tuple(status, pmd(0xD0B8), pmd(0xD0B7)), tuple(17, 0xC492, 0x6666));
}

TEST_F(Qsce, FlagsSteerTheSpeedChange) {
    start(0x3, {6, 20000});
    start(0x4, kr_10g);
    // The lanes share one PLL. 11000 needs code 12 while both ports run on code 10, so a caller
    // who asks to keep the PLL is refused and the other port's link survives. Without the flag the
    // change goes through and takes that link down.
    EXPECT_EQ(speed(0x4, {5, 11000}, PHYHUB_KEEP_PLL), -11);
    EXPECT_EQ(link_rate(0x3), 20000);
    EXPECT_EQ(speed(0x4, {5, 11000}, 1 << 10 | 1 << 16), 0);
    EXPECT_EQ(tuple(link_rate(0x3), link_rate(0x4), pcs(0x9000) & 0x700, core_word()), tuple(0, 11000, 0x600, 21 << 1));
    EXPECT_EQ(tuple(pmd(0x96, 2), pcs(0xC060, 2), pcs(0xC113, 2) >> 14, pcs(0xC130, 2) >> 14), tuple(3, 0x900, 1, 1));

    // Bits 9 and 17 undo what bits 10 and 16 asked for above: 0x96 and the top of 0xC113 go back
    // to 0.
    EXPECT_EQ(speed(0x4, kr_10g, 1 << 9 | 1 << 17), 0);
    EXPECT_EQ(tuple(pcs(0xC050, 2), pmd(0x96, 2), pcs(0xC113, 2) >> 14, lane_word(2)), tuple(28, 0, 0, 0x284));

    const phyhub_pll_override_t table = {.keys = {28}, .by_key = {{{13, 1}}}};
    EXPECT_EQ(speed(0x4, {.type = 5, .data_rate = 10000, .pll_override = &table}), 0);
    EXPECT_EQ(tuple(pmd(0xD127), pmd(0xD080, 2), pcs(0xC060, 2)), tuple(13, 0x8001, 0));
}

TEST_F(Qsce, AGangIsSetUpInSteps) {
    start(0xF, kr4_40g);
    // The word in 0x9005 follows the rate and the modes together: 100000 gives 0x300 with modes
    // 0x20, 0x200 with 0x60 and 0 with 0x80. The rows run on one core without a reset, so a word
    // left over from the row before would show; the last row clears it.
    const uint32_t roles[][4] = {{0x40, 100000, 0xA0, 0x300},   {0x4040, 120000, 0xA0, 0x480},
                                 {0x4040, 40000, 0x120, 0x100}, {0x40, 100000, 0x20, 0x300},
                                 {0x40, 100000, 0x60, 0x200},   {0x40, 100000, 0x80, 0},
                                 {0x40, 127000, 0x120, 0x480},  {0x8000, 0, 0, 0}};
    for (const auto [flags, rate, modes, word] : roles) {
        ASSERT_EQ(speed(0xF, {14, rate, modes}, flags), 0);
        EXPECT_EQ(pcs(0x9005), word) << flags << ' ' << modes;
    }
    // Flag 1 << 7 gives no link here. Below, a step with 1 << 8 on the first lane comes before it,
    // and then the same flag brings up the four lanes at 100000.
    EXPECT_EQ(speed(0xF, kr4_40g, 1 << 7), 0);
    EXPECT_EQ(link_rate(0xF), 0);
    EXPECT_EQ(speed(0x1, {14, 100000}, 1 << 8), 0);
    EXPECT_EQ(speed(0xF, {14, 100000}, 1 << 7), 0);
    EXPECT_EQ(tuple(link_rate(0xF), lane_word(3)), tuple(100000, 0x214));

    // On the gang, autonegotiation leaves the PCS register 0xC180 at 0. The request shows in the
    // low bits of the lane's word instead, where 0x214 becomes 0x217, and the lane stays at id 36.
    EXPECT_EQ(phyhub_phy_autoneg_set(handle(0xF), {1, 10, 0x2, 1}), 0);
    EXPECT_EQ(tuple(lane_word(3), pcs(0xC180), pcs(0xC050)), tuple(0x217, 0, 36));
}

TEST_F(Qsce, AutonegotiationLinksAndGivesWayToTheForcedSpeed) {
    // The columns are the lane mask, the speeds offered, and the rate and type expected. The
    // partner offers 0x1F, so the fastest speed in the second column wins: 0x05 has the bits of
    // 1000 and 10000 and gives 10000.
    const uint32_t cases[][4] = {
        {0x2, 0x05, 10000, 5}, {0x4, 0x01, 1000, 3}, {0xF, 0x0D, 40000, 7}, {0xF, 0x14, 40000, 13}};
    for (const auto [mask, speeds, rate, kind] : cases) {
        SCOPED_TRACE(speeds);
        const auto count = static_cast<uint32_t>(std::popcount(mask));
        start(mask, count == 4 ? kr4_40g : kr_10g);
        ASSERT_EQ(phyhub_phy_autoneg_ability_set(handle(mask), {.speeds = speeds}), 0);
        ASSERT_EQ(phyhub_phy_autoneg_set(handle(mask), {1, count, 0, 1}), 0);
        EXPECT_EQ(tuple(link_rate(mask), interface(mask).type, get(mask, &Slot::phy_autoneg_get).done, core_word() & 1),
                  tuple(rate, kind, 1, count == 4));
        const phyhub_autoneg_ability_t partner = get(mask, &Slot::phy_autoneg_remote_ability_get);
        EXPECT_EQ(tuple(partner.speeds, partner.flags), tuple(0x1F, 0xC2));

        ASSERT_EQ(phyhub_phy_autoneg_set(handle(mask), {1, count, 0, 0}), 0);
        EXPECT_EQ(tuple(get(mask, &Slot::phy_autoneg_get).control.mode, core_word() & 1), tuple(0, 0));
        // With one lane the forced 10000 comes back, even in the row that had negotiated 1000.
        if (count == 1) { EXPECT_EQ(link_rate(mask), 10000); }
    }
    writes = 0;
    // A count of three lanes is refused before the first write, so the port stays as it was.
    EXPECT_EQ(phyhub_phy_autoneg_set(handle(1), {1, 3, 0, 1}), -4);
    EXPECT_EQ(writes, 0);
}

TEST_F(Qsce, EachModeOfAutonegotiationReadsBack) {
    const struct {
        // Modes 9 and 7 leave the same control register as 1 and 4, so they read back as those.
        // Mode 7 still differs from 4 in the PLL, which it moves from code 10 to 12. timers joins
        // two registers in one number: 0x55D0000 is 0x55D in 0x9252 and 0 in 0x9254.
        uint32_t mode, control, timers, media, flag, mode_read;
    } cases[] = {{1, 0x100, 0, 1, 0x2, 1},       {2, 0x040, 0, 2, 0x1, 2},       {3, 0x500, 0x1A10, 1, 0x8, 3},
                 {4, 0x840, 0x55D0000, 1, 4, 4}, {5, 0x300, 0xFFF0, 1, 0x10, 5}, {6, 0x0C0, 0, 0, 0x20, 6},
                 {8, 0x0D0, 0, 1, 0x20, 8},      {9, 0x100, 0, 1, 0x2, 1},       {7, 0x840, 0x55D0000, 1, 4, 4}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.mode);
        start(0x3, {12, 20000, 0x400});
        ASSERT_EQ(phyhub_phy_autoneg_ability_set(handle(0x3), {.speeds = 0x05}), 0);
        ASSERT_EQ(phyhub_phy_autoneg_set(handle(0x3), {c.mode, 2, 0x230, 1}), 0);
        if (c.control & 0x100) { EXPECT_EQ(link_rate(0x3), 10000); } // the partner speaks only clause 73
        EXPECT_EQ(tuple(pcs(0xC180), pcs(0x9252) << 16 | pcs(0x9254), lane_word(1)),
                  tuple(0x1000 | c.control, c.timers, c.media << 4 | 7));
        EXPECT_EQ(tuple(pmd(0xD127), pcs(0x9000) & 0x70), c.mode == 7 ? tuple(12, 0x20) : tuple(10, 0));

        const phyhub_autoneg_control_t read = get(0x3, &Slot::phy_autoneg_get).control;
        EXPECT_EQ(tuple(read.mode, read.flags, get(0x3, &Slot::phy_autoneg_ability_get).flags),
                  tuple(c.mode_read, c.mode == 8 ? 0x30 : 0x230, c.flag));
    }
}

TEST_F(Qsce, OfThePcsFlagsForAutonegotiationOneReadsBack) {
    // Each row has the flags to set, the expected control register, and the flags that are read back.
    const uint32_t cases[][3] = {
        {0x01, 0x00, 0x01}, {0x09, 0x20, 0x08}, {0x0C, 0x30, 0x04}, {0x24, 0x18, 0x20}, {0x30, 0x0C, 0x10}};
    for (const auto [flags, control, flags_read] : cases) {
        qsce_an_control_t read;
        const auto set_and_get = [&, flags = flags](const phy& port) {
            qsce_pcs_an_set(port, {.mode = 1, .lanes_code = 2, .enable = true, .flags = flags});
            read = qsce_pcs_an_get(port.on);
        };
        ASSERT_EQ(phyhub_run_locked(handle(1), set_and_get), 0);
        EXPECT_EQ(tuple(pcs(0xC180), read.flags, read.lanes_code), tuple(0x2100 | control, flags_read, 2));
    }
}

TEST_F(Qsce, AbilitiesGoToTheirPagesAndBack) {
    const phyhub_autoneg_ability_t wanted = {0x03, 0x1, 1 << 5 | 1 << 9 | 1 << 17 | 1 << 23, 2, 0, 1, 0xA0, 3};
    ASSERT_EQ(phyhub_phy_autoneg_ability_set(handle(1), wanted), 0);
    EXPECT_EQ(tuple(pcs(0xC181), pcs(0xC182), pcs(0xC183), pcs(0xC184), pcs(0xC186), pcs(0xC187), pcs(0xC061)),
              tuple(0x496, 0x15, 0xC048, 0x140, 0x3B0, 0x811, 0x2000));
    pcs(0xC180) = 0xC0;
    const auto words = [](const phyhub_autoneg_ability_t& a) {
        return tuple(a.speeds, a.more_speeds, a.cl37_speeds, a.fec, a.keep_training, a.high_flag, a.flags,
                     a.sgmii_speed);
    };
    EXPECT_EQ(words(get(1, &Slot::phy_autoneg_ability_get)), tuple(0x03, 1, wanted.cl37_speeds, 2, 0, 1, 0xA0, 2));

    // 0xDFFFFF is 24 speed bits without bit 21. The public call doesn't carry that one: given
    // alone it sets nothing in 0xC183, as the test of the two clauses shows.
    ASSERT_EQ(phyhub_phy_autoneg_ability_set(handle(1), {.cl37_speeds = 0xDFFFFF, .fec = 1, .keep_training = 1}), 0);
    EXPECT_EQ(words(get(1, &Slot::phy_autoneg_ability_get)), tuple(0, 0, 0xDFFFFF, 1, 1, 0, 0x20, 0));
    ASSERT_EQ(phyhub_phy_autoneg_ability_set(handle(1), {}), 0);
    EXPECT_EQ(pcs(0xC181), 0x1C14);

    pcs(0xC193) = 2, pcs(0xC194) = 0x220, pcs(0xC196) = 0x23, pcs(0xC197) = 0x84, pcs(0xC198) = 0x480;
    pcs(0xC19A) = 0xC000;
    const uint32_t offered = 1 << 5 | 1 << 9 | 1 << 16 | 1 << 17 | 1 << 20;
    EXPECT_EQ(words(get(1, &Slot::phy_autoneg_remote_ability_get)), tuple(0, 0, offered, 2, 0, 1, 0x60, 1));
    pcs(0xC180) = 0x500, pcs(0xC198) = 0x880;
    EXPECT_EQ(words(get(1, &Slot::phy_autoneg_remote_ability_get)), tuple(0, 1, offered, 2, 0, 1, 0x88, 0));

    // The second id differs from the first in bit 19, which lands in bit 8 of 0xC192. One wrong
    // bit must be enough for the partner's extra speeds to be left out.
    for (const uint32_t id : {maker::next_page_partner, maker::next_page_partner ^ 1 << 19}) {
        pcs(0xC192) = static_cast<uint16_t>(0xFE00 | id >> 11), pcs(0xC193) = 0xF800 | (id & 0x7FF);
        EXPECT_EQ(get(1, &Slot::phy_autoneg_remote_ability_get).more_speeds, id == maker::next_page_partner);
    }
}

TEST_F(Qsce, TheTwoClausesMayOfferDifferentThings) {
    int status = 0;
    const lanes on(access(1), status);
    // The inner function takes a set of abilities for each clause, while the public one has a
    // single set for both. Where the clauses differ, the public reading here gives the fec and
    // flags of clause 73, and it reports bit 21 of the speeds as bit 20.
    qsce_pcs_an_ability_set(on, {.cl37 = {.cl37_speeds = 1 << 21, .fec = 2, .keep_training = 1, .flags = 0xC0},
                                 .cl73 = {.fec = 1, .flags = 0x40}});
    EXPECT_EQ(tuple(pcs(0xC181), pcs(0xC183), pcs(0xC186), pcs(0xC061)), tuple(0x4D4, 0x6004, 0x140, 0x2000));
    const auto [cl37, cl73] = qsce_pcs_an_ability_get(on);
    EXPECT_EQ(tuple(cl37.cl37_speeds, cl37.fec, cl37.flags, cl73.fec, cl73.flags), tuple(1 << 21, 2, 0xC0, 1, 0x40));

    const phyhub_autoneg_ability_t both = get(1, &Slot::phy_autoneg_ability_get);
    EXPECT_EQ(tuple(both.cl37_speeds, both.fec, both.flags), tuple(1 << 20, 1, 0x40));
    ASSERT_EQ(phyhub_phy_autoneg_ability_set(handle(1), {.cl37_speeds = 1 << 21}), 0);
    EXPECT_EQ(pcs(0xC183), 0);
}

TEST_F(Qsce, PcsOptionsReadBack) {
    init.lane_map.rx = {0, 3, 2, 1};
    start(0x2, kr_10g);
    ASSERT_EQ(phyhub_phy_autoneg_oui_set(handle(2), {0xFF123456, {1, 0, 0, 1, 0, 1}}), 0);
    const phyhub_autoneg_oui_t oui = get(2, &Slot::phy_autoneg_oui_get);
    EXPECT_EQ(tuple(pcs(0xC188, 1), oui.oui, oui.flags),
              tuple(0x6400, 0x123456, std::array<uint16_t, 6>{1, 0, 0, 1, 0, 1}));

    EXPECT_EQ(phyhub_phy_fec_enable_set(handle(2), PHYHUB_FEC_RS | 1), 0);
    EXPECT_EQ(tuple(pcs(0xC134, 1), get(2, &Slot::phy_fec_enable_get, 0)), tuple(4, 1));
    EXPECT_EQ(set(2, &Slot::phy_rx_pcs_option_set, 0x11U), 0);
    EXPECT_EQ(tuple(pcs(0xC130, 1), get(2, &Slot::phy_rx_pcs_option_get, 0x10)), tuple(4, 0x11));
    EXPECT_EQ(tuple(set(2, &Slot::phy_pcs_lane_mode_set, 2U), set(2, &Slot::phy_pcs_lane_mode_set, 0U)), tuple(0, -4));
    EXPECT_EQ(tuple(pcs(0xC181, 1), get(2, &Slot::phy_pcs_lane_mode_get)), tuple(0x200, 2));
    EXPECT_EQ(set(2, &Slot::phy_clock_ctrl_set, phyhub_clock_ctrl_t{0, 2}), -12);
    EXPECT_EQ(set(2, &Slot::phy_clock_ctrl_set, phyhub_clock_ctrl_t{UINT32_MAX, 2}), 0);
    EXPECT_EQ(tuple(pcs(0x9002), get(2, &Slot::phy_clock_ctrl_get).mode1), tuple(0x80, 2));

    EXPECT_EQ(phyhub_phy_lane_option_set(handle(2), 1), 0);
    EXPECT_EQ(tuple(pmd(0x96, 1), get(2, &Slot::phy_lane_option_status_get), link_rate(2)), tuple(3, 1, 10000));
    EXPECT_EQ(phyhub_phy_lane_option_set(handle(1), 1), -11);

    pcs(0xC180, 1) = 0x102;
    EXPECT_EQ(get(2, &Slot::phy_fec_enable_get, 0), 0); // the FEC that was negotiated
    EXPECT_EQ(set(2, &Slot::phy_status_clear, 8U), 0);
    EXPECT_EQ(pcs(0xC180, 1), 0x100);
}

TEST_F(Qsce, TrainingRestartsTheSpeedUnlessToldNotTo) {
    // Bit 7 of the value holds back the restart, so the lane goes on with id 28. Without it the
    // lane restarts and takes up 29, the id that waits in 0xC050. Bit 0 turns training on.
    const uint32_t cases[][3] = {{0x81, 3, 28}, {0x80, 0, 28}, {0x01, 3, 29}, {0x10, 0, 29}};
    for (const auto [value, training, running_id] : cases) {
        start(1, kr_10g);
        pcs(0xC050) = 0x100 | 29; // takes effect at the next restart
        // Starts from the opposite of what is expected, so a call that doesn't write 0x96 can't
        // pass.
        pmd(0x96) = training ? 0 : 3;
        ASSERT_EQ(phyhub_phy_lane_option_set(handle(1), value), 0);
        EXPECT_EQ(tuple(pmd(0x96), pcs(0xC070) >> 8), tuple(training, running_id)) << value;
    }
}

TEST_F(Qsce, SingleFieldsOfTheSpeedCanBeOverridden) {
    const struct {
        phyhub_pcs_userspeed_t request;
        // The bits in c060 and c061 stay over the rows, because the core isn't reset in between,
        // until {1, 2, 0} drops overrides. The value in 0xC130 remains even then. Values are cut
        // to their field and shifted: 5 << 11 is 0x2800, and 0x1FF loses its top bit and becomes
        // 0xFF << 6 = 0x3FC0.
        uint16_t reg, word, c060, c061;
    } cases[] = {{{1, 1, 9}, 0xC050, 0, 0, 0},
                 {{1, 12, 5}, 0xC130, 0x2800, 0x80, 0},
                 {{1, 9, 1}, 0xC136, 2, 0x80, 0x1000},
                 {{1, 20, 0x1FF}, 0xC102, 0x3FC0, 0x80, 0x1040},
                 {{1, 2, 0}, 0xC130, 0x2800, 0, 0x0040},
                 {{0, 1, 28, 2}, 0x9290, 0x1C00, 0, 0x40},
                 {{0, 24, 1, 3}, 0x92A9, 0x4000, 0, 0x40},
                 {{0, 8, 7, 4}, 0x92B4, 0, 0, 0x40}};
    for (const auto& c : cases) {
        ASSERT_EQ(set(1, &Slot::phy_pcs_userspeed_set, c.request), 0);
        EXPECT_EQ(tuple(pcs(c.reg), pcs(0xC060), pcs(0xC061)), tuple(c.word, c.c060, c.c061)) << c.request.type;
    }
    for (const uint32_t type : {3U, 29U})
        EXPECT_EQ(set(1, &Slot::phy_pcs_userspeed_set, phyhub_pcs_userspeed_t{1, type}), -12);

    int status = 0;
    for (const qsce_field field : {qsce_rx_field, qsce_tx_fec, qsce_all_credits})
        qsce_pcs_field_override_set({access(1), status}, field, 0xF);
    EXPECT_EQ(tuple(pcs(0xC137), pcs(0xC113), pcs(0xC060), pcs(0xC061)), tuple(0x78, 0x400, 0x1400, 0));
    for (const qsce_field field : {qsce_rx_field, qsce_tx_fec})
        qsce_pcs_speed_override_set({access(1), status}, 1, field, 9);
    // Both fields lie in one register: 9 << 12 for the first, and the low bit of 9 in bit 8 for
    // qsce_tx_fec, which is one bit wide. The second call must keep what the first wrote.
    EXPECT_EQ(pcs(0x9282), 0x9100);
}

TEST_F(Qsce, AnalogValuesReadBack) {
    start(0x4, kr_10g);
    // -3 may be given as the byte 0xFD. The register holds it in four bits as 13, and the reading
    // restores the sign.
    ASSERT_EQ(set(4, &Slot::phy_tx_set, phyhub_phy_tx_t{31, 112, 63, -15, 0xFD, 15}), 0);
    const phyhub_phy_tx_t tx = get(4, &Slot::phy_tx_get);
    EXPECT_EQ(tuple(tx.pre, tx.main, tx.post, tx.post2, tx.post3, tx.amplitude, pmd(0xD119, 2)),
              tuple(31, 112, 63, -15, -3, 15, 13));
    EXPECT_EQ(set(4, &Slot::phy_tx_set, phyhub_phy_tx_t{0, 113}), -8);

    phyhub_phy_rx_t rx = {{0, 45}, 5, {{{0, 63}, {0, -5}, {0, -31}, {0, 15}, {0, -15}}}, {0, 15}, {0, 7}};
    ASSERT_EQ(set(4, &Slot::phy_rx_set, rx), 0);
    const phyhub_phy_rx_t read = get(4, &Slot::phy_rx_get, false);
    EXPECT_EQ(tuple(read.vga.value, read.dfe_count, read.peaking.value, read.peaking2.value), tuple(45, 5, 15, 7));
    for (size_t tap = 0; tap < 5; ++tap) EXPECT_EQ(read.dfe[tap].value, rx.dfe[tap].value) << tap;
    rx.dfe[1].value = 32;
    EXPECT_EQ(set(4, &Slot::phy_rx_set, rx), -8);
    // The variable is 1 after values were set by hand: the adaptation is paused until it is
    // resumed below.
    EXPECT_EQ(core.micro.lane_variable(2, 17), 1);
    EXPECT_EQ(set(4, &Slot::phy_rx_adaptation_resume), 0);
    EXPECT_EQ(core.micro.lane_variable(2, 17), 0);

    // The first two bytes are scaled by 125/64, so 128 gives 250. The others count in eighths of a
    // step: 22 * 8 + 4 is 22.5 steps, halfway between the ladder's 138 and 150, so 144. 0xFF gives
    // no more than 150 until 0xD040 is set to 8, and then 250.
    std::ranges::copy(std::array<uint8_t, 4>{64, 128, 22 * 8 + 4, 0xFF}, &core.micro.lane_variable(2, 13));
    const auto eye = [&](uint32_t side) { return get(4, &Slot::phy_eye_margin_est_get, side); };
    EXPECT_EQ(eye(3), 150);
    pmd(0xD040, 2) = 8;
    EXPECT_EQ(tuple(eye(0), eye(1), eye(2), eye(3)), tuple(125, 250, 144, 250));

    // 0x8000 is -32768, and the expected -390 fits a division by 84 with the rest dropped.
    pmd(0xD005, 2) = 0x8000;
    EXPECT_EQ(set(4, &Slot::phy_tx_pi_freq_override_set, true, 0x4001), 0);
    EXPECT_EQ(tuple(get(4, &Slot::phy_rx_ppm_get), get(4, &Slot::phy_tx_pi_freq_override_get), pmd(0xD070, 2)),
              tuple(-390, 0x4001, 9));
}

TEST(QsceEye, TheLadderGoesBothWays) {
    const int cases[][3] = {{0, 0, 0}, {22, 1, 138}, {23, 1, 150}, {-1, 0, -4}, {-23, 1, -150}};
    for (const auto [step, wide, height] : cases) EXPECT_EQ(qsce_pmd_eye_v_scale(step, wide), height) << step;
}

TEST_F(Qsce, LoopbacksLinkWithoutACableAndPowerTakesTheLinkAway) {
    start(0xC, {6, 20000});
    for (const uint32_t power : {0U, 1U}) {
        ASSERT_EQ(phyhub_phy_power_set(handle(0xC), {power, power}), 0);
        EXPECT_EQ(tuple(link_rate(0xC), get(0xC, &Slot::phy_power_get).rx), tuple(power * 20000, power));
    }
    // The cable is out from here on, so a link has to come from the loopback. Turning the loopback
    // off must bring the rate back to 0, which shows that it was undone.
    faults.add("unplugged");
    for (const uint32_t loop : {0U, 1U}) {
        for (const bool enable : {true, false}) {
            ASSERT_EQ(set(0xC, &Slot::phy_loopback_set, loop, enable), 0);
            EXPECT_EQ(tuple(link_rate(0xC), get(0xC, &Slot::phy_loopback_get, loop)), tuple(enable * 20000, enable));
            EXPECT_EQ(pcs(0xC014, 3), loop == 0 && enable ? 0x43 : 0);
        }
    }
    ASSERT_EQ(set(0xC, &Slot::phy_loopback_set, 3U, true), 0);
    EXPECT_EQ(tuple(pmd(0xD0E4, 3), pmd(0xD070, 3), pmd(0xD0E2, 3)), tuple(1, 7, 1));
}

TEST_F(Qsce, EveryFailedAccessIsReportedAndTheNextTryWorks) {
    // Limits init to one of its two passes, so that failures are tried in each pass by itself.
    // Pass 1 goes first, since pass 2 builds on the core that it leaves.
    const auto pass = [&](uint32_t only) {
        return phyhub_core_init(handle(0), {.lane_map = init.lane_map, .flags = only}, 0);
    };
    fail_each_access([&] { return pass(PHYHUB_INIT_PASS1_ONLY); });
    fail_each_access([&] { return pass(PHYHUB_INIT_PASS2_ONLY); });
    fail_each_access([&] { return phyhub_phy_init(handle(3), {}); });
    fail_each_access([&] { return phyhub_phy_autoneg_ability_set(handle(3), {.speeds = 4}); });
    fail_each_access([&] { return phyhub_phy_autoneg_set(handle(3), {7, 2, 0, 0}); });
    // The second function puts the port back to 20000, so that the change to 25000 is a real one
    // when it is tried again.
    fail_each_access([&] { return speed(3, {6, 25000}); }, [&] { speed(3, {6, 20000}); });
    EXPECT_EQ(link_rate(3), 25000);
}

}
