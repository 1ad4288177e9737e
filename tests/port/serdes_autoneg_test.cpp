// Autonegotiation: by the PCS alone, and by pages that the software exchanges.
#include "port/serdes/operations/autoneg.h"
#include "serdes_driver.h"

namespace {

FOR_EACH_CORE(SerdesAutoneg);

constexpr phyhub_autoneg_control_t an_on = {PHYHUB_AN_CL73_NEXT_PAGES, 1, 0, 1}, an_off = {PHYHUB_AN_CL73, 1, 0, 0};

void negotiate(DriverBench& bench, uint32_t lanes, const phyhub_autoneg_ability_t& ability,
               const phyhub_autoneg_control_t& control = an_on) {
    bench.start(lanes, {PHYHUB_IF_CR, 10000, PHYHUB_MODE_COPPER});
    EXPECT_EQ(phyhub_phy_autoneg_ability_set(bench.handle(lanes), ability), 0);
    EXPECT_EQ(phyhub_phy_autoneg_set(bench.handle(lanes), control), 0);
}

TEST_P(SerdesAutoneg, TheBestOfferThatFitsWins) {
    const struct {
        uint32_t lanes, speeds, more_speeds, rate, type;
    } cases[] = {{0x1, 0x1, 0, 1000, 3},      {0x2, 0x5, 0, 10000, 5},
                 {0x4, 0x5, 0x400, 25000, 5}, {0x8, 0x805, 0, is_21 ? 25000U : 10000U, 5},
                 {0x1, 0x5, 0x410, 25000, 5}, {0xC, 0x5, 0x410, 50000, 6},
                 {0xF, 0xD, 0, 40000, 7},     {0xF, 0x8D, 0x410, 100000, 7}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.rate);
        negotiate(bench, c.lanes, {c.speeds, c.more_speeds});
        EXPECT_EQ(bench.link_rate(c.lanes), c.rate);
        EXPECT_EQ(bench.get(c.lanes, &Slot::phy_interface_config_get, 0).type, c.type);

        const phyhub_autoneg_status_t status = bench.get(c.lanes, &Slot::phy_autoneg_status_get);
        EXPECT_EQ(std::tie(status.enabled, status.done, status.data_rate), std::tuple(1, 1, c.rate));

        ASSERT_EQ(phyhub_phy_autoneg_set(bench.handle(c.lanes), an_off), 0);
        EXPECT_EQ(bench.get(c.lanes, &Slot::phy_autoneg_status_get).enabled, 0);
        EXPECT_EQ(bench.link_rate(c.lanes), 10000);
    }
}

TEST_P(SerdesAutoneg, ThePartnerIsHeard) {
    bench.faults.add("partner=10000");
    negotiate(bench, 2, {0x5, 0x400});
    EXPECT_EQ(bench.link_rate(2), 10000);
    const phyhub_autoneg_ability_t slow = bench.get(2, &Slot::phy_autoneg_remote_ability_get);
    EXPECT_EQ(std::tie(slow.speeds, slow.more_speeds, slow.flags), std::tuple(0x5, 0, 0xC0));

    bench.faults = {};
    bench.pcs(0xC1DC, 1) = 3;
    const phyhub_autoneg_ability_t fast = bench.get(2, &Slot::phy_autoneg_remote_ability_get);
    EXPECT_EQ(std::tie(fast.speeds, fast.more_speeds), std::tuple(0x3CDD, is_16 ? 0xC30 : 0xCF0));

    const uint32_t fec_cases[][3] = {{0, 0, 1}, {0x4000, 1, 1}, {0xC000, 2, 2}, {0x5000, 5, 4}, {0x3000, 6, 6}};
    for (const auto [word, of_qscf, of_qscf16] : fec_cases) {
        bench.pcs(0xC1D7, 1) = static_cast<uint16_t>(word);
        EXPECT_EQ(bench.get(2, &Slot::phy_autoneg_remote_ability_get).fec, is_16 ? of_qscf16 : of_qscf) << word;
    }
}

