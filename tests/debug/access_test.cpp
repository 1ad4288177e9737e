#include "adapter/chip.h"
#include "adapter/parts/tcams.h"
#include "bench.h"
#include "debug/anchors.h"
#include "debug/commands/rodod.h"
#include "debug/memory/access.h"
#include "debug/memory/mailbox.h"
#include "debug/memory/requests.h"
#include "debug/names.h"
#include "debug/sections/sections.h"
#include "debug/text.h"
#include "device/access.h"
#include "host/uart.h"
#include <gtest/gtest.h>
#include <numeric>
#include <ranges>

namespace {

using debug::dwords;
using debug::view;

// A simulated board. The debug commands have already identified its chip.
struct Target : Bench {
    explicit Target(std::string_view words = "") : Bench(words) {
        device();
        debug::on_chip(shell::interpreter(), [] { return TCL_OK; });
        console.written.clear();
    }
};

constexpr uint32_t no_window = 0x60204000;

TEST(Views, TranslateByTheFirstWindowThatFits) {
    constexpr std::nullopt_t none = std::nullopt;
    struct {
        view from;
        uint32_t address;
        std::optional<uint32_t> rodod, host;
    } const cases[] = {
        {view::rodod, 0x00100010, 0x60100010, 0x03100010},
        {view::rodod, 0x00180000, 0x00180000, none},
        {view::rodod, 0xB0011FB0, 0xB0011FB0, 0x03040800},
        {view::ape, 0x00100000, 0x61000000, 0x03300000},
        {view::ape, 0x60240400, 0x61127000, 0x03427000},
        {view::ape, 0x60240C00, 0x61128000, 0x03426C00},
        {view::tang, 0x60240C00, 0x61228000, none},
        {view::kong, 0x00000010, 0x61400010, 0x03800010},
        {view::bono, 0x00040000, none, none},
        {view::primate, 0x57000000, 0x57000000, 0xD7000000},
        {view::srt, 0x00100000, none, none},
        {view::host, 0x00001000, 0xB1001000, 0x00001000},
        {view::host, 0x06000000, none, 0x06000000},
    };
    Target target;
    for (const auto& c : cases) {
        EXPECT_EQ(cdbg_view_to_rodod(c.address, c.from), c.rodod) << std::hex << c.address;
        EXPECT_EQ(cdbg_view_to_host(c.address, c.from), c.host) << std::hex << c.address;
    }
    for (const char* text : {"bono:00040000 no rodod view!!!\n", "view=6:00100000 no host view!!!\n"})
        EXPECT_NE(target.console.written.find(text), std::string::npos) << text;
}

TEST(Roads, WindowRequestUartAndMailboxShowTheSameBytes) {
    for (const char* board : {"nimbra", "skarrow", "tavik", "quillet"}) {
        Target target(board);
        os_if_uart_open(port_min);
        for (const uint32_t address : {0x00150000u, 0x61020000u}) {
            debug::store(debug::firmware_view(), address, address + 1);
            uint32_t by_request = 0, by_uart = 0, by_mailbox = 0;
            EXPECT_EQ(debug::request_read(address, {&by_request, 1}), 0);
            EXPECT_EQ(dg_reg_read_raw(address, &by_uart), 0);
            EXPECT_EQ(fw_mem_op_checked(mem_op::read, address, 4, 4, formats::bytes_of(by_mailbox), false), 0);
            EXPECT_EQ((dwords{by_request, by_uart, by_mailbox, debug::rodod::fetch(address)}), dwords(4, address + 1))
                << board;
        }
        os_if_uart_close(port_min);
    }
}

TEST(Roads, TheProcessorsAddressesLeadToTheHostsRegisters) {
    const std::pair<uint32_t, uint32_t> cases[] = {
        {0x00150000, 0x03150000}, {0x61020000, 0x03320000}, {0x613FFFF8, 0x036FFFF8}, {0x61400000, 0x03800000}};
    Target target;
    for (const auto& [address, for_host] : cases) {
        const dwords data = {address, ~address};
        EXPECT_EQ(rodod_mem_write(address, data), 0);
        EXPECT_EQ(debug::fetch(view::host, for_host, 2), data);
        EXPECT_EQ(debug::rodod::fetch(address + 4), ~address);
    }
    EXPECT_EQ(rodod_mem_write(0x000FFFFC, dwords{1, 2}), 1);
    EXPECT_EQ(debug::rodod::fetch(0x00100000), 0u); // nothing was written after the first failure
}

TEST(Requests, GoInPiecesAndGiveTheirMemoryBack) {
    Target target;
    const size_t held = target.memory.blocks_taken();
    dwords data(300);
    std::iota(data.begin(), data.end(), 1);

    const uint64_t start = target.board->requests();
    EXPECT_EQ(hwrm_dbg_write_direct(no_window, view::rodod, data), 0);
    EXPECT_EQ(target.board->requests() - start, 38);
    EXPECT_EQ(debug::fetch(view::rodod, no_window, 300), data);
    EXPECT_EQ(target.board->requests() - start, 40);
    EXPECT_EQ(target.board->inside().processor.stored(no_window + 299 * 4), 300);
    EXPECT_EQ(target.memory.blocks_taken(), held);
}

TEST(Requests, AFailureIsToldAndTheNextOneWorks) {
    struct {
        const char *fault, *message;
        size_t kept; // 1 if a late response may still be written into this buffer
    } const cases[] = {{"error=3", ", addr=60204000, len32=2) err 3\n", 0},
                       {"silent", ", addr=60204000, len32=2) timeout\n", 1},
                       {"tardy", "timeout\n", 1},
                       {"invalid", "timeout\n", 1},
                       {"sequence", "timeout\n", 1},
                       {"dead=2", "Err: i=2 status=ffffffff\n", 0}};
    for (const auto& c : cases) {
        Target target;
        const size_t held = target.memory.blocks_taken();
        target.board->fail(c.fault);
        EXPECT_THROW(debug::fetch(view::rodod, no_window, 2), debug::failure) << c.fault;
        EXPECT_TRUE(target.console.written.ends_with(c.message)) << target.console.written;
        EXPECT_EQ(target.memory.blocks_taken() - held, c.kept) << c.fault;

        target.board->repair();
        EXPECT_NO_THROW(debug::fetch(view::rodod, no_window));
    }
}

TEST(Requests, ALateAnswerDoesNotPassForTheNextOne) {
    Target target;
    debug::store(view::rodod, no_window, {1, 2});
    target.board->fail("tardy");
    EXPECT_THROW(debug::fetch(view::rodod, no_window), debug::failure);
    // While this read waits for its response, the late response to the first read arrives. The tool mustn't take it for
    // the response to this read.
    EXPECT_THROW(debug::fetch(view::rodod, no_window + 4), debug::failure);
    EXPECT_THROW(debug::store(view::rodod, no_window, 3), debug::failure);

    target.board->repair();
    EXPECT_EQ(debug::fetch(view::rodod, no_window, 2), (dwords{3, 2}));
}

TEST(IndirectTables, ShowTheSameEntriesByWindowAndByRequest) {
    for (const char* board : {"nimbra", "tavik"}) {
        Target target(board);
        adapter::Table& table = target.board->inside().own<adapter::Tcams>().ipv6_prefix[0];
        dwords expected; // for each entry, a row with its data and one with its mask
        for (uint32_t entry = 2; entry < 37; ++entry) {
            table.entry(entry) = {{entry, 1, 2}, {3, 4, ~entry}};
            expected.insert(expected.end(), {entry, 1, 2, 0, 3, 4, ~entry, 0});
        }
        dwords by_request(expected.size());
        EXPECT_EQ(debug::request_entries(CFA_RX_IPV6_SUBNET_TCAM, 4, 4, by_request), 0);
        EXPECT_EQ(by_request, expected) << board;
        EXPECT_EQ(debug::fetch_entries(CFA_RX_IPV6_SUBNET_TCAM, 4, 70), expected) << board;
    }
    Target tavik("tavik");
    EXPECT_THROW(debug::fetch_entries(CFA_TX_SRC_PROPERTIES_TCAM, 0), debug::failure);
}

TEST(Flash, AnswersACommandAndGetsItsControlBack) {
    Target target;
    const uint32_t control = debug::fetch(view::rodod, 0xB0011804);
    // The flash chip's id ends with its capacity, as a power of two.
    EXPECT_EQ(1u << (cdbg_nvm_flash_xfer(0x9F, 24) & 0xFF), adapter::nvram_size);
    EXPECT_EQ(debug::fetch(view::rodod, 0xB0011804), control);
}

TEST(Sections, ASelectorIsPutBackAfterAFailedRead) {
    Target target;
    debug::store(view::rodod, no_window, 7);
    const auto section = [&] {
        const debug::borrowed selector(view::rodod, no_window);
        selector.set(1);
        // Together, these two faults make the firmware refuse only the requests that read.
        for (const char* fault : {"request=0xFF10", "error=1"}) target.board->fail(fault);
        debug::fetch(view::rodod, no_window + 4);
    };
    EXPECT_THROW(section(), debug::failure);
    target.board->repair();
    EXPECT_EQ(debug::fetch(view::rodod, no_window), 7u);
}

// The adapter fails after N accesses, and the test finds the smallest N with which the section still succeeds. By then,
// the section must have restored the selector: a section that can't restore it has to fail.
TEST(Sections, ASelectorThatIsNotPutBackIsAFailure) {
    const struct {
        view from;
        uint32_t selector;
        void (*section)();
    } cases[] = {
        {view::rodod, 0xB0011804, [] { cdbg_nvm_flash_xfer(0x9F, 24); }},
        {view::host, 0x140001C, [] { cdbg_show_mtu({}); }},
        {view::host, 0x2000, [] { cdbg_pfs({}); }},
    };
    Target target("skarrow");
    for (const auto& c : cases) {
        const auto fails_from = [&](uint32_t access) {
            debug::store(c.from, c.selector, 0);
            target.board->fail("dead=" + std::to_string(access));
            const int code = debug::on_chip(shell::interpreter(), [&] { return c.section(), TCL_OK; });
            target.board->repair();
            return code != TCL_OK;
        };
        ASSERT_FALSE(fails_from(*std::ranges::partition_point(std::views::iota(0u, 1u << 18), fails_from)));
        EXPECT_EQ(debug::fetch(c.from, c.selector), 0u) << std::hex << c.selector;
    }
}

TEST(Sections, AChosenEntryShowsEvenIfItIsEmpty) {
    Target target;
    cdbg_show_cfa_veb_tcam({}, 3);
    cdbg_show_cfa_profiler(debug::engine::re, {}, 5);
    const std::string& text = target.console.written;
    for (const char* row : {"==\n  3 val: 0 0 0 000,000 0000-0000-0000\n    msk: 0 0 0 000,000 0000-0000-0000\n\n",
                            "=|\n  3 0  \n\n", "==\n  5   0     0000    0     00/00   00/00    0     0    "})
        EXPECT_NE(text.find(row), text.npos) << row << text;
    EXPECT_EQ(text.find("default SPIF"), text.npos);
}

TEST(Checks, ARangeThatWrapsIsInNoRegion) {
    Target target;
    EXPECT_FALSE(cdbg_rodod_mem_region(0x61000000, 0x9F100011));
    EXPECT_EQ(fw_dcache_op(0x61000000, 0x9F100011, 1, debug::image::crt), -1);
    EXPECT_EQ(target.console.written, "Error: Bad cache addr range 0x61000000,2668625937\n");

    EXPECT_TRUE(cdbg_check_reg_addr(view::primate, 0x57001FFC, 1));
    for (const uint32_t count : {0u, 2u, 0x40000001u})
        EXPECT_FALSE(cdbg_check_reg_addr(view::primate, 0x57001FFC, count));
}

TEST(Mailbox, RefusesWhatItsBufferCannotHold) {
    Target target;
    const std::vector<uint8_t> specific(16), input(241);
    EXPECT_EQ(fw_dbgcmd_exec({debug::image::crt, firmware::command_type::memory, specific, input}), -1);
    EXPECT_EQ(target.console.written, "Error: dbgcmd total length too big, specific 16, in 241, out 0\n");
}

TEST(Health, AnswersHowManyErrorsItFound) {
    Target target;
    EXPECT_EQ(hwdiag_run(), 0u);
    target.board->fail("stuck=0x280004:1");
    EXPECT_EQ(hwdiag_run(), 1u);
    debug::store(view::host, 0x040102AC, 0);
    EXPECT_EQ(hwdiag_run(), 0xDEADDEAD);
    EXPECT_TRUE(target.console.written.ends_with("VAUX mode!!!"));
}

TEST(Pause, WaitsOnlyForAPerson) {
    for (const bool person : {false, true}) {
        Target target;
        target.console.is_keyboard = target.console.is_screen = person;
        target.console.answers = {'x'};
        debug::pause("more");
        EXPECT_EQ(target.console.answers.empty(), person);
    }
}

TEST(Texts, OfTimesRatesAndCodes) {
    const std::pair<std::string, const char*> cases[] = {
        {cdbg_fmt_uptime(90'061), "  1D 1H 1M 1S"},
        {cdbg_fmt_uptime(5), "    5S"},
        {cdbg_fmt_uptime(31'536'060), "1Y 1M 0S"},
        {cdbg_fmt_uptime(UINT32_MAX), "-1"},
        {cdbg_fmt_duration(1005), "1.005s"},
        {cdbg_fmt_usec(999), "999us"},
        {cdbg_fmt_usec(1'000'020), "1.000020s"},
        {cdbg_fmt_rate(1000, 3'000'000, 1000), "2999K/s"},
        {cdbg_fmt_rate(0, 3, 2000), "2/s"},
        {cdbg_fmt_rate(0, 3, 0), "0/s"},
        {rodod_fmt_uptime(6'047'999, UINT32_MAX), "01 week 0 day  0 hr  0 min 0.0 sec ago\n"},
        {ncsi_cmd_name(0x50), "OEM         "},
        {ncsi_cmd_name(0x0F), "invalid[0f] "},
        {ncsi_oem_cmd_name(98), "ovra.SendLLDP    "},
        {mctp_cmd_name(0x0D), "DiscoveryNotify"},
        {mctp_cc_name(6), "???[06]"},
        {pldm_cmd_name(0xC2, 0x21), "GetStSnsrRding"},
        {pldm_cmd_name(0, 9), "ctrl&discovery cmd=9???"},
        {pldm_cmd_name(0x41, 9), "type1 cmd:9"},
        {cdbg_nvm_dir_type_name(0xEE), "???:0xee"},
    };
    for (const auto& [text, expected] : cases) EXPECT_EQ(text, expected);
}

// With the simulated boards, `cdbg` prints neither of these two sections. So the test calls them directly.
TEST(Sections, OfTheTangAndOfTheApesLists) {
    constexpr uint32_t header = 0x60220080, lists = 0x100200, signature = 0x534F554E;
    Target target;
    const auto shows = [&](const char* text) {
        EXPECT_PRED_FORMAT2(testing::IsSubstring, text, std::exchange(target.console.written, ""));
    };
    debug::store(view::tang, header, {0x54414E47, 0x20038, 9, 1});
    cdbg_show_shmem({bit(view::tang)});
    shows("[TANG_WR] init: cnt=2  segLen:56  hbeat:9\n         firmw: status=0x1 features=0x0 behavior=0x0\n");

    cdbg_nulist({bit(view::ape)});
    shows("APE 00000000@602200c0\n Nucleus objects not found\n");

    debug::store(view::ape, header + 0x24, 1 << 4); // now the APE's firmware has a pointer to its lists
    debug::store(view::ape, 0x100000, 0x100100);
    debug::store(view::ape, 0x100138, lists);
    debug::store(view::ape, lists, {signature, lists + 0x40});
    cdbg_nulist({bit(view::ape)});
    shows("=\nTasks List empty\n\n No valid hisrs list.\n");
}

}
