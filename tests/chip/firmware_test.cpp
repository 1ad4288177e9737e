/*
 * Checks the requests that the tool sends to the chip's firmware, and the functions for NVRAM,
 * device information and virtual functions that are built on them. Each test has its own bench
 * with a simulated board: fail() adds a fault, or narrows the faults to one request type, and
 * repair() removes them. Time is the bench's clock, so a test can measure how long the tool waits.
 * Several tests look beyond the returned status at the request window, the console or the memory,
 * to see what a request has left there.
 */
#include "adapter/chip.h"
#include "bench.h"
#include "chip/dev_info.h"
#include "chip/firmware/iov.h"
#include "chip/firmware/manuf.h"
#include "chip/firmware/requests.h"
#include <gtest/gtest.h>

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
        // The division keeps whole seconds: a refusal within the first second counts as 0, while a
        // missing answer uses up all five.
        EXPECT_EQ((bench.clock.now() - start) / 1'000'000'000, c.seconds);

        bench.board->repair();
        EXPECT_EQ(chip::ask(device, HWRM_FUNC_QCAPS, formats::bytes_of(request), formats::bytes_of(got)), chip::ok);
        // This byte shows that the response itself has arrived, not just the status.
        EXPECT_EQ(got.mac_address[0], 0x02);
    }
}

TEST(Firmware, AResponseMustHoldTheFieldsThatAreUsed) {
    Bench bench;
    lm_device& device = bench.device();
    ASSERT_EQ(lm_read_dev_info(device), 0);
    const chip::mac_address mac = device.mac_addr;
    bench.board->fail("length=9");
    // This limits the short response to one request type, so the other requests of
    // lm_read_dev_info still succeed. The address from the first read must survive.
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
    // The type 0x1234 has no name, so the message starts without one. A known request puts its
    // name in front, as HWRM_NVM_READ does further down.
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
    // The low half, 0xFFF2, is the type of the request; the high half is the completion ring, 0.
    EXPECT_EQ(first, 0x0000FFF2u);
}

TEST(Firmware, TheToolsRequestsShareOneSequenceThatBeginsOdd) {
    Bench bench;
    bench.device();
    // Sends a request through the given function and returns the sequence number that ask() has
    // put into the caller's header.
    const auto next = [](size_t function) {
        lm_device& device = *br_devices()[function]->device;
        hwrm_req_hdr_t request = {};
        chip::ask(device, HWRM_NVM_GET_DIR_INFO, formats::bytes_of(request));
        return request.seq_id;
    };
    // Even numbers go out through function 0 and odd ones through function 1, so two separate
    // counters would fail at once. The 16-bit number passes 0xFFFF and becomes 0, which ends the
    // loop.
    for (uint16_t last = next(0); last != 0;) {
        ++last;
        ASSERT_EQ(next(last % 2), last);
    }

    // The number after 0 need not be 1. It must be odd, and the other function must continue from
    // it.
    const uint16_t seeded = next(0);
    EXPECT_EQ(seeded % 2, 1);
    EXPECT_EQ(next(1), static_cast<uint16_t>(seeded + 1));
}

TEST(Firmware, ADmaTestIsNeverCutShort) {
    Bench bench;
    lm_device& device = bench.device();
    const std::vector<uint8_t> source(0x10004, 7);
    std::vector<uint8_t> copy(source.size());
    // 0x10004 doesn't fit in 16 bits. Cut to 4, the test would seem to succeed after copying four
    // bytes, so it must be refused. 0xFFFF is the longest length that fits.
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

    // The firmware hasn't responded, but it may still carry out the request. Until then, the memory for its response
    // and its data must stay allocated.
    std::array<uint64_t, 2> addresses = {};
    // The window still holds the request that got no answer. Its addresses must be read now,
    // because the next request overwrites them.
    device.pci_io.bar_read(0, hwrm_window + 8, 8, addresses[0]);
    device.pci_io.bar_read(0, hwrm_window + 16, 8, addresses[1]);
    for (const uint64_t address : addresses) EXPECT_FALSE(bench.memory.at(address, 1).empty());

    bench.board->repair(); // the firmware responds in the order of the requests
    // An answer to this later request implies that the earlier one is finished, so its two blocks
    // can be released.
    EXPECT_EQ(fw_dump(device, 0, 0, data), chip::ok);
    for (const uint64_t address : addresses) EXPECT_TRUE(bench.memory.at(address, 1).empty());
}

