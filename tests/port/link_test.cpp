#include "adapter/parts/pins.h"
#include "chip/chip_id.h"
#include "chip/firmware/requests.h"
#include "formats/requests/hwrm_driver.h"
#include "port/serdes/driver.h"
#include "port_bench.h"

namespace {

using namespace chip;
using B = PortBench;

constexpr uint8_t pcs = 0, pmd = 1;

TEST(Link, EveryPortModeComesUpOnBothCores) {
    struct {
        uint8_t mode, second_phy, speed;
        uint32_t mbps, ports, mode_bits;
    } const cases[] = {
        {0, 0, speed_10g, 10000, 1, 0},     {1, 0, speed_1g, 1000, 2, 0},        {2, 0, speed_10g, 10000, 2, 0},
        {3, 0, speed_autoneg, 25000, 1, 0}, {4, 0, speed_25g, 25000, 2, 0},      {5, 0, speed_40g, 40000, 1, 0x24},
        {6, 0, speed_50g, 50000, 1, 0x24},  {6, 0, speed_40g, 40000, 1, 0x24},   {7, 0, speed_2500m, 1000, 2, 0},
        {8, 2, speed_50g, 50000, 1, 0x24},  {9, 0, speed_100g, 100000, 1, 0x24}, {9, 0, speed_25g, 25000, 1, 0x24},
        {10, 0, speed_50g, 50000, 2, 0x1B}, {10, 0, speed_20g, 20000, 2, 0x1B},  {11, 0, speed_autoneg, 25000, 2, 0},
    };
    for (const char* board : {"nimbra", "skarrow"}) {
        PortBench bench(board);
        for (const auto& c : cases) {
            SCOPED_TRACE(testing::Message() << board << " mode " << +c.mode << " at " << c.mbps);
            bench.set_shared(B::port_mode, {c.mode, c.second_phy});
            lm_set_ownership(bench.first, 0);
            EXPECT_EQ(bench.bring_up(c.speed), c.mbps);
            EXPECT_EQ(bench.link(1), 0u) << "nobody brought it up";
            EXPECT_EQ(bench.bring_up(c.speed, 1), c.ports == 2 ? c.mbps : 0);
            EXPECT_EQ(bench.link(0), c.mbps);
            EXPECT_EQ(bench.macro.global(0x20A), c.mode_bits);
        }
    }
}

TEST(Link, QuilletComesUpAndTavikIsRefused) {
    {
        PortBench bench("quillet");
        EXPECT_EQ(bench.bring_up(), 50000u);
        EXPECT_EQ(bench.bring_up(speed_100g), 100000u);
    }
    PortBench bench("tavik");
    EXPECT_EQ(bench.bring_up(), 0u);
    EXPECT_EQ(bench.times_said("Error: Loading driver on Tavik."), 1u) << bench.said;
}

TEST(Link, AWidePortChangesItsSpeedWithoutAPowerUp) {
    PortBench bench("skarrow");
    bench.set_shared(B::port_mode, {9});
    EXPECT_EQ(bench.bring_up(speed_100g), 100000u);
    EXPECT_EQ(bench.bring_up(speed_40g), 40000u);
    EXPECT_EQ(bench.bring_up(speed_autoneg), 50000u);
    EXPECT_EQ(bench.bring_up(speed_25g), 25000u);
    EXPECT_EQ(bench.bring_up(speed_10g), 10000u);
}

TEST(Link, APortThatTheModeLacksStaysDown) {
    PortBench bench;
    bench.set_shared(B::port_mode, {3});
    EXPECT_EQ(bench.bring_up(speed_25g, 1), 0u);
    EXPECT_EQ(bench.times_said("Port mode 3 has no port 1"), 1u);
    EXPECT_EQ(bench.bring_up(speed_25g, 0), 25000u);
}

TEST(Link, ASlowPortFollowsItsNeighboursPll) {
    PortBench bench("nimbra link=0");
    EXPECT_EQ(bench.bring_up(speed_1g, 0), 1000u);
    EXPECT_EQ(bench.bring_up(speed_25g, 1), 25000u);
    EXPECT_EQ(bench.link(0), 1000u);
}

TEST(Link, APowerUpForgetsTheSpeedsOfPortsThatItTookDown) {
    constexpr int pll_of_10g = 4, pll_of_25g = 7;
    PortBench bench("skarrow");
    ASSERT_EQ(bench.bring_up(speed_25g, 0), 25000u);
    ASSERT_EQ(bench.bring_up(speed_10g, 1), 10000u);
    EXPECT_EQ(bench.core(pmd, 0, 0xD147) & 0x1F, pll_of_25g);

    um_hw_pm_reset(B::function(1));
    EXPECT_EQ(std::pair(bench.link(0), bench.link(1)), std::pair(0u, 10000u));
    EXPECT_EQ(bench.core(pmd, 0, 0xD147) & 0x1F, pll_of_10g);
}

TEST(Link, TheOfferGoesByMediumAndProtocol) {
    struct {
        uint8_t medium, protocol;
        uint16_t can;
        uint32_t speeds, more_speeds, oui;
    } const cases[] = {
        {1, 0, 0x3F, 0x008D, 0x410, 0}, {0, 3, 0x3F, 0x0055, 0x820, 0},   {1, 2, 0x14, 0x1400, 0x010, 0},
        {0, 2, 0x06, 0x2804, 0x000, 0}, {1, 1, 0x04, 0, 0x400, 0x6A737D}, {1, 4, 0x01, 1, 0, 0x6A737D},
    };
    PortBench bench("skarrow");
    for (const auto& c : cases) {
        port::job at(bench.first);
        ASSERT_EQ(lm_hw_pm_init_lcpll(at), 0);
        at.config.interface_type = c.medium;
        at.config.an_prot = c.protocol;
        at.config.autoneg_cap = c.can;
        ASSERT_EQ(lm_hw_pm_config_port(at), 0);

        phyhub_autoneg_ability_t offer;
        phyhub_autoneg_oui_t oui;
        phyhub_get(at.own_lanes(), &phyhub_driver_t::phy_autoneg_ability_get, offer);
        phyhub_get(at.own_lanes(), &phyhub_driver_t::phy_autoneg_oui_get, oui);
        EXPECT_EQ(std::tuple(offer.speeds, offer.more_speeds, oui.oui), std::tuple(c.speeds, c.more_speeds, c.oui))
            << &c - cases;
    }
}

TEST(Link, RoutingStopsAtAModeOrAPortThatTheChipLacks) {
    constexpr uint32_t untouched = 99;
    struct {
        uint8_t chip, mode, port;
        int status;
        uint32_t mode_value, swap;
    } const cases[] = {
        {chip_cfg::skarrow, 1, 3, 0, 4, 0x3210},
        {chip_cfg::skarrow, 5, 0, 0, 0, 0x3210},
        {chip_cfg::skarrow, 6, 0, 0, 1, 0x3210},
        {chip_cfg::skarrow, 20, 0, 0, untouched, 0x3210},
        {chip_cfg::skarrow, 2, 0, -1, untouched, untouched},
        {chip_cfg::skarrow, 14, 0, -1, untouched, untouched},
        {chip_cfg::skarrow, 21, 0, -1, untouched, untouched},
        {chip_cfg::nimbra_a, 11, 0, -1, untouched, untouched},
        {chip_cfg::nimbra_b, 11, 3, -1, 2, 0x3210},
        {chip_cfg::quillet, 9, 0, -1, 1, 0x3210},
        {chip_cfg::moss_hollow, 9, 0, 0, untouched, untouched},
    };
    PortBench bench;
    bench.chip.registers.keeps = {}; // the board then has the registers of every chip
    for (const auto& c : cases) {
        for (const uint32_t address : {0x6300000u, 0x6300008u}) bench.chip.registers.write(address, untouched);
        port::job at(bench.first);
        at.device.chip_cfg_id = c.chip;
        at.config.port_mode = c.mode;
        at.config.port_idx = c.port;
        EXPECT_EQ(lm_hw_pm_config_port_map(at), c.status) << &c - cases;
        EXPECT_EQ(std::pair(bench.grc(0x6300000), bench.grc(0x6300008)), std::pair(c.mode_value, c.swap)) << &c - cases;
    }
}

TEST(Link, ANimbraASwitchesOffTheLedsThatItHasSwitchedOn) {
    constexpr uint32_t first = 0x4010264, second = first + 20, behind = second + 20, end = first + 4 * 20;
    constexpr uint32_t untouched = 99;
    PortBench bench;
    bench.chip.registers.keeps = {}; // the board then has the registers of every chip
    for (uint8_t layout = 0; layout < 6; ++layout) {
        for (uint32_t address = first; address < end; address += 4) bench.chip.registers.write(address, untouched);
        port::job at(B::function(1));
        at.device.chip_cfg_id = chip_cfg::nimbra_a;
        at.config.port_layout = layout;
        at.config.led_mode = 5;
        ASSERT_EQ(lm_hw_pm_config_port_map(at), 0);
        const uint32_t used = bench.grc(first) == 5 ? first : second;
        EXPECT_EQ(bench.grc(used), 5u);
        lm_hw_pm_disable_port(at);
        EXPECT_EQ(std::pair(bench.grc(used), bench.grc(used + 16)), std::pair(0u, 0u)) << int{layout};
        for (uint32_t address = behind; address < end; address += 4) EXPECT_EQ(bench.grc(address), untouched);
    }
}

TEST(Link, TheLanesAreWiredAsTheNvramSays) {
    lm_pm_port_config_t config = {.port_layout = 1, .lanes = {0x3210, 0x90123, 0x01, 0x16}};
    const auto wiring = [&] {
        const port::lane_wiring lanes = lm_hw_pm_get_lane_map(config);
        return std::array<uint32_t, 4>{lanes.swap_rx, lanes.swap_tx, lanes.polarity_rx, lanes.polarity_tx};
    };
    EXPECT_EQ(wiring(), (std::array<uint32_t, 4>{0x3210, 0x90123, 0x01, 0x16}));
    config.board_cfg_flags = port::ports_swap;
    EXPECT_EQ(wiring(), (std::array<uint32_t, 4>{0x3201, 0x90132, 0x02, 0x15}));
    config.phy_selection = true;
    config.port_layout = 5;
    EXPECT_EQ(wiring(), (std::array<uint32_t, 4>{0x2301, 0x91032, 0x02, 0x19}));
    EXPECT_EQ(lm_hw_pm_get_swap_word({.port_mode = 6, .board_port_mode = 4, .port_layout = 1}), 0x3021u);

    PortBench bench("skarrow");
    bench.set_shared(B::lane_maps, {0x01, 0x32, 0x23, 0x01, 0x21});
    bench.set_shared(B::board_word + 2, {3 << 5});
    EXPECT_EQ(bench.bring_up(speed_25g, 0) + bench.bring_up(speed_25g, 1), 50000u);
    phyhub_lane_map_t map;
    port::job at(bench.first);
    ASSERT_EQ(phyhub_get(at.handle(1), &phyhub_driver_t::core_lane_map_get, map), 0);
    EXPECT_EQ(std::tuple(map.rx[0], map.rx[1], map.tx[0], map.tx[3]), std::tuple(1, 0, 3, 0));
    for (uint8_t lane = 0; lane < 2; ++lane) {
        EXPECT_EQ(std::pair(bench.core(pmd, lane, 0xD163) & 1, bench.core(pmd, lane, 0xD173) & 1),
                  std::pair(1 - lane, +lane));
    }
    EXPECT_EQ(bench.grc(0x6300004), 0x23012301u);
}

TEST(Link, FecIsSetWhereTheSpeedHasIt) {
    struct {
        uint8_t fec, speed;
        uint16_t base_r, rs;
    } const cases[] = {{1, speed_25g, 2, 0}, {1, speed_10g, 0, 0}, {2, speed_25g, 0, 1}, {0, speed_25g, 0, 0}};
    PortBench bench("skarrow");
    for (const auto& c : cases) {
        bench.set_port(B::fec, {c.fec});
        EXPECT_NE(bench.bring_up(c.speed), 0u);
        const uint16_t status = bench.core(pcs, 0, 0xC078);
        EXPECT_EQ(std::pair(status & 2, (status & 0xE8) != 0), std::pair(+c.base_r, c.rs != 0)) << +c.fec;
    }
    for (const uint8_t fec : {uint8_t{0}, uint8_t{1}, uint8_t{2}, uint8_t{3}}) {
        bench.set_port(B::fec, {fec});
        EXPECT_EQ(bench.bring_up(), 25000u);
        phyhub_autoneg_ability_t offered;
        phyhub_get(port::job(bench.first).handle(1), &phyhub_driver_t::phy_autoneg_ability_get, offered);
        EXPECT_EQ(offered.fec, fec == 0 ? 1u : 2u * fec);
    }
}

// The link partner offers both pause bits.
TEST(Link, PauseIsForcedOrNegotiated) {
    struct {
        uint8_t flow, speed;
        uint64_t pause_ctrl, llfc_ctrl;
    } const cases[] = {{0, speed_25g, 0x60000, 3},     {1, speed_25g, 0x20000, 1},     {2, speed_25g, 0x40000, 2},
                       {5, speed_25g, 0, 0},           {3, speed_autoneg, 0x60000, 3}, {1, speed_autoneg, 0x20000, 1},
                       {2, speed_autoneg, 0x60000, 3}, {4, speed_autoneg, 0, 0}};
    PortBench bench;
    for (const auto& c : cases) {
        bench.set_port(B::flow, {static_cast<uint8_t>(c.flow << 4)}, 1);
        bench.bring_up(c.speed, 1);
        EXPECT_EQ(std::pair(bench.macro.of_port(1, 0x60D), bench.macro.of_port(1, 0x612)),
                  std::pair(c.pause_ctrl, c.llfc_ctrl))
            << +c.flow << " at " << +c.speed;
        EXPECT_EQ(bench.macro.of_port(1, 0x60E), 0x8ull << 32);
    }

    port::job at(B::function(1));
    at.config.pause_ctrl = port::pause_by_priority;
    at.config.forced_pause = port::pause_both;
    lm_hw_pm_config_mac(at, 2500);
    EXPECT_EQ(std::tuple(bench.macro.of_port(1, 0x60D), bench.macro.of_port(1, 0x60E), bench.macro.of_port(1, 0x601)),
              std::tuple(0u, 0x39ull << 32, 0x30u));
    at.own().speed = 1000;
    lm_hw_pm_config_mac(at, port::speed_of_port_mode);
    EXPECT_EQ(bench.macro.of_port(1, 0x601), 0x20u);
}

TEST(Link, TheMacAndTheLedsFollow) {
    PortBench bench;
    bench.chip.registers.keeps = {}; // the board then has the registers of every chip
    lm_device& second = B::function(1);
    second.settings.mtu[0] = 9000;
    bench.set_port(B::leds, {5, 6, 7}, 1);
    second.mac_addr = {1, 2, 3, 4, 5, 6};
    ASSERT_EQ(bench.bring_up(speed_1g, 1), 1000u);
    const auto mac = [&](uint16_t reg) { return bench.macro.of_port(1, reg); };
    EXPECT_EQ(std::tuple(mac(0x600), mac(0x601), mac(0x604), mac(0x605), mac(0x608), mac(0x610)),
              std::tuple(0x4003u, 0x20u, 0x10u, 0x010203040506u, 9000u, 0x101u));

    const auto leds = [&] { return std::tuple(bench.grc(0x6300040), bench.grc(0x6300044), bench.grc(0x6300058)); };
    EXPECT_EQ(leds(), std::tuple(5, 6, 0x16201100));
    {
        port::job at(second);
        at.config.fw_led_mode = 2; // always off
        EXPECT_EQ(lm_hw_pm_get_link_status(at), 1000u);
        EXPECT_EQ(leds(), std::tuple(5, 0, 0x16201101));
    }
    EXPECT_EQ(bench.link(1), 1000u);
    bench.board->fail("unplugged");
    EXPECT_EQ(bench.link(1), 0u);
    EXPECT_EQ(leds(), std::tuple(5, 0, 0x16201101));
    lm_hw_pm_stop(second);
    EXPECT_EQ(bench.grc(0x6300040), 0u);

    second.chip_cfg_id = 0; // a Nimbra A has other registers
    bench.bring_up(speed_1g, 1);
    EXPECT_EQ(std::tuple(bench.grc(0x4010254), bench.grc(0x4010258), bench.grc(0x4010278), bench.grc(0x4010284)),
              std::tuple(2, 0x3210, 5, 0x1001));
}

TEST(Link, TheChipIsToldOfAMacLoopback) {
    PortBench bench("skarrow");
    B::function(1).settings.req_medium = xmac_loopback;
    EXPECT_EQ(bench.bring_up(speed_1g, 1), 25000u) << "the port mode's speed counts";
    EXPECT_EQ(bench.macro.of_port(1, 0x600), 0x107u);
    EXPECT_FALSE(bench.chip.ports[0].is_looped());
    EXPECT_TRUE(bench.chip.ports[1].mac_looped);
    lm_hw_pm_stop(B::function(1));
    EXPECT_FALSE(bench.chip.ports[1].mac_looped);

    B::function(1).settings.req_medium = 0;
    bench.bring_up(speed_10g, 1);
    EXPECT_FALSE(bench.chip.ports[1].is_looped());
}

TEST(Link, TheChipHasOneLinkWhoeverBringsItUp) {
    PortBench bench("skarrow link=0");
    const auto& speed = bench.chip.ports[0].line_speed;
    hwrm_port_phy_cfg_input request = {};
    ASSERT_EQ(send(bench.first, HWRM_PORT_PHY_CFG, formats::bytes_of(request)), ok);
    EXPECT_EQ(speed(), 100000u);
    bench.board->fail("partner=40000");
    EXPECT_EQ(speed(), 25000u);
    bench.board->fail("unplugged");
    EXPECT_EQ(speed(), 0u);
    bench.board->repair();
    EXPECT_EQ(bench.bring_up(speed_10g), 10000u);
}

TEST(Link, AnEmulatedMacIsSetUpAtEachLoad) {
    PortBench bench;
    bench.first.driver_flag &= ~uint32_t{real_silicon};
    bench.first.settings.req_medium = xmac_loopback;
    lm_init_port(bench.first);
    EXPECT_EQ(
        std::tuple(bench.macro.of_port(0, 0), bench.macro.of_port(0, 1), bench.grc(0x4040074), bench.grc(0x4040054)),
        std::tuple(0x107u, 0x20u, 1u << 26, 0x90000000u));
    bench.first.settings.req_medium = 0;
    lm_init_port(bench.first);
    EXPECT_EQ(bench.macro.of_port(0, 0), 0x3u);
}

TEST(Link, AStepThatFailsSaysSoOnceAndTheNextBringUpWorks) {
    using change = void (*)(PortBench&);
    struct {
        const char *board, *fault, *message;
        change spoil = [](PortBench&) {};
        uint8_t speed = speed_autoneg;
    } const cases[] = {
        {"nimbra", "stuck=0x4010124:0", "LCPLL is not locked!"},
        {"nimbra", "stuck=0x250000:0", "PM_wait failed"},
        {"skarrow", "stuck=0x250008:0", "Port macro transaction timed out"},
        {"nimbra", "microcode", "The SerDes core didn't start (-8): its microcode has a wrong CRC"},
        {"skarrow", "microcode", "The SerDes core didn't start (-8): its microcode has a wrong CRC"},
        {"nimbra", "unready", "The SerDes core didn't start (-8): its microcontroller doesn't become ready"},
        {"skarrow", "unready", "The SerDes core didn't start (-8): its microcontroller doesn't become ready"},
        {"nimbra", "unplugged", "Link is down @ 10000"},
        {"skarrow", "partner=10000", "Link is down @ 10000", [](PortBench&) {}, speed_25g},
        {"skarrow", "", "The SerDes core didn't start",
         [](PortBench& b) {
             b.set_shared(B::lane_maps, {0, 0});
         }},
        {"nimbra", "", "Port mode 14 is not supported", [](PortBench& b) { b.set_shared(B::port_mode, {14}); }},
        {"nimbra", "", "Only the firmware can loop", [](PortBench& b) { b.first.settings.req_medium = phy_loopback; }},
        {"nimbra", "", "firmware can't be found",
         [](PortBench& b) {
             b.set_port(B::phy, {3, 4});
         }},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(std::string(c.board) + " " + c.fault + ": " + c.message);
        PortBench bench(c.board);
        c.spoil(bench);
        bench.board->fail(c.fault);
        bench.first.settings.req_line_speed = c.speed;
        um_hw_pm_reset(bench.first);
        EXPECT_EQ(std::pair(bench.times_said(c.message), bench.times_said("Port#0 : Link is down")),
                  std::pair(1ul, 1ul))
            << bench.said;
        EXPECT_LE(bench.times_said("\n"), 2u) << bench.said;
        EXPECT_EQ(bench.link(), 0u);

        bench.board->repair();
        bench.set_shared(B::port_mode, {4, 0, 0, 0, 0x10, 0x32});
        bench.set_port(B::phy, {0});
        bench.first.settings.req_medium = 0;
        EXPECT_EQ(bench.bring_up(), 25000u);
    }
}

// The port macro's command block, by which the tool reaches the SerDes, stops working at different moments of a
// bring-up.
TEST(Link, ABringUpThatIsCutShortIsMendedByTheNext) {
    for (const uint8_t speed : {speed_autoneg, speed_25g}) {
        PortBench bench("skarrow link=0");
        ASSERT_EQ(bench.bring_up(speed), 25000u);
        int accesses = 0, last = -1;
        bench.macro.core.read = [&, read = bench.macro.core.read](auto at) {
            if (accesses++ == last) bench.board->fail("stuck=0x250008:0");
            return read(at);
        };
        lm_init_port(bench.first);
        const int all = accesses;
        for (last = 0; last < all; last += all / 12) {
            accesses = 0;
            bench.said.clear();
            lm_init_port(bench.first);
            EXPECT_EQ(std::tuple(bench.times_said("timed out"), bench.times_said("is down"), bench.times_said("\n")),
                      std::tuple(1u, 1u, 2u))
                << last << bench.said;
            bench.board->repair();
            bench.board->fail("link=0");
            EXPECT_EQ(bench.bring_up(speed), 25000u) << last;
        }
    }
}

TEST(Link, APortIsPoweredDownWithoutItsNeighbour) {
    for (const char* board : {"nimbra link=0", "skarrow link=0"}) {
        PortBench bench(board);
        ASSERT_EQ(bench.bring_up(speed_25g, 0) + bench.bring_up(speed_25g, 1), 50000u);
        for (const bool on : {false, true}) {
            port::job at(bench.first);
            EXPECT_EQ(lm_hw_pm_power_set(at, on), 0);
            EXPECT_EQ(std::pair(bench.link(0), bench.link(1)), std::pair(on ? 25000u : 0u, 25000u)) << board;
        }
    }
}

TEST(Link, TheModulesPinsAreDrivenAsAsked) {
    constexpr uint32_t laser = 1 << 1, power = 1 << 2, low_power = 1 << 3, reset = 1 << 4;
    struct {
        bool enable;
        uint16_t options;
        uint8_t phy;
        uint32_t raised, lowered;
    } const cases[] = {{true, 0, 0, reset, laser | power | low_power},
                       {true, 0x08, 0, reset | laser, power | low_power},
                       {true, 0x10, 0, reset | power, laser | low_power},
                       {false, 0, 0, laser | power, 0},
                       {true, 0, 3, 0, 0}};
    PortBench bench;
    bench.set_port(B::pins, {1, 0, 2, 0, 0, 0, 3, 4});
    uint32_t raised, lowered;
    bench.chip.own<adapter::Pins>().drive = [&](uint32_t pins, bool level) { (level ? raised : lowered) |= pins; };
    for (const auto& c : cases) {
        raised = lowered = 0;
        port::job at(bench.first);
        at.config.option_flag = c.options;
        at.config.external_phy_type = c.phy;
        lm_hw_pm_set_port_gpios(at, c.enable);
        EXPECT_EQ(std::pair(raised, lowered), std::pair(c.raised, c.lowered)) << &c - cases;
        EXPECT_EQ(bench.grc(0x3040344) & (raised | lowered), raised) << &c - cases;
    }
}

TEST(Link, TrainingIsSwitchedOnWhereTheSpeedHasIt) {
    struct {
        const char* board;
        uint8_t speed;
        bool trains;
    } const cases[] = {
        {"nimbra link=0", speed_25g, true}, {"skarrow link=0", speed_25g, true}, {"skarrow link=0", speed_10g, false}};
    for (const auto& c : cases) {
        PortBench bench(c.board);
        const uint32_t speed = bench.bring_up(c.speed);
        EXPECT_EQ(bench.core(pmd, 0, 0x0096) & 2, 0);
        port::job at(bench.first);
        at.config.option_flag |= port::with_training;
        EXPECT_EQ(lm_hw_pm_config_port(at), 0);
        EXPECT_EQ(std::tuple(bench.core(pmd, 0, 0x0096) & 2, bench.times_said("support link training"), bench.link()),
                  std::tuple(c.trains ? 2 : 0, c.trains ? 0u : 1u, speed))
            << c.board << " at " << speed;
    }
}

TEST(Link, APam4SpeedTakesItsOwnTaps) {
    PortBench bench("skarrow");
    port::job at(bench.first);
    at.config.speed = 50100;
    at.config.taps[0] = {
        .pam4_pre = 1, .pam4_main = 2, .pam4_post = 3, .pam4_pre2 = 4, .pam4_post2 = 5, .pam4_post3 = 6};
    ASSERT_EQ(lm_hw_pm_init_lcpll(at), 0);
    const phyhub_phy_tx_t& tx = at.own().init.tx[0];
    EXPECT_EQ(std::tuple(tx.pre, tx.main, tx.post, tx.pre2, tx.post2, tx.post3, tx.tap_mode, tx.signalling),
              std::tuple(1, 2, 3, 4, 5, 6, 1u, 2u));
}

TEST(Link, AVostrelMacroHasItsOwnClockAndNoDriver) {
    PortBench bench;
    port::job at(bench.first);
    at.config.core_type = port::vostrel;
    EXPECT_EQ(pmm_speed_to_interface_config_get(at, 25000).ref_clock, 5u);
    EXPECT_EQ(lm_hw_pm_init_lcpll(at), -1);
    EXPECT_EQ(std::pair(bench.times_said("didn't start (-12): this tool can't start this core"), bench.grc(0x4010138)),
              std::pair(1ul, 0u));
}

TEST(Link, ATaviksCoreIsntKnown) {
    PortBench bench("tavik");
    um_hw_pm_reset(bench.first);
    EXPECT_EQ(bench.times_said("this tool can't start this core"), 1u) << bench.said;
}

TEST(Link, APinThatTheChipLacksIsLeftAlone) {
    PortBench bench;
    bench.set_port(B::pins, {3, 0, 36});
    EXPECT_EQ(bench.bring_up(), 25000u);
    EXPECT_EQ(bench.times_said("GPIO 36"), 1u);
    EXPECT_EQ(bench.grc(0x4010324), 1u << 3);
}

}