TEST_P(SerdesAutoneg, AbilitiesReachTheirRegistersAndReadBack) {
    const phyhub_autoneg_ability_t all = {0x3C1D, 0xFFF, 0, 6, 1, 1, 0x80};
    ASSERT_EQ(phyhub_phy_autoneg_ability_set(bench.handle(0xC), all), 0);
    EXPECT_EQ(std::tuple(bench.pcs(0xC1C4, 2), bench.pcs(0xC1C1, 2), bench.pcs(0xC1C2, 2), bench.pcs(0xC1C3, 2)),
              std::tuple(0x3A7, is_16 ? 0x80CF : 0x83CF, is_21 ? 0xF01E : 0x1E, 1));
    EXPECT_EQ(std::tuple(bench.pcs(0xC1C8, 2), bench.pcs(0xC1C9, 2), bench.pcs(0xC1CA, 2)),
              is_21 ? std::tuple(0x555, 0x4D3, 0xC6F) : std::tuple(0, 0, 0));

    const phyhub_autoneg_ability_t read = bench.get(0xC, &Slot::phy_autoneg_ability_get);
    EXPECT_EQ(std::tie(read.speeds, read.more_speeds, read.fec, read.keep_training, read.high_flag, read.flags),
              std::tuple(is_21 ? 0x3C1D : 0x1D, is_16 ? 0xF3F : 0xFFF, is_21 ? 6 : 2, 1, 1, 0x80));

    // Each row has the requested FEC, the requested speeds, the expected field of the base page, and the FEC that is
    // read back.
    const uint32_t fec_cases[][4] = {{7, 0x4, 1, 1},
                                     {0, 0x4, 0, 0},
                                     {2, 0x4, 3, 2},
                                     {4, 0x4, is_16 ? 3U : 0U, is_21 ? 4U : 0U},
                                     {4, 0x80, is_21 ? 3U : 0U, is_21 ? 4U : 0U}};
    for (const auto [request, speeds, field, back] : fec_cases) {
        ASSERT_EQ(phyhub_phy_autoneg_ability_set(bench.handle(1), {.speeds = speeds, .fec = request}), 0);
        EXPECT_EQ(bench.pcs(0xC1C4) >> 8, field) << request;
        EXPECT_EQ(bench.get(1, &Slot::phy_autoneg_ability_get).fec, back) << request;
    }
    EXPECT_EQ(bench.pcs(0xC060), 0x80);

    // A Qscf16 uses the FEC bits for 25G only if the base page requests FEC.
    bench.pcs(0xC1C4) = 0x100, bench.pcs(0xC1CA) = 0x40;
    EXPECT_EQ(bench.get(1, &Slot::phy_autoneg_ability_get).fec, is_21 && !is_16 ? 2 : 1);
}

TEST(SerdesQscf, TheFirstVersionOffers100GWithoutFec) {
    DriverBench bench({"", with_id(adapter::serdes::qscf, 0x00D4), PHYHUB_CORE_QSCF});
    ASSERT_EQ(phyhub_phy_autoneg_ability_set(bench.handle(0xF), {.speeds = 0x40, .fec = 2}), 0);
    EXPECT_EQ(bench.pcs(0xC1C4), 0x10);
}

TEST_P(SerdesAutoneg, ModesReadBack) {
    const struct {
        uint32_t mode, speeds, read, control, timer;
    } cases[] = {{1, 4, 1, 0x100, 0},
                 {2, 4, 1, 0x100, 0},
                 {3, 4, 3, 0x500, 0x1A10},
                 {5, 4, 5, 0x300, 0xFFF0},
                 {9, 0x804, is_21 ? 9U : 3U, 0x500, 0},
                 {10, 4, is_21 ? 10U : 3U, 0x500, 0}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.mode);
        negotiate(bench, 0x3, {c.speeds}, {c.mode, 2, 0, 1});
        const phyhub_autoneg_state_t state = bench.get(0x3, &Slot::phy_autoneg_get);
        EXPECT_EQ(std::tie(state.control.mode, state.control.enable, state.done), std::tuple(c.read, 1, 1));
        EXPECT_EQ(bench.pcs(0xC1C0), 0x800 | c.control);
        EXPECT_EQ(bench.pcs(0x9251), c.timer);
    }
    const phyhub_autoneg_oui_t oui = bench.get(0x3, &Slot::phy_autoneg_oui_get);
    EXPECT_EQ(std::tuple(oui.oui, oui.flags[1], oui.flags[2]), std::tuple(0x6A737D, 1, 0));
    EXPECT_EQ(std::tuple(bench.pcs(0x9240), bench.pcs(0xC1C6)), std::tuple(0x6A, 0xC000));

    EXPECT_EQ(phyhub_phy_autoneg_set(bench.handle(0x3), {1, 1, 0x20, 1}), -12);
    EXPECT_EQ(phyhub_phy_autoneg_set(bench.handle(0x3), {1, 1, 0x10, 1}), is_16 ? 0 : -12);
    EXPECT_EQ(bench.get(0x3, &Slot::phy_autoneg_get).control.flags, is_16 ? 0x10 : 0);
}