TEST(Firmware, GivesVirtualFunctionsTheirQueuesOnce) {
    Bench bench;
    lm_device& device = bench.device();
    EXPECT_EQ(hwrm_iov_enable(device, 2), 0); // the tool programs the chip itself
    // The sequence number hasn't moved, so no request was sent.
    EXPECT_EQ(device.hwrm.hwrm_seq, 0);

    hwrm_set_mode(device, 1);
    device.first_vf_id = 16;
    device.max_vfs = 4;
    bench.board->fail("error=4");
    EXPECT_EQ(hwrm_iov_enable(device, 9), 1);
    bench.board->repair();
    for (int i = 0; i < 2; ++i) EXPECT_EQ(hwrm_iov_enable(device, 9), 0);
    // One request was refused, then four went out: 9 is limited to max_vfs, 4, with one request
    // for each virtual function. The second successful call adds none, since the queues are
    // already given.
    EXPECT_EQ(device.hwrm.hwrm_seq, 1 + 4);

    hwrm_iov_disable(device);
    device.first_vf_id = 24; // belongs to another function
    EXPECT_EQ(hwrm_iov_enable(device, 1), 1);
    hwrm_set_mode(device, 0);
}

TEST(Nvram, TellsTheWholeLengthOfALongItem) {
    Bench bench;
    lm_device& device = bench.device();
    // This length needs more than 16 bits; cut to 16, it would read 0x2345.
    const std::vector<uint8_t> data(0x12345, 0x5A);
    chip::nvm_item item = {};
    item.dir_type = 70;
    item.item_length = 0x12345;
    ASSERT_EQ(fw_raw_pg(device, item, data), chip::ok);
    chip::nvm_found found = {};
    ASSERT_EQ(nvm_find_dir_entry(device, 0, 0, 70, 0, 0, 0, found), chip::ok);
    EXPECT_EQ(found.data_length, 0x12345u);

    std::vector<uint8_t> read(data.size());
    EXPECT_EQ(fw_dump(device, found.dir_idx, 0, read), chip::ok);
    EXPECT_EQ(read, data);
}

