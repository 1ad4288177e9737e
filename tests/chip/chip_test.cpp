#include "adapter/chip.h"
#include "bench.h"
#include "chip/chip_id.h"
#include "chip/gpio.h"
#include <gtest/gtest.h>

TEST(ChipId, TellsChipsAndPlatformsApart) {
    struct {
        uint32_t release, number, revision, metal, chip_id;
        int cfg_id;
        uint32_t flags;
    } const cases[] = {
        {0, 0x16D7, 1, 2, 0x16D71020, 3, 0x40},           // Nimbra B, B2
        {0, 0x16C9, 1, 0, 0x16C91000, 0, 0x40},           // Nimbra A
        {0, 0x16F0, 1, 0, 0x16F01000, 5, 0x960},          // Skarrow
        {0, 0xD730, 0, 7, 0xD7300000, 5, 0x160},          // has no metal revision
        {0, 0x1752, 0, 0, 0x17520000, 7, 0x3060},         // Tavik
        {0, 0x1753, 0, 0, 0x17530000, 0, 0x40},           // belongs to no family of chips
        {0x20040004, 0x16C9, 1, 0, 0x16C9C000, 0, 0x420}, // emulations
        {0x20040005, 0x16F0, 1, 0, 0x16F0E000, 4, 0x120},
        {0x20050009, 0x1760, 0, 0, 0x1760E000, 1, 0x9020},
        {0x10050009, 0x1760, 0, 0, 0x1760F000, 12, 0x9020}, // FPGAs
        {0x10050008, 0x1720, 0, 0, 0x1720F000, 8, 0x1020},
        {0x10030005, 0x16C9, 0, 0, 0x16C9F000, 2, 0x80},
        {0x30050008, 0x1720, 1, 1, 0x17200000, 0, 0}, // a platform that the tool doesn't know
    };
    Bench bench;
    bench.board->inside().registers.keeps = {}; // so that the test can set the identification registers
    lm_device& device = bench.device();
    for (const auto& c : cases) {
        SCOPED_TRACE(c.chip_id);
        lm_reg_wr(device, GRC_EMULATION_RELEASE_ID, c.release);
        lm_reg_wr(device, 0x260048, c.number);
        lm_reg_wr(device, 0x26004C, c.revision);
        lm_reg_wr(device, 0x260050, c.metal);
        device.chip_cfg_id = 0;
        device.driver_flag = 0;
        lm_update_chip_cfg_id(device);
        EXPECT_EQ(device.chip_id, c.chip_id);
        EXPECT_EQ(device.chip_cfg_id, c.cfg_id);
        EXPECT_EQ(device.driver_flag, c.flags);
    }
}

TEST(Parameters, OutsideTheirRangeGetTheirDefaults) {
    Bench bench;
    lm_device& device = bench.device();
    chip::settings& settings = device.settings;
    for (const auto& [mtu, kept] : {std::pair{1499u, 9728u}, {1500, 1500}, {9729, 9728}}) {
        settings.mtu[0] = mtu;
        chip::validate_params(device);
        EXPECT_EQ(settings.mtu[0], kept) << mtu;
    }

    settings.rx_padding = 9001;
    settings.rx_desc_cnt[0] = 32768;
    device.mac_addr = {0x03, 1, 2, 3, 4, 5}; // the address of a group, not of a station
    chip::validate_params(device);
    EXPECT_EQ(settings.rx_padding, 0u);
    EXPECT_EQ(settings.rx_desc_cnt[0], 300);
    EXPECT_EQ(device.mac_addr, device.perm_mac);
}

TEST(Registers, AreFoundWhereverTheWindowStands) {
    for (const char* board : {"nimbra", "quillet"}) { // the registers that move the window are at different places
        Bench bench(board);
        lm_device& device = bench.device();
        lm_reg_wr(device, 0x2010, 0x12345678);
        device.pci_io.bar_write(0, 0x400, 4, 0x260000); // something else moves the window
        device.pci_io.bar_write(0, 0x404, 4, 0x260000);
        EXPECT_EQ(lm_reg_rd(device, 0x2010), 0x12345678u) << board;
    }
}