TEST_P(SerdesAutoneg, TheCoreNegotiatesAsLongAsOneOfItsPortsDoes) {
    const auto core_flag = [&] { return bench.core_word() >> 8 & 1; };
    bench.init.interface.pll_multiplier = 165;
    negotiate(bench, 1, {4}, {1, 1, PHYHUB_AN_WHOLE_CORE, 1});
    negotiate(bench, 2, {4});
    EXPECT_EQ(core_flag(), 1);
    EXPECT_EQ(bench.lane_word(1) & 0x403, 3);
    EXPECT_EQ(std::tuple(bench.pcs(0x9280), bench.pcs(0x9283)), is_16 ? std::tuple(0x100, 0x5570) : std::tuple(0, 0));

    constexpr phyhub_autoneg_control_t off = {1, 1, PHYHUB_AN_WHOLE_CORE | PHYHUB_AN_TRAINING_OFF, 0};
    bench.pmd(0x96, 0) = bench.pmd(0x96, 1) = 2;
    ASSERT_EQ(phyhub_phy_autoneg_set(bench.handle(1), off), 0);
    EXPECT_EQ(std::tuple(core_flag(), bench.pmd(0x96, 0), bench.pmd(0x96, 1)), std::tuple(1, 0, 2));
    ASSERT_EQ(phyhub_phy_autoneg_set(bench.handle(2), off), 0);
    EXPECT_EQ(core_flag(), 0);
    EXPECT_EQ(bench.lane_word(1) & 0x403, 0x400);
    EXPECT_EQ(bench.pcs(0x9280), is_16 ? 0xFF00 : 0);
}

TEST_P(SerdesAutoneg, ThePcsKeepsItsFlagsAndLanes) {
    const uint32_t cases[][3] = {{3, 0x110C, 1}, {2, 0x1108, 2}, {1, 0x1104, 1}, {0, 0x1100, 0}};
    for (const auto& c : cases) {
        const auto set_and_read = [&](const serdes::phy& first) {
            serdes::pcs_an_set(first, {.mode = PHYHUB_AN_CL73, .lanes_code = 2, .enable = true, .flags = c[0]});
            const serdes::pcs_an_control read = serdes::pcs_an_get(first);
            EXPECT_EQ(std::tuple(bench.pcs(0xC1C0), read.flags, read.lanes_code), std::tuple(c[1], c[2], 2));
        };
        EXPECT_EQ(phyhub_run_locked(bench.handle(1), set_and_read), 0);
    }
}

using page = phyhub_autoneg_pages_t::page;

TEST_P(SerdesAutoneg, SoftwareBuildsAndSendsItsPages) {
    bench.start(0xC, at_10g);
    phyhub_autoneg_pages_t pages;
    const phyhub_autoneg_ability_t ability = {.speeds = 0x1400, .more_speeds = 0x420, .fec = 6, .flags = 0x40};
    ASSERT_EQ(bench.set(0xC, &Slot::phy_autoneg_sw_base_page_build, ability, pages), is_21 ? 0 : -12);
    ASSERT_EQ(bench.set(0xC, &Slot::phy_autoneg_sw_start, pages), is_21 ? 0 : -12);
    if (!is_21) return;

    EXPECT_EQ(std::tuple(bench.pcs(0xC1CB, 2), bench.pcs(0xC1CC, 2) & ~0x1F, bench.pcs(0xC1CD, 2)),
              std::tuple(0x8401, 0xC000, 0xF000));
    EXPECT_EQ(std::tuple(bench.pcs(0xC1C0, 2), bench.pcs(0xC1E7, 2), bench.lane_word(3) & 3), std::tuple(0x900, 2, 3));

    bench.pcs(0xC1E5, 2) = 0x8000;
    for (const page& sent : {page{0xA005, 0x0353, 0x04DF}, page{0x0203, 0x210, 0xF00}, page{1, 0, 0}, page{1, 0, 0}}) {
        bench.pcs(0xC1ED, 2) = 1;
        ASSERT_EQ(bench.set(0xC, &Slot::phy_autoneg_sw_page_exchange, pages), 0);
        EXPECT_EQ((page{bench.pcs(0xC1E2, 2), bench.pcs(0xC1E1, 2), bench.pcs(0xC1E0, 2)}), sent);
        EXPECT_EQ(bench.pcs(0xC1ED, 2), 3);
    }

    bench.pcs(0xC1E6, 2) = 0x2800;
    bench.pcs(0xC1D1, 2) = 0x100;
    EXPECT_EQ(bench.get(0xC, &Slot::phy_autoneg_sw_status_get), (std::array<uint8_t, 4>{1, 0, 1, 1}));

    bench.pcs(0xC055, 2) = 0x18;
    ASSERT_EQ(bench.set(0xC, &Slot::phy_autoneg_sw_mode_set, false), 0);
    EXPECT_EQ(std::tuple(bench.pcs(0xC1C0, 2), bench.pcs(0xC055, 2), bench.lane_word(3) & 3), std::tuple(0x800, 0, 0));
}