TEST(Nvram, GivesTheFlashTimeForWhatIsWritten) {
    Bench bench;
    lm_device& device = bench.device();
    // Without an answer, the time that passes is the timeout chosen for the write.
    bench.board->fail("silent");
    const uint32_t real = device.chip_id, fpga = 0x16F0F000;
    // The first element names its type, which lets the others be plain braces.
    for (const auto& [chip_id, bytes, seconds] :
         {std::tuple(real, 0x1000u, 50u), {real, 0x100000u, 100u}, {fpga, 0x1000u, 1000u}}) {
        device.chip_id = chip_id;
        const uint64_t start = bench.clock.now();
        EXPECT_EQ(fw_raw_pg(device, {.dir_type = 70}, std::vector<uint8_t>(bytes)), chip::no_answer);
        EXPECT_EQ((bench.clock.now() - start) / 1'000'000'000, seconds);
    }
}

TEST(Nvram, RefusesABlockThatIsTooBig) {
    Bench bench;
    EXPECT_EQ(fw_raw_write(bench.device(), 0, std::vector<uint8_t>(0x40001)), chip::no_memory);
    EXPECT_EQ(bench.console.written, "fw_raw_write: len too big (0x40001 > 0x40000)\n");
}

TEST(Nvram, TheFirmwareMayBeginALogBeforeTheDirectoryIsRead) {
    Bench bench;
    lm_device& device = bench.device();
    adapter::Chip& chip = bench.board->inside();
    nvm_dir_entry_t log = {.type = NVM_TYPE_MALOG};
    chip.firmware.observe([&](const adapter::Call& call) {
        if (call.type() != HWRM_NVM_GET_DIR_INFO) return;
        // With a new ordinal, each log is an entry of its own, so the directory grows while the
        // tool is still working with it.
        ++log.ordinal;
        chip.nvram.write_item(log, std::array<uint8_t, 16>{});
    });

    uint32_t count = 0, length = 0;
    ASSERT_EQ(nvm_get_dir_header(device, count, length), chip::ok);
    std::vector<uint8_t> entries(size_t{count} * length);
    EXPECT_EQ(nvm_get_dir_entries(device, entries), chip::ok);
    // The directory may have grown since the buffer was sized, so the comparison covers just the
    // part that the buffer can hold.
    EXPECT_TRUE(std::ranges::equal(entries, formats::bytes_of_row(chip.nvram.directory()).first(entries.size())));
    EXPECT_EQ(lm_read_dev_info(device), 0);
    EXPECT_EQ(device.manuf_valid, 0xF);
}

TEST(Manufacturing, DefaultsStandInForWhatTheNvramLacks) {
    Bench bench("skarrow");
    lm_device& device = bench.device();
    EXPECT_EQ(lm_read_dev_info(device), 0);
    EXPECT_EQ(device.manuf_valid, 0xF);
    EXPECT_TRUE(device.vpd_present);

    bench.board->fail("error=1");
    bench.board->fail("request=0xFFFD"); // the items can't be read
    EXPECT_EQ(lm_read_dev_info(device), 0);
    // The MAC address doesn't depend on these items, so its bit stays while the others are
    // dropped.
    EXPECT_EQ(device.manuf_valid, chip::mac_valid);
    EXPECT_EQ(chip::word(device.port_cfg, 160), 0x00360016u);

    bench.board->repair();
    // A good read in between sets the bits again. Otherwise the next check could pass on bits that
    // were cleared earlier.
    EXPECT_EQ(lm_read_dev_info(device), 0);
    bench.board->fail("error=1");
    bench.board->fail("request=0xFFFB"); // there is no directory any more
    EXPECT_EQ(lm_read_dev_info(device), 0);
    EXPECT_EQ(device.manuf_valid, chip::mac_valid);

    bench.board->repair();
    bench.board->fail("silent");
    EXPECT_EQ(lm_read_dev_info(device), 1);
    EXPECT_EQ(device.manuf_valid & chip::mac_valid, 0);
}

TEST(Manufacturing, ATavikMayKeepItsBoardWordInVariables) {
    Bench bench("tavik");
    lm_device& device = bench.device();
    chip::nvm_found shared = {};
    ASSERT_EQ(nvm_find_dir_entry(device, 0, 0, 40, 0, 0, 0, shared), chip::ok);
    // With this item erased, the board word has to be put together from the variables set below.
    ASSERT_EQ(nvm_dir_erase(device, shared.dir_idx), chip::ok);

    const uint8_t port_order = 5, swap = 1;
    ASSERT_EQ(nvm_setvar(device, 14, 8, 0, false, {&port_order, 1}), chip::ok);
    ASSERT_EQ(nvm_setvar(device, 13, 8, 0, false, {&swap, 1}), chip::ok);
    EXPECT_EQ(lm_read_dev_info(device), 0);
    // The order goes to bit 21 and the swap flag to bit 17: 0xA00000 | 0x20000 = 0xA20000.
    EXPECT_EQ(chip::word(device.shared_cfg, 132), 5u << 21 | 1u << 17);
    EXPECT_EQ(um_get_dev_info(device).port_map, 0xFFFF0123u);
}