TEST(Registers, AreChangedInPartAndWaitedFor) {
    constexpr uint32_t address = 0x108300;
    Bench bench;
    lm_device& device = bench.device();
    lm_reg_wr(device, address, 0x1234);
    chip::modify(device, address, 0x0FF0, 0xFAB0);
    EXPECT_EQ(lm_reg_rd(device, address), 0x1AB4u);

    const uint64_t start = bench.clock.now();
    EXPECT_TRUE(chip::poll(device, address, 0xF0, 0xB0, {7, 1000}));
    EXPECT_FALSE(chip::poll(device, address, 0xF0, 0xA0, {7, 1000}));
    EXPECT_EQ((bench.clock.now() - start) / 1'000'000, 7u);

    for (const char* const fault : {"dead=0", "removed=0"}) { // all ones mustn't be taken for a bit that is set
        bench.board->fail(fault);
        EXPECT_FALSE(chip::poll(device, address, 1, 1, {7, 1000}));
        bench.board->repair();
    }
}

TEST(Configuration, IsReachedByDwordsOfItsFirstPage) {
    Bench bench;
    lm_device& device = bench.device();
    uint32_t value = 0;
    EXPECT_EQ(um_pcicfg_read(device, 0, &value), 0);
    EXPECT_EQ(value >> 16, 0x16D7u);
    EXPECT_EQ(um_pcicfg_read(device, 252, &value), 0);
    for (const uint32_t offset : {254u, 256u}) EXPECT_EQ(um_pcicfg_write(device, offset, 0), -1);
}

TEST(Bars, RefuseWhatLiesOutside) {
    Bench bench;
    lm_device& device = bench.device();
    struct {
        uint8_t bar;
        uint32_t offset, nbytes;
        int status;
    } const cases[] = {{0, 0xFFFC, 4, 0},      {0, 0xFFFC, 8, -1}, {0, 0xFFFFFFFC, 8, -1},
                       {0, 0xFFFFFFFF, 1, -1}, {0, 0x100, 3, -1},  {3, 0, 4, -1}};
    uint64_t value = 0;
    for (const auto& c : cases) EXPECT_EQ(um_bar_read(device, c.bar, c.offset, c.nbytes, &value), c.status) << c.offset;

    const uint32_t dwords[4] = {};
    EXPECT_EQ(um_bar_write_buffer(device, 0, 0xFFF0, dwords), 0);
    EXPECT_EQ(um_bar_write_buffer(device, 0, 0xFFFFFFF8, dwords), -1);

    device.state = drv_state::found;
    EXPECT_EQ(um_bar_read(device, 0, 0, 4, &value), -1);
}

TEST(Gpio, DrivesAndReadsOnePin) {
    constexpr uint32_t enable = 0x4010324, is_input = 0x3040340, level = 0x3040344;
    for (const char* board : {"nimbra", "tavik"}) {
        SCOPED_TRACE(board);
        Bench bench(board);
        lm_device& device = bench.device();
        lm_reg_wr(device, enable, 1);
        lm_reg_wr(device, is_input, 0x31);
        bench.board->inside().registers.stored(level) = 0x80000011; // the levels that the board puts on the input pins
        EXPECT_EQ(lm_hw_gpio_write(device, 5, 2), 0);
        EXPECT_EQ(lm_hw_gpio_write(device, 4, 0), 0);
        EXPECT_EQ(lm_reg_rd(device, level) & 0x31, 0x21u);
        EXPECT_EQ(lm_reg_rd(device, is_input), 1u);
        EXPECT_EQ(lm_reg_rd(device, enable), lm_is_tavik(device) ? 0u : 0x31u);

        uint32_t value = 0;
        EXPECT_EQ(lm_hw_gpio_read(device, 31, value), 0);
        EXPECT_EQ(value, 1u);
        EXPECT_EQ(lm_reg_rd(device, is_input), 0x80000001u);
        EXPECT_EQ(lm_hw_gpio_read(device, 32, value), 1);
    }
}
