#include "port/vlink/module.h"
#include "port/vlink/negotiation.h"
#include "port/vlink/versions.h"
#include "vlink_bench.h"
#include <numeric>

namespace {

using enum vlink::kind;

TEST(VlinkMdio, TheFlagsShapeAnAccess) {
    VlinkBench bench;
    bench.start(qp11, "flags=8500 @40500B4=3FF0011 @40500B0=1 3.20=1234");
    EXPECT_EQ(bench.on.read(vlink::pcs(0x20)), 0x1234u);
    EXPECT_EQ(bench.on.write(vlink::pcs(0x20), 1), 0);
    EXPECT_EQ(bench.reads, (std::map<std::string, int>{{"3.20", 1}, {"3.F", 2}}));
    const std::string after = "flags=8500 @40500B4=804A0001 @40500B0=1";
    EXPECT_EQ(bench.state(after), after);
}

TEST(VlinkMdio, NoReadFollowsAnAddressThatHangs) {
    VlinkBench bench;
    bench.start(qp11, "stuck=0x40500AC:0x2000FFFF");
    uint16_t value = 1;
    EXPECT_EQ(vlink_mdio45_read(bench.on, 1, 2, value), 2);
    EXPECT_EQ(std::tuple(value, bench.reads.size()), std::tuple(0, 0u));
    EXPECT_EQ(vlink_mdio22_write(bench.on, 1, 2), 2);
    EXPECT_EQ(bench.grc(0x40500B4), 0x80000000);
}

TEST(VlinkPins, AConfigurationNamesAPin) {
    VlinkBench bench;
    bench.start(qp11, "@800C4=80000000");
    for (const uint32_t configuration : {0u, 6u, 9u, 41u}) vlink_pin_set(bench.on, configuration, true);
    vlink_pin_set(bench.on, 40, false);
    EXPECT_EQ(bench.written, "gpio1=1");
    EXPECT_EQ(bench.state("@800C4 @800C8"), "@800C4=1 @800C8=80000001");
    EXPECT_EQ(bench.times_said("Invalid EPIO pin 32 to set\n"), 1u);
}

TEST(VlinkPause, OnlySixCodesGiveFlowControl) {
    const uint16_t flows[16] = {0, 0, 0, 0, 0, 0x300, 0, 0x300, 0, 0, 0, 0x100, 0, 0x300, 0x200, 0x300};
    for (uint32_t code = 0; code < 16; ++code) {
        vlink_vars_t vars;
        vlink_pause_result_apply(vars, code);
        EXPECT_EQ(vars.flow_ctrl, flows[code]) << code;
    }
}

TEST(VlinkVersions, TextsEndWithinTheirRoom) {
    struct {
        vlink::kind phy;
        uint32_t version;
        size_t room;
        int status;
        const char* text;
        size_t left;
    } const cases[] = {
        {qp21, 0x00010203, 10, 0, "1.203", 5},     {qp22, 0x12, 10, 0, "12", 8},     {qp31, 0, 10, 0, "", 10},
        {qp12, 0xABCD0000, 10, 0, "abcd.", 5},     {qp21, 0x12, 9, 1, "", 8},        {qp21, 0x12, 0, 1, "", 0},
        {qp21, 0xFFFFFFFF, 10, 0, "ffff.ffff", 1}, {qp433, 0xF185, 10, 0, "3.5", 7}, {qp11, 0x12, 3, 0, "", 2},
        {sfx7101, 0x34333231, 5, 0, "1234", 0},    {sfx7101, 0x31, 4, 1, "????", 4},
    };
    for (const auto& c : cases) {
        std::vector<char> buffer(c.room, '?');
        std::span<char> room = buffer;
        EXPECT_EQ(vlink::template_of(c.phy).ops.format_fw_ver(c.version, room), c.status) << c.text;
        EXPECT_EQ(std::string(buffer.begin(), std::ranges::find(buffer, '\0')), c.text);
        EXPECT_EQ(room.size(), c.left) << c.text;
    }
}

TEST(VlinkVersions, AQp433HasARegisterForIt) {
    VlinkBench bench;
    for (const auto kind : {qp433, qp434}) {
        bench.start(kind, "30.400F=F185 @1FF80=0");
        vlink_QP4xx_fw_ver_read(bench.on);
        EXPECT_EQ(bench.state("@1FF80"), "@1FF80=185");
        EXPECT_EQ(bench.written, "");
    }
}

TEST(VlinkVersions, AQp4xxThatStopsHalfWayHasNone) {
    VlinkBench bench;
    bench.start(qp423, "@1FF80=1");
    auto& write = bench.macro.phys[bench.address].write;
    write = [&bench, pass_on = write](uint8_t device, uint16_t reg, uint16_t value) {
        pass_on(device, reg, value);
        if (reg == 0xA817 && value == 10) bench.given("1.A818==0");
    };
    vlink_QP4xx_fw_ver_read(bench.on);
    EXPECT_EQ(bench.state("@1FF80"), "@1FF80=0");
    EXPECT_EQ(bench.times_said("Unable to read QP4xx phy fw version(2)\n"), 1u);
}

TEST(VlinkModule, EachCageReadsAnyBytes) {
    VlinkBench bench;
    std::iota(bench.module.diagnostics.begin(), bench.module.diagnostics.end(), 0);
    for (const auto& [kind, without_module] : {std::pair{loomcore, 2}, {qp21, 1}, {qp22, 2}}) {
        for (const auto& [address, count] : {std::pair<uint8_t, size_t>{20, 40}, {6, 8}, {3, 16}, {255, 1}}) {
            bench.start(kind, "module");
            std::vector<uint8_t> bytes(count), expected(count);
            std::iota(expected.begin(), expected.end(), address);
            EXPECT_EQ(vlink_sfp_eeprom_read(bench.on, 0xA2, address, bytes), 0);
            EXPECT_EQ(bytes, expected);
        }
        uint8_t byte[1];
        EXPECT_EQ(vlink_sfp_eeprom_read(bench.on, 0xA1, 0, byte), 1);
        EXPECT_EQ(vlink_sfp_module_wait_ready(bench.on), 0);
        bench.start(kind, "@1F070=1000000");
        EXPECT_EQ(vlink_sfp_eeprom_read(bench.on, 0xA0, 0, byte), without_module);
        if (kind != loomcore) continue;
        EXPECT_EQ(bench.written, "gpio0=1 gpio0=0"); // one power cycle
        EXPECT_EQ(bench.times_said("wr 0 byte timed out after 1002 try\n"), 3u);
    }
}

TEST(VlinkModule, ReadersRefuseWhatTheyCannotDo) {
    VlinkBench bench;
    bench.start(qp31, "module");
    uint8_t bytes[17];
    EXPECT_EQ(vlink_sfp_eeprom_read(bench.on, 0xA0, 0, bytes), 122);
    EXPECT_EQ(vlink_QP21_sfp_eeprom_read(bench.on, 0xA0, 0, bytes), 1);
    EXPECT_EQ(vlink_QP22_sfp_eeprom_read(bench.on, 0xA0, 0, bytes), 1);
    EXPECT_EQ(vlink_ksc_sfp_eeprom_read(bench.on, 0xA0, 0, bytes), 1);
    EXPECT_EQ(bench.written, "");

    bench.start(qp21, "module 1.8000==4"); // the controller never gets idle again
    EXPECT_EQ(vlink_sfp_eeprom_read(bench.on, 0xA0, 0, bytes), 1);
    bench.start(qp22);
    EXPECT_EQ(vlink_sfp_module_wait_ready(bench.on), 2);
    EXPECT_EQ(bench.times_said("Got bad status 0xc when reading from SFP+ EEPROM\n"), 61u);
}

TEST(VlinkModule, DetectionFollowsTheEepromAndThePolicy) {
    struct {
        vlink::kind phy;
        uint8_t connector, cable, options;
        const char* given;
        int status;
        const char *after, *trace;
        // clang-format off
    } const cases[] = {
        {qp22,     0x07, 0, 1, "req0=2710 @1F09C=FFFFFF", 0, "media=1 req=2710 1.CA1A=22 @1F09C=FF01FF", "fault LED to 0\n"},
        {qp22,     0x21, 4, 1, "type=F00",                0, "media=3 1.CA1A=55", "Passive Copper"},
        {qp22,     0x21, 8, 1, "",                        0, "media=3 1.CA1A=22", "Active Copper"},
        {loomcore, 0x21, 8, 1, "@A758=1 3.81F2=FFFF",     0, "3.81F2=F2FF 3.8345=0", "EDC mode is set to 0x66\n"},
        {loomcore, 0x22, 0, 0, "eeprom=3:1 3.81F2=FFFF @1F02C=289 @1F074=2000000", 0,
                                                             "media=5 req=3E8 3.81F2=FFF0 @800C4=2 @800C8=3", "1G SFP"},
        {qp21,     0x07, 0, 1, "1.CA1A=44",               0, "1.CA1A=128 1.CA23=4008 1.CA3F=AAAA", "Setting LRM MODE\n"},
        {qp21,     0x07, 0, 1, "1.CA1A=7",                0, "1.CA1A=7 1.CA3F=0", "Setting LRM MODE\n"},
        {qp22,     0x07, 0, 0, "eeprom=2:0xFF",           1, "media=0 1.CA1A=0", "Unable to determine module type 0xff !!!\n"},
        {qp22,     0x21, 1, 0, "",                        1, "1.CA1A=0", "Unknown copper-cable-type 0x1 !!!\n"},
        {qp22,     0x07, 0, 0, "@1F358=40000000 features=4 flags=80", 1, "flags=0 1.C80E=10 1.CA1A=44", "fault LED to 1\n"},
        {qp22,     0x07, 0, 0, "@1F358=60000000 features=8 flags=0",  1, "flags=80 1.C80E=2 1.CA1A=0", "Shutdown SFP+ module!!\n"},
        {qp22,     0x07, 0, 0, "@1F358=20000000 features=4 flags=0 phys=3", 1, "flags=0", "FW does not support"},
    };
    // clang-format on
    VlinkBench bench;
    for (const auto& c : cases) {
        SCOPED_TRACE(c.trace);
        bench.start(c.phy, std::string("module ") + c.given);
        auto& bytes = bench.module.identity;
        std::tie(bytes[2], bytes[8], bytes[64]) = std::tie(c.connector, c.cable, c.options);
        EXPECT_EQ(vlink_sfp_module_detect(bench.on), c.status);
        EXPECT_EQ(bench.state(c.after), c.after);
        EXPECT_EQ(bench.times_said(c.trace), 1u) << bench.said;
    }
}

}
