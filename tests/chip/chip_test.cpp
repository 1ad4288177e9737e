#include "bench.h"
#include "chip/chip_id.h"
#include "chip/dev_info.h"
#include "chip/duart.h"
#include "chip/firmware/iov.h"
#include "chip/firmware/manuf.h"
#include "chip/firmware/requests.h"
#include "chip/gpio.h"
#include "host/time.h"
#include "host/uart.h"
#include <gtest/gtest.h>

TEST(ChipId, TellsChipsAndPlatformsApart) {
    struct {
        uint32_t release, number, revision, metal, chip_id;
        int cfg_id;
        uint32_t flags;
    } const cases[] = {
        {0, 0x16D7, 1, 2, 0x16D71020, 3, 0x40},           // Nimbra B, B2
        {0, 0x16C9, 1, 0, 0x16C91000, 0, 0x460},          // Nimbra A
        {0, 0x16F0, 1, 0, 0x16F01000, 5, 0x960},          // Skarrow
        {0, 0xD730, 0, 7, 0xD7300000, 5, 0x160},          // has no metal revision
        {0, 0x1752, 0, 0, 0x17520000, 7, 0x3060},         // Tavik
        {0, 0x1753, 0, 0, 0x17530000, 0, 0x40},           // of no family
        {0x20040004, 0x16C9, 1, 0, 0x16C9C000, 0, 0x420}, // emulations
        {0x20040005, 0x16F0, 1, 0, 0x16F0E000, 4, 0x120},
        {0x20050009, 0x1760, 0, 0, 0x1760E000, 1, 0x9020},
        {0x10050009, 0x1760, 0, 0, 0x1760F000, 12, 0x9020}, // FPGAs
        {0x10050008, 0x1720, 0, 0, 0x1720F000, 8, 0x1020},
        {0x10030005, 0x16C9, 0, 0, 0x16C9F000, 2, 0x80},
        {0x30050008, 0x1720, 1, 1, 0x17200000, 0, 0}, // a platform that the tool doesn't know
    };
    Bench bench;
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
    device.mac_addr = {0x03, 1, 2, 3, 4, 5}; // a group's
    chip::validate_params(device);
    EXPECT_EQ(settings.rx_padding, 0u);
    EXPECT_EQ(settings.rx_desc_cnt[0], 300);
    EXPECT_EQ(device.mac_addr, device.perm_mac);
}

