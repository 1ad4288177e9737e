#include "bench.h"
#include "device/access.h"
#include "device/device.h"
#include "formats/crc.h"
#include "formats/nvram/vpd.h"
#include "host/uart.h"
#include "nvram/duart_nvram.h"
#include "nvram/flash.h"
#include "nvram/items.h"
#include "nvram/manager.h"
#include "nvram/monitor.h"
#include "shell/tcl.h"
#include <gtest/gtest.h>
#include <numeric>

namespace {

using Bytes = std::vector<uint8_t>;

struct Manager : testing::Test {
    Bench bench;
    Manager() {
        bench.device();
        os_if_uart_open(port_min);
    }
    ~Manager() { os_if_uart_close(port_min); }

    static Bytes stored(uint32_t offset, size_t size) {
        Bytes data(size);
        EXPECT_EQ(nvm_raw_read(offset, data), 0);
        return data;
    }
    static Bytes counting(size_t size) {
        Bytes data(size);
        std::iota(data.begin(), data.end(), 1);
        return data;
    }
};

TEST_F(Manager, AllRoadsShowTheSameBytes) {
    const Bytes data = counting(264); // its last word starts a page
    ASSERT_EQ(dg_dev_duart_nvm_write(0x30FC, data), 0);
    EXPECT_EQ(stored(0x30FC, data.size()), data);

    Bytes by_controller(data.size()), by_flash(data.size());
    uint32_t word = 0;
    ASSERT_EQ(uart_flash_init(), 0);
    EXPECT_EQ(dg_dev_duart_nvm_read(0x30FC, by_controller) | uart_flash_read(0x30FC, by_flash), 0);
    EXPECT_EQ(by_controller, data);
    EXPECT_EQ(by_flash, data);
    EXPECT_EQ(common_nvm_read_nvram(0x30FC, {&word, 1}), 0);
    EXPECT_EQ(word, 0x01020304u);
}

TEST_F(Manager, ControllerIsGivenBackAfterAFailure) {
    const Bytes data = counting(8);
    EXPECT_EQ(dg_dev_duart_nvm_write(254, data), 1);
    EXPECT_EQ(dg_dev_duart_nvm_write(0xFFFFFFFC, data), 1);

    bench.board->fail("readonly");
    EXPECT_EQ(dg_dev_duart_nvm_write(0x3000, data), 18);
    uint32_t lock = 1, enabled = 1;
    dg_reg_read(0x86420, &lock);
    dg_reg_read(0x86424, &enabled);
    EXPECT_EQ(lock | enabled, 0u);

    bench.board->repair();
    bench.board->fail("stuck=0x86420:0x200");
    EXPECT_EQ(dg_dev_duart_nvm_write(0x3000, data), 18);
}

TEST_F(Manager, AControllerInAutoModeIsToldThePartsCommands) {
    constexpr uint32_t commands = 0x86418, configuration = 0x8642C, straps = 0x86430;
    constexpr struct {
        uint32_t strap, configuration;
        const char* revision;
        uint32_t commands_after, configuration_after;
    } cases[] = {{7, 0x40D, "B0", 0xFFFFBFFF, 0x40D},
                 {8, 0x405, "B0", 0xFFFF40FF, 0x405},
                 {8, 0x40D, "A1", 0xFF5740FF, 0x40D},
                 {8, 0x40D, "B0", 0xFFD740FF, 0x00D}};

    for (const auto& it : cases) {
        shell::set(shell::interpreter(), "::current", "CHIP_REV", it.revision);
        dg_reg_write(straps, it.strap);
        dg_reg_write(configuration, it.configuration);
        dg_reg_write(commands, 0xFFFFBFFF);
        ASSERT_EQ(common_nvm_write_nvram(0x3000, std::array{1U}), 0);

        uint32_t told = 0, configured = 0;
        dg_reg_read(commands, &told);
        dg_reg_read(configuration, &configured);
        EXPECT_EQ(std::pair(told, configured), std::pair(it.commands_after, it.configuration_after));
    }
}

TEST_F(Manager, FlashItemIsFoundByOrdinalAndKeepsItsRoom) {
    const Bytes data = counting(100);
    ASSERT_EQ(uart_flash_init(), 0);
    EXPECT_NE(uart_flash_write_item(56, 0, data), 0);
    EXPECT_NE(uart_flash_write_item(NVM_TYPE_PCFG, 1, counting(4097)), 0);
    ASSERT_EQ(uart_flash_write_item(NVM_TYPE_PCFG, 1, data), 0);

    formats::directory entries;
    ASSERT_EQ(nvm_fetch_dir_entries(entries), 0);
    const nvm_dir_entry_t& entry = *formats::find_entry(entries, NVM_TYPE_PCFG, 1);
    EXPECT_EQ(stored(entry.offset, entry.data_length), data);
    EXPECT_EQ(entry.checksum, formats::crc32(data));
}

TEST_F(Manager, FlashModeLeavesNothingOfTheOneBefore) {
    struct {
        uint32_t read, program, control, opcodes, modes;
    } const cases[] = {{5, 3, 0, 0xEB320007, 0x90000000}, {0, 0, 0, 0x0302000B, 0},
                       {1, 0, 1 << 23, 0x0B020007, 0},    {3, 0, 0, 0x6B020007, 1 << 30},
                       {4, 0, 1 << 24, 0xBB020007, 0},    {2, 0, 1 << 25, 0x3B020007, 0}};
    ASSERT_EQ(uart_flash_init(), 0);
    for (const auto& c : cases) {
        ASSERT_EQ(uart_flash_configure(c.read, c.program), 0);
        nvram::monitor line(0xB0011800);
        EXPECT_EQ(std::tuple(line.read(4), line.read(8), line.read(12)), std::tuple(c.control, c.opcodes, c.modes));
    }
    EXPECT_NE(uart_flash_configure(2, 1), 0);
    EXPECT_NE(uart_flash_configure(6, 0), 0);
}

TEST_F(Manager, FlashErasesTheBlockOfAnOffset) {
    Bytes expected = stored(0x7000, 0xA000);
    std::fill_n(&expected[0x1000], 0x8000, 0xFF);
    ASSERT_EQ(uart_flash_init(), 0);
    EXPECT_NE(uart_flash_erase(0, 0x407000), 0);
    EXPECT_EQ(uart_flash_erase(1, 0x9004), 0);
    EXPECT_EQ(stored(0x7000, 0xA000), expected);
}

TEST_F(Manager, ImageGetsItsPaddingAndCrc) {
    uint32_t written = 0;
    ASSERT_EQ(common_nvm_nvm_write(counting(5), 0x3000, nvm_append_crc | nvm_spare_bytes, &written), 0);
    EXPECT_EQ(written, 20u);
    EXPECT_EQ(stored(0x3000, 8), (Bytes{4, 3, 2, 1, 0, 0, 0, 5}));
    EXPECT_TRUE(formats::is_sealed(stored(0x3000, 20)));
}

TEST_F(Manager, WholeImageSealsItsRegionsAndKeepsTheSerialNumber) {
    vpd_info_t old_vpd, new_vpd = {"Name", "PN1", "EC1", "SN1", "7d5a"}, now;
    std::string complaints;
    ASSERT_TRUE(dg_parse_vpd(old_vpd, formats::swapped_words(stored(vpd_block_offset, vpd_block_size)), complaints));
    Bytes image = counting(3200);
    std::ranges::copy(formats::swapped_words(dg_vpd_build_image(new_vpd)), &image[vpd_block_offset]);

    ASSERT_EQ(common_nvm_nvm_write(image, 0, nvm_swap | nvm_seal_regions | nvm_keep_sn), 0);
    for (const auto& [offset, length] : {std::pair{256u, 848u}, {2024u, 848u}, {1104u, 240u}, {2872u, 240u}})
        EXPECT_TRUE(formats::is_sealed(stored(offset, length))) << offset;
    ASSERT_TRUE(dg_parse_vpd(now, formats::swapped_words(stored(vpd_block_offset, vpd_block_size)), complaints));
    EXPECT_EQ(now.serial_number + now.ec_number, old_vpd.serial_number + "EC1");
}

TEST_F(Manager, ADamagedVpdBlockLendsAnImageNoSerialNumber) {
    vpd_info_t vpd = {"Name", "PN1", "EC1", "SN1", "7d5a"}, now;
    Bytes image = counting(1600);
    std::ranges::copy(formats::swapped_words(dg_vpd_build_image(vpd)), &image[vpd_block_offset]);
    ASSERT_EQ(nvram::write_raw(vpd_block_offset + 6, counting(1)), 0);

    EXPECT_EQ(common_nvm_nvm_write(std::span(image).first(1400), 0, nvm_swap | nvm_keep_sn), -1); // half a block
    ASSERT_EQ(common_nvm_nvm_write(image, 0, nvm_swap | nvm_keep_sn), 0);
    std::string complaints;
    ASSERT_TRUE(dg_parse_vpd(now, formats::swapped_words(stored(vpd_block_offset, vpd_block_size)), complaints));
    EXPECT_EQ(now.serial_number, "SN1");
}

TEST_F(Manager, LegacyDirectoryHasSixteenEntries) {
    const uint32_t words[] = {0x11, 0xB1800107, 0x22};
    ASSERT_EQ(common_nvm_write_nvram(20 + 12 * 15, words), 0);

    nvm_legacy_entry_t entry;
    ASSERT_EQ(common_nvm_nvm_get_dir_info(15, entry), 0);
    EXPECT_EQ(std::tuple(entry.first_word, entry.offset, entry.length, entry.type, entry.area),
              std::tuple(0x11u, 0x22u, 0x104u, 0xB0800003u, 0x01000000u));
    EXPECT_EQ(common_nvm_nvm_get_dir_info(16, entry), -6);
}

TEST_F(Manager, LegacyOptionsLieByFunction) {
    struct {
        const char* function;
        uint32_t byte, offset;
    } const cases[] = {{"0", 20, 260},   {"1", 20, 2028},  {"1", 60, 2468}, {"1", 463, 2875},
                       {"0", 464, 1108}, {"1", 464, 2992}, {"0", 600, 0}};
    shell::set(shell::interpreter(), "::current", "IS_SPECIAL_NVM_MODE", "1");
    for (const auto& c : cases) {
        uint32_t offset = 1;
        shell::set(shell::interpreter(), "::current", "SPECIAL_NVM_MODE_FUNC_NUM", c.function);
        EXPECT_EQ(common_nvm_get_offset(c.byte * 8, offset), c.offset ? 0 : -1);
        EXPECT_EQ(offset, c.offset);
    }
    shell::set(shell::interpreter(), "::current", "IS_SPECIAL_NVM_MODE", "0");
}

}