TEST(SerdesPages, InOuiModeTheBasePageOffersNothing) {
    DriverBench bench(qscf_21);
    phyhub_autoneg_pages_t pages = {.mode = PHYHUB_AN_OUI};
    const phyhub_autoneg_ability_t ability = {.speeds = 0x1400, .more_speeds = 0x810, .fec = 4};
    ASSERT_EQ(bench.set(1, &Slot::phy_autoneg_sw_base_page_build, ability, pages), 0);
    EXPECT_EQ(std::tuple(pages.local[0][0], pages.local[0][1] & ~0x1F, pages.local[0][2]), std::tuple(0x8001, 0, 0));
    EXPECT_EQ(pages.local[2], (page{0x203, 0x120, 0x700}));
}

TEST(SerdesPages, ResolveToASpeedAndItsFec) {
    constexpr page base = {0x8001, 0, 0}, message = {0xA005, 0x353, 0x4DF};
    constexpr int none = 0, base_r = 2, rs = 3, refused = -11;
    const struct {
        uint32_t speeds, more_speeds, fec;
        std::vector<page> received;
        int id[2], mode; // the speed ids of Qscf and Qscf16
    } cases[] = {
        {0x0400, 0, 4, {{1, 0x8000, 0x4000}}, {17, 114}, rs},
        {0x0400, 0, 4, {{1, 0x8000, 0}}, {17, 114}, none},
        {0x1400, 0, 4, {{1, 0x4000, 0x4000}}, {17, 115}, base_r},
        {0, 0x430, 0, {base, message, {0x203, 0x310, 0x700}}, {49, 49}, rs},
        {0, 0x020, 2, {base, message, {0x203, 0x310, 0x200}}, {48, 48}, base_r},
        {0, 0x800, 0, {base, message, {0x203, 0x020, 0x300}}, {17, 16}, none},
        {0, 0x400, 0, {base, message, {0x203, 0x020, 0x300}}, {refused, refused}},
        {0, 0x400, 0, {base, {0xA005, 0x354, 0x4DF}, {0x203, 0x010, 0}}, {refused, refused}},
    };
    for (const CoreKind& kind : {qscf_21, qscf_16}) {
        DriverBench bench(kind);
        bench.start(1, at_10g);
        for (const auto& c : cases) {
            SCOPED_TRACE(testing::Message() << kind.name << ", case " << &c - cases);
            phyhub_autoneg_pages_t pages;
            bench.set(1, &Slot::phy_autoneg_sw_mode_set, false);
            bench.set(1, &Slot::phy_autoneg_sw_base_page_build,
                      phyhub_autoneg_ability_t{c.speeds, c.more_speeds, 0, c.fec}, pages);
            int result = bench.set(1, &Slot::phy_autoneg_sw_start, pages);
            for (const page& words : c.received) {
                bench.pcs(0xC1E5) = words[0], bench.pcs(0xC1E4) = words[1], bench.pcs(0xC1E3) = words[2];
                result = bench.set(1, &Slot::phy_autoneg_sw_page_exchange, pages);
            }
            EXPECT_EQ(result ? result : bench.pcs(0xC050) & 0xFF, c.id[kind.type == PHYHUB_CORE_QSCF16]);
            EXPECT_EQ(bench.pcs(0xC055) >> 3, c.mode);
        }
    }
}

}