TEST(Registers, AreFoundWhereverTheWindowStands) {
    for (const char* board : {"nimbra", "quillet"}) { // their window registers stand at different places
        Bench bench(board);
        lm_device& device = bench.device();
        lm_reg_wr(device, 0x2004, 0x12345678);
        device.pci_io.bar_write(0, 0x400, 4, 0x260000); // somebody else moves the window
        device.pci_io.bar_write(0, 0x404, 4, 0x260000);
        EXPECT_EQ(lm_reg_rd(device, 0x2004), 0x12345678u) << board;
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

    bench.board->fail("dead=0"); // no answer isn't a bit that is set
    EXPECT_FALSE(chip::poll(device, address, 1, 1, {7, 1000}));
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

TEST(Firmware, FailuresAreToldAndLeaveTheChannelUsable) {
    struct {
        const char* fault;
        chip::status status;
        uint64_t seconds;
    } const cases[] = {
        {"silent", chip::no_answer, 5}, {"invalid", chip::no_answer, 5},   {"error=2", chip::refused, 0},
        {"sequence", chip::refused, 0}, {"length=9000", chip::refused, 0}, {"length=3", chip::refused, 0},
        {"dead=0", chip::bar_write, 0},
    };
    Bench bench;
    lm_device& device = bench.device();
    for (const auto& c : cases) {
        SCOPED_TRACE(c.fault);
        hwrm_func_qcaps_input request = {};
        hwrm_func_qcaps_output got;
        const uint64_t start = bench.clock.now();
        ASSERT_TRUE(bench.board->fail(c.fault));
        EXPECT_EQ(chip::ask(device, HWRM_FUNC_QCAPS, formats::bytes_of(request), formats::bytes_of(got)), c.status);
        EXPECT_EQ((bench.clock.now() - start) / 1'000'000'000, c.seconds);

        bench.board->repair();
        EXPECT_EQ(chip::ask(device, HWRM_FUNC_QCAPS, formats::bytes_of(request), formats::bytes_of(got)), chip::ok);
        EXPECT_EQ(got.mac_address[0], 0x02);
    }
}

TEST(Firmware, AResponseMustHoldTheFieldsThatAreUsed) {
    Bench bench;
    lm_device& device = bench.device();
    ASSERT_EQ(lm_read_dev_info(device), 0);
    const chip::mac_address mac = device.mac_addr;
    bench.board->fail("length=9");
    bench.board->fail("request=0x15");
    EXPECT_EQ(lm_read_dev_info(device), 0);
    EXPECT_EQ(device.mac_addr, mac);

    bench.board->repair();
    bench.board->fail("length=9"); // the byte before the valid one is 1, the major version
    chip::fw_version version = {};
    EXPECT_EQ(fw_get_hwrm_version(device, version), chip::refused);
}

TEST(Firmware, TellsOfAnyRequestThatIsNotAnswered) {
    Bench bench;
    lm_device& device = bench.device();
    bench.board->fail("silent");
    hwrm_req_hdr_t request = {};
    EXPECT_EQ(chip::send(device, 0x1234, formats::bytes_of(request)), chip::no_answer);
    EXPECT_EQ(bench.console.written, "HWRM timeout (200/200)\n");
}

TEST(Firmware, VariablesAreAskedForWithCompletionRingZero) {
    Bench bench;
    lm_device& device = bench.device();
    uint8_t value = 1;
    ASSERT_EQ(nvm_setvar(device, 14, 8, 0, false, {&value, 1}), chip::ok);
    uint64_t first = 0;
    device.pci_io.bar_read(0, hwrm_window, 4, first);
    EXPECT_EQ(first, 0x0000FFF2u);
}

TEST(Firmware, TheToolsRequestsShareOneSequenceThatBeginsOdd) {
    Bench bench;
    bench.device();
    const auto next = [](size_t function) {
        lm_device& device = *br_devices()[function]->device;
        hwrm_req_hdr_t request = {};
        chip::ask(device, HWRM_NVM_GET_DIR_INFO, formats::bytes_of(request));
        return request.seq_id;
    };
    for (uint16_t last = next(0); last != 0;) {
        ++last;
        ASSERT_EQ(next(last % 2), last);
    }

    const uint16_t seeded = next(0);
    EXPECT_EQ(seeded % 2, 1);
    EXPECT_EQ(next(1), static_cast<uint16_t>(seeded + 1));
}

TEST(Firmware, ADmaTestIsNeverCutShort) {
    Bench bench;
    lm_device& device = bench.device();
    const std::vector<uint8_t> source(0x10004, 7);
    std::vector<uint8_t> copy(source.size());
    EXPECT_EQ(run_hdma_test(device, {}, source, copy), chip::refused);
    EXPECT_EQ(run_hdma_test(device, {}, source, std::span(copy).first(0xFFFF)), chip::ok);
    EXPECT_EQ(copy[0xFFFE], 7);
}

TEST(Firmware, KeepsMemoryThatALateAnswerMayReach) {
    Bench bench;
    lm_device& device = bench.device();
    bench.board->fail("silent");
    std::array<uint8_t, 64> data;
    EXPECT_EQ(fw_dump(device, 0, 0, data), chip::no_answer);
    EXPECT_EQ(bench.console.written, "HWRM_NVM_READ: HWRM timeout (200/200)\n");

    // The request still stands in the window: its answer and its data must find blocks of their own.
    std::array<uint64_t, 2> addresses = {};
    device.pci_io.bar_read(0, hwrm_window + 8, 8, addresses[0]);
    device.pci_io.bar_read(0, hwrm_window + 16, 8, addresses[1]);
    for (const uint64_t address : addresses) EXPECT_FALSE(bench.memory.at(address, 1).empty());
}

TEST(Firmware, GivesVirtualFunctionsTheirQueuesOnce) {
    Bench bench;
    lm_device& device = bench.device();
    EXPECT_EQ(hwrm_iov_enable(device, 2), 0); // the tool programs the chip itself
    EXPECT_EQ(device.hwrm.hwrm_seq, 0);

    hwrm_set_mode(device, 1);
    device.first_vf_id = 16;
    device.max_vfs = 4;
    bench.board->fail("error=4");
    EXPECT_EQ(hwrm_iov_enable(device, 9), 1);
    bench.board->repair();
    for (int i = 0; i < 2; ++i) EXPECT_EQ(hwrm_iov_enable(device, 9), 0);
    EXPECT_EQ(device.hwrm.hwrm_seq, 1 + 4);

    hwrm_iov_disable(device);
    device.first_vf_id = 24; // another function's
    EXPECT_EQ(hwrm_iov_enable(device, 1), 1);
    hwrm_set_mode(device, 0);
}

TEST(Gpio, DrivesAndReadsOnePin) {
    constexpr uint32_t enable = 0x4010024, is_input = 0x3040040, level = 0x3040044, high = 0x3040048, low = 0x304004C;
    for (const char* board : {"nimbra", "tavik"}) {
        SCOPED_TRACE(board);
        Bench bench(board);
        lm_device& device = bench.device();
        lm_reg_wr(device, enable, 1);
        lm_reg_wr(device, is_input, 0x31);
        EXPECT_EQ(lm_hw_gpio_write(device, 5, 2), 0);
        EXPECT_EQ(lm_hw_gpio_write(device, 4, 0), 0);
        EXPECT_EQ(lm_reg_rd(device, high), 0x20u);
        EXPECT_EQ(lm_reg_rd(device, low), 0x10u);
        EXPECT_EQ(lm_reg_rd(device, is_input), 1u);
        EXPECT_EQ(lm_reg_rd(device, enable), lm_is_tavik(device) ? 1u : 0x31u);

        lm_reg_wr(device, level, 0x80000000);
        uint32_t value = 0;
        EXPECT_EQ(lm_hw_gpio_read(device, 31, value), 0);
        EXPECT_EQ(value, 1u);
        EXPECT_EQ(lm_reg_rd(device, is_input), 0x80000001u);
        EXPECT_EQ(lm_hw_gpio_read(device, 32, value), 1);
    }
}

TEST(Nvram, TellsTheWholeLengthOfALongItem) {
    Bench bench;
    lm_device& device = bench.device();
    const std::vector<uint8_t> data(0x12345, 0x5A);
    ASSERT_EQ(fw_raw_pg(device,
                        {.dir_type = 70,
                         .dir_ordinal = 0,
                         .dir_ext = 0,
                         .dir_attr = 0,
                         .option = 0,
                         .flags = 0,
                         .item_length = 0x12345},
                        data),
              chip::ok);
    chip::nvm_found found = {};
    ASSERT_EQ(nvm_find_dir_entry(device, 0, 0, 70, 0, 0, 0, found), chip::ok);
    EXPECT_EQ(found.data_length, 0x12345u);

    std::vector<uint8_t> read(data.size());
    EXPECT_EQ(fw_dump(device, found.dir_idx, 0, read), chip::ok);
    EXPECT_EQ(read, data);
}

TEST(Nvram, RefusesABlockThatIsTooBig) {
    Bench bench;
    EXPECT_EQ(fw_raw_write(bench.device(), 0, std::vector<uint8_t>(0x40001)), chip::no_memory);
    EXPECT_EQ(bench.console.written, "fw_raw_write: len too big (0x40001 > 0x40000)\n");
}

TEST(Manufacturing, DefaultsStandInForWhatTheNvramLacks) {
    Bench bench("skarrow");
    lm_device& device = bench.device();
    EXPECT_EQ(lm_read_dev_info(device), 0);
    EXPECT_EQ(device.manuf_valid, 7);
    EXPECT_TRUE(device.vpd_present);

    bench.board->fail("error=1");
    bench.board->fail("request=0xFFFD"); // the items can't be read
    EXPECT_EQ(lm_read_dev_info(device), 0);
    EXPECT_EQ(device.manuf_valid, 0);
    EXPECT_EQ(chip::word(device.port_cfg, 160), 0x00360016u);

    bench.board->repair();
    EXPECT_EQ(lm_read_dev_info(device), 0);
    bench.board->fail("error=1");
    bench.board->fail("request=0xFFFB"); // there is no directory any more
    EXPECT_EQ(lm_read_dev_info(device), 0);
    EXPECT_EQ(device.manuf_valid, 0);

    bench.board->repair();
    bench.board->fail("silent");
    EXPECT_EQ(lm_read_dev_info(device), 1);
}

TEST(Manufacturing, ATavikMayKeepItsBoardWordInVariables) {
    Bench bench("tavik");
    lm_device& device = bench.device();
    chip::nvm_found shared = {};
    ASSERT_EQ(nvm_find_dir_entry(device, 0, 0, 40, 0, 0, 0, shared), chip::ok);
    ASSERT_EQ(nvm_dir_erase(device, shared.dir_idx), chip::ok);

    const uint8_t port_order = 5, swap = 1;
    ASSERT_EQ(nvm_setvar(device, 14, 8, 0, false, {&port_order, 1}), chip::ok);
    ASSERT_EQ(nvm_setvar(device, 13, 8, 0, false, {&swap, 1}), chip::ok);
    EXPECT_EQ(lm_read_dev_info(device), 0);
    EXPECT_EQ(chip::word(device.shared_cfg, 132), 5u << 21 | 1u << 17);
    EXPECT_EQ(um_get_dev_info(device).port_map, 0xFFFF0123u);
}

namespace {

// A monitor that says the same to every command, after its echo.
struct Monitor : platform::SerialPort {
    std::string answer, waiting;
    bool echoes = true;

    uint32_t baud() const override { return 115200; }
    size_t write(std::span<const uint8_t> bytes) override {
        if (echoes) waiting.append(bytes.begin(), bytes.end());
        waiting += answer;
        return bytes.size();
    }
    size_t read(std::span<uint8_t> bytes) override {
        const size_t count = std::min(bytes.size(), waiting.size());
        std::copy_n(waiting.begin(), count, bytes.begin());
        waiting.erase(0, count);
        return count;
    }
};

// A function of the board with signals at its interrupt status, where the simulated one has none.
struct Signalling : platform::PciFunction {
    platform::PciFunction& real;
    uint64_t status_at, signals;

    Signalling(platform::PciFunction& io, uint64_t at, uint64_t bits) : real(io), status_at(at), signals(bits) {}
    platform::Location location() const override { return real.location(); }
    int config_read(uint32_t at, int width, uint32_t& value) override { return real.config_read(at, width, value); }
    int config_write(uint32_t at, int width, uint32_t value) override { return real.config_write(at, width, value); }
    int bar_read(int bar, uint64_t at, int width, uint64_t& value) override {
        if (at != status_at) return real.bar_read(bar, at, width, value);
        value = signals;
        return 0;
    }
    int bar_write(int bar, uint64_t at, int width, uint64_t value) override {
        return real.bar_write(bar, at, width, value);
    }
};

}

TEST(DebugUart, ReadsWhatTheMonitorMeans) {
    struct {
        const char* answer;
        int status;
        uint32_t value;
    } const cases[] = {
        {"\r\n1a2b\r\n>", 0, 0x1A2B},
        {">\r\n5>", 0, 5},
        {"?", 1, 0},
        {"\r\n12", 1, 0},
        {"\r\nxyz>", 1, 0},
        {"123456789>", 1, 0},
        {"00000000000000000000000000000000>", 1, 0},
    };
    Bench bench("none");
    bench.host.serial.resize(2);
    auto* const monitor = new Monitor;
    bench.host.serial[1].reset(monitor);
    ASSERT_EQ(os_if_uart_open(1), 0);
    for (const auto& c : cases) {
        monitor->waiting.clear();
        monitor->answer = c.answer;
        uint32_t value = 0;
        EXPECT_EQ(dg_os_duart_read_raw(1, 0xB1000000, &value), c.status) << c.answer;
        EXPECT_EQ(value, c.value) << c.answer;
    }

    monitor->waiting = ">"; // of an earlier command
    monitor->answer = "\r\n>";
    EXPECT_EQ(dg_os_duart_write_raw(1, 0xB1000000, 1), 0);
    monitor->answer = "?";
    EXPECT_EQ(dg_os_duart_write_raw(1, 0, 1), 1);
    monitor->answer = ""; // it hangs
    EXPECT_EQ(dg_os_duart_write_raw(1, 0, 1), 1);
    os_if_uart_close(1);
}

TEST(Interrupts, ReachTheDriverWhileTheyAreOn) {
    static int served;
    served = 0;
    Bench bench;
    bench.device();
    lm_device& device = *br_devices()[1]->device; // the second function: its data differs from the first one's
    device.settings.cag_ring_cnt = {1, 3, 1};
    device.intr.service = [](lm_device&) { ++served; };
    const auto served_after = [&](uint32_t vector) {
        served = 0;
        adapter::raise_vector(device.pci_io, vector);
        os_if_udelay(300);
        return served;
    };

    um_intr_enable(device, true);
    um_attach_timer(device);
    um_attach_timer(device);
    EXPECT_EQ(um_set_intr(device, 2), -1);
    EXPECT_EQ(um_set_intr(device, 2), -1);
    EXPECT_EQ(served_after(0), 0);

    ASSERT_EQ(um_set_intr(device, 1), 0);
    EXPECT_EQ(served_after(0), 3); // each once at first: work may have waited
    EXPECT_EQ(served_after(0), 1);
    EXPECT_EQ(served_after(2), 1);
    EXPECT_EQ(served_after(3), 0); // no ring has it

    EXPECT_EQ(um_set_intr(device, 0), 0);
    EXPECT_EQ(served_after(0), 0);
    device.pci_io.config_write(0xA0, 4, 0x80000000);
    uint64_t address = 0;
    device.pci_io.bar_read(2, 0, 8, address);
    adapter::raise_vector(device.pci_io, 0);
    EXPECT_EQ(bench.memory.at(address, 1)[0], 0); // it is masked too

    EXPECT_EQ(um_detach_timer(device), 0);
    EXPECT_EQ(um_detach_timer(device), -1);
}

TEST(Interrupts, APlaceholderCountsSignalsAndCopiesTheirRegisters) {
    Bench bench;
    bench.device();
    Signalling io(br_devices()[1]->device->pci_io, 0x443030, 0b101);
    lm_device device(io);
    lm_reg_wr(device, 0x108300, 0xA0);
    lm_reg_wr(device, 0x108204, 0xA2);

    EXPECT_EQ(um_detach_dummy_intr(device), -1);
    um_attach_dummy_intr(device, 0);
    os_if_udelay(100);
    EXPECT_EQ(device.intr.intr_cnt, 2u);
    EXPECT_EQ(lm_reg_rd(device, 0x108314), 0u);

    device.irq = 5;
    um_attach_dummy_intr(device, 1);
    os_if_udelay(100);
    EXPECT_EQ(device.intr.intr_cnt, 4u);
    EXPECT_EQ(lm_reg_rd(device, 0x108314), 0xA0u);
    EXPECT_EQ(lm_reg_rd(device, 0x108284), 0xA2u);
    EXPECT_EQ(um_detach_dummy_intr(device), 0);
    os_if_udelay(100);
    EXPECT_EQ(device.intr.intr_cnt, 4u);
}

TEST(Interrupts, LeaveNothingBehindWhenTheDeviceGoes) {
    Bench bench;
    lm_device& device = bench.device();
    platform::PciFunction& io = device.pci_io;
    um_attach_timer(device);
    um_attach_dummy_intr(device, 0);
    ASSERT_EQ(um_set_intr(device, 1), 0);
    uint64_t address = 0;
    io.bar_read(2, 0, 8, address);
    dg_cleanup();

    EXPECT_TRUE(bench.memory.at(address, 1).empty());
    uint32_t control = 0;
    io.config_read(0xA0, 4, control);
    EXPECT_EQ(control >> 31, 0u);
    os_if_udelay(100); // a handler left behind would look for the device
}
