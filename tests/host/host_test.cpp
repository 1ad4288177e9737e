#include "fake_host.h"
#include "host/console.h"
#include "host/intr.h"
#include "host/memory.h"
#include "host/pci.h"
#include "host/time.h"
#include "host/trace.h"
#include "host/uart.h"
#include "platform/interrupt.h"
#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <gtest/gtest.h>
#include <map>
#include <numeric>

namespace {

using testing::ExitedWithCode;

struct HostTest : testing::Test, FakeHost {
    ~HostTest() override { os_if_isr_cleanup(); }
};

// The numbers of the callbacks that have run, in order. Each callback gets its number as its context.
std::vector<int> ran;

void note(void* number) { ran.push_back(static_cast<int>(reinterpret_cast<intptr_t>(number))); }

void* number(intptr_t value) { return reinterpret_cast<void*>(value); }

using CtrlC = HostTest;

TEST_F(CtrlC, EndsOnceAtASafePoint) {
    const struct {
        const char* what;
        void (*press)();
        const char* said;
    } cases[] = {
        {"the end of a section",
         [] {
             const host::critical_section section;
             platform::interrupt();
             os_if_mdelay(1);
             std::fputs("held ", stderr);
         },
         "^held handler $"},
        {"the end of the outermost hold, in which the timer runs",
         [] {
             const host::hold_ctrl_c item;
             {
                 const host::hold_ctrl_c part;
                 platform::interrupt();
             }
             os_if_attach_isr(
                 1, [](void*) { std::fputs("tick ", stderr); }, nullptr);
             os_if_udelay(100);
             std::fputs("held ", stderr);
         },
         "^tick held handler "},
        {"a wait with a busy timer",
         [] {
             os_if_attach_isr(
                 1, [](void*) { platform::interrupt(); }, nullptr);
             os_if_mdelay(UINT32_MAX);
         },
         "^handler $"},
        {"a key awaited between polls",
         [] {
             host::set_poll_hook(platform::interrupt);
             os_if_console_getkey();
         },
         "^handler $"},
    };
    const auto run = [](void (*press)()) {
        os_if_attach_ctrl_c_handler([] {
            std::fputs("handler ", stderr);
            const host::critical_section section;
            os_if_mdelay(1); // the handler itself may wait
        });
        press();
        std::fputs("went on", stderr);
        std::_Exit(0);
    };
    for (const auto& test : cases) EXPECT_EXIT(run(test.press), ExitedWithCode(1), test.said) << test.what;
}

TEST_F(CtrlC, IsAKeyOnAKeyboardAndDataOnAPipe) {
    console.keys = {key_ctrl_c, 0, 'x'};
    for (const int key : std::initializer_list<int>{key_ctrl_c, 0, 'x', key_end_of_input})
        EXPECT_EQ(os_if_console_getkey(), key);

    console.is_keyboard = true;
    console.keys = {key_ctrl_c};
    EXPECT_EXIT(os_if_console_getkey(), ExitedWithCode(1), "");
}

TEST_F(HostTest, InterruptRoutinesRunByLineWhileAttached) {
    ran.clear();
    os_if_attach_isr(17, note, number(1)); // line 2
    os_if_attach_isr(2, note, number(2));
    os_if_attach_isr(0, note, number(3));
    os_if_udelay(100);
    EXPECT_EQ(ran, (std::vector{3, 1, 2}));

    EXPECT_EQ(os_if_detach_isr(5, note, number(1)), -1);
    EXPECT_EQ(console.written, "");
    EXPECT_EQ(os_if_detach_isr(2, note, number(9)), -1);
    EXPECT_NE(console.written.find("No ISR has been detached from IRQ2\n"), std::string::npos);

    EXPECT_EQ(os_if_detach_isr(2, note, number(1)), 0);
    ran.clear();
    os_if_udelay(200);
    EXPECT_EQ(ran, (std::vector{3, 2, 3, 2}));

    os_if_detach_isr(2, note, number(2));
    os_if_detach_isr(0, note, number(3));
    ran.clear();
    os_if_mdelay(1);
    EXPECT_TRUE(ran.empty());
}

TEST_F(HostTest, TimerWaitsForTheOutermostSection) {
    const isr_handler slow = [](void* context) {
        note(context);
        os_if_mdelay(1); // during this wait, no other tick runs, and none runs later in its place
    };
    ran.clear();
    os_if_attach_isr(1, slow, number(1));
    {
        const host::critical_section outer;
        { const host::critical_section inner; }
        os_if_mdelay(1);
        EXPECT_TRUE(ran.empty());
    }
    { const host::critical_section next; }
    EXPECT_EQ(ran.size(), 1u);
}

TEST_F(HostTest, WaitsServeThePollHookInSteps) {
    static int polls = 0;
    host::set_poll_hook([] {
        ++polls;
        os_if_udelay(1000); // during this wait, the hook isn't called again
    });
    const uint64_t start = os_if_read_cycles();
    os_if_udelay(250);
    EXPECT_EQ(polls, 3);

    host::set_poll_hook(nullptr);
    os_if_mdelay(4'000'000);
    EXPECT_EQ(polls, 3);
    EXPECT_EQ(os_if_get_elapsed_ms(start), 4'000'003u);
}

TEST_F(HostTest, TraceShowsErrorsOfAnyClass) {
    for (const uint32_t code : {trace_error, 0xFFFFFF03u, 0x103u, 1u, 0xFFFFFF00u}) {
        os_if_trace_printf(code, "%x ", code);
    }
    EXPECT_EQ(console.written, "ffffff01 ");

    console.written.clear();
    const platform::Location device = {1, 0x2A, 3, 1};
    host::trace(trace_error, &device, "%s\n", "100%d");
    const std::string line = std::to_string(__LINE__ - 1);
    EXPECT_EQ(console.written, "TrLv<1>, host_test.cpp ( " + line + "): 0001:2a:03.1: 100%d\n");
}

TEST_F(HostTest, TraceFormatHasItsOwnRules) {
    const char* volatile no_text = nullptr; // if the compiler could see this null pointer, it would warn
    os_if_trace_printf(trace_error, "%5x|%05d|%5d|%d|%u", 0x1Fu, -42, -42, INT32_MIN, UINT32_MAX);
    os_if_trace_printf(trace_error, "|%s %4s 100%% %X", no_text, "ab", 0xABCu);
    EXPECT_EQ(console.written, "   1f|-0042|-  42|-2147483648|4294967295|(null)   ab 100% abc");

    console.written.clear();
    const std::string longest(255, 'x');
    os_if_trace_printf(trace_error, "%s", longest.c_str());
    os_if_trace_printf(trace_error, "%sy", longest.c_str());
    EXPECT_EQ(console.written, longest);
}

// A PCI function that has only a configuration space, stored as 32-bit words. Other addresses read as 0.
struct FakeFunction : platform::PciFunction {
    platform::Location at;
    std::map<uint32_t, uint32_t> config;
    bool answers = true;

    FakeFunction(platform::Location location, uint32_t ids) : at(location) { config[0] = ids; }
    platform::Location location() const override { return at; }
    int config_read(uint32_t offset, int width, uint32_t& value) override {
        if (!answers) return -1;
        value = config[offset / 4 * 4] >> offset % 4 * 8;
        if (width < 4) value &= (1u << width * 8) - 1;
        return 0;
    }
    // The upper half of the word at offset 4 is the status register. A bit of this register is cleared by writing a 1.
    int config_write(uint32_t offset, int width, uint32_t value) override {
        const uint32_t status = width == 4 && offset == 4 ? value & 0xFFFF0000 : 0;
        config[offset] = (config[offset] & 0xFFFF0000 & ~status) | (value & 0xFFFF);
        return 0;
    }
    int bar_read(int, uint64_t, int, uint64_t&) override { return -1; }
    int bar_write(int, uint64_t, int, uint64_t) override { return -1; }
};

TEST_F(HostTest, PciScanSortsAndSwitchesOnOurs) {
    constexpr uint16_t ours = 0x1234;
    const auto add = [&](platform::Location at, uint32_t ids) -> FakeFunction& {
        auto function = std::make_unique<FakeFunction>(at, ids);
        FakeFunction& added = *function;
        host.functions.push_back(std::move(function));
        return added;
    };
    FakeFunction& last = add({0, 3, 0, 1}, 0x16D81234);
    FakeFunction& other = add({1, 3, 0, 0}, 0x00018086);
    add({0, 3, 0, 0}, 0x16D71234);
    add({0, 0, 31, 7}, 0x00028086);
    add({0, 0, 0, 0}, 0xFFFFFFFF);
    add({0, 0, 1, 0}, 0x00038086).answers = false;
    last.config[0x04] = 0x00100400;
    last.config[0x08] = 0x02000011;
    last.config[0x0C] = 0x00800010;
    last.config[0x1C] = 0xDF000004;
    last.config[0x2C] = 0x56789ABC;
    last.config[0x3C] = 0x0000010B;

    const std::vector<pci_dev_rec_t> records = os_if_pci_scan(ours);
    std::vector<uint16_t> ids;
    for (const pci_dev_rec_t& record : records) ids.push_back(record.device_id);
    EXPECT_EQ(ids, (std::vector<uint16_t>{2, 1, 0x16D7, 0x16D8}));
    EXPECT_EQ(last.config[0x04], 0x00100406u);
    EXPECT_EQ(other.config[0x04], 0u);

    const pci_dev_rec_t& record = records.back();
    EXPECT_EQ(record.class_code, 0x020000u);
    EXPECT_EQ(record.revision, 0x11);
    EXPECT_EQ(record.cache_line_size, 0x10);
    EXPECT_TRUE(record.header_flag);
    EXPECT_EQ(record.bar[3], 0xDF000004u);
    EXPECT_EQ(record.subsystem_vendor_id, 0x9ABC);
    EXPECT_EQ(record.subsystem_id, 0x5678);
    EXPECT_EQ(record.interrupt_line, 0x0B);
    EXPECT_EQ(record.io, host::pci_function({0, 3, 0, 1}));
    EXPECT_EQ(host::pci_function({0, 3, 0, 2}), nullptr);
}

TEST(PciCapabilities, FindsSriov) {
    const struct {
        const char* what;
        std::map<uint32_t, uint32_t> config;
        int result;
    } cases[] = {
        {"third of the list", {{0x100, 0x14010001}, {0x140, 0x18010003}, {0x180, 0x00010010}}, 0x180},
        {"not in the list", {{0x100, 0x14010001}, {0x140, 0x00010003}}, 0},
        {"list leads back", {{0x100, 0x14010001}, {0x140, 0x10010003}}, 0},
        {"list leads out", {{0x100, 0xFFC10001}}, 0},
        {"ends at a high id", {{0x100, 0x14010023}, {0x140, 0x00010010}}, 0},
    };
    FakeFunction function({}, 0x16D81234);
    for (const auto& test : cases) {
        function.config = test.config;
        EXPECT_EQ(os_if_pci_find_sriov_cap(function), test.result) << test.what;
    }
    function.answers = false;
    EXPECT_EQ(os_if_pci_find_sriov_cap(function), -3);
}

struct FakeLine : platform::SerialPort {
    std::vector<uint8_t> sent;
    std::vector<uint8_t> coming;
    size_t room = SIZE_MAX;

    uint32_t baud() const override { return 115200; }
    size_t write(std::span<const uint8_t> bytes) override {
        const size_t count = std::min({bytes.size(), room, size_t{1000}});
        sent.insert(sent.end(), bytes.begin(), bytes.begin() + static_cast<ptrdiff_t>(count));
        room -= count;
        return count;
    }
    size_t read(std::span<uint8_t> bytes) override {
        const size_t count = std::min(bytes.size(), coming.size());
        std::copy_n(coming.begin(), count, bytes.begin());
        coming.erase(coming.begin(), coming.begin() + static_cast<ptrdiff_t>(count));
        return count;
    }
};

struct UartTest : HostTest {
    FakeLine* line = new FakeLine;

    UartTest() {
        host.serial.resize(2);
        host.serial[1].reset(line);
        EXPECT_EQ(os_if_uart_open(1), 0);
    }
    ~UartTest() override { os_if_uart_close(1); }
};

TEST_F(UartTest, CarriesAllBytesBothWays) {
    std::vector<uint8_t> bytes(70'000);
    std::iota(bytes.begin(), bytes.end(), uint8_t{0});
    EXPECT_EQ(os_if_uart_write(1, bytes), 0);
    EXPECT_EQ(line->sent, bytes);
    line->room = 10;
    EXPECT_EQ(os_if_uart_write(1, bytes), -1);

    EXPECT_EQ(os_if_uart_kbhit(1), 0);
    line->coming = bytes;
    EXPECT_EQ(os_if_uart_kbhit(1), 1);
    std::vector<uint8_t> received, part(30'000);
    for (size_t count = 1; count > 0;) {
        ASSERT_EQ(os_if_uart_read(1, part, count), 0);
        received.insert(received.end(), part.begin(), part.begin() + static_cast<ptrdiff_t>(count));
    }
    EXPECT_EQ(received, bytes);

    line->coming = {1, 2, 3};
    os_if_uart_flush_rb(1, 2);
    size_t count = 0;
    os_if_uart_read(1, part, count);
    EXPECT_EQ(count, 1u);
    EXPECT_EQ(part[0], 3);
}

TEST_F(UartTest, WaitsForAByte) {
    os_if_attach_isr(
        1, [](void* late) { static_cast<FakeLine*>(late)->coming = {'x'}; }, line);
    EXPECT_EQ(os_if_uart_getc(1), 'x');
}

TEST_F(UartTest, RefusesPortsThatAreClosedOrMissing) {
    size_t count = 1;
    os_if_uart_close(1);
    for (const uint32_t port : {0u, 1u, 2u, 5u, UINT32_MAX}) {
        EXPECT_EQ(os_if_uart_write(port, {}), -1) << port;
        EXPECT_EQ(os_if_uart_read(port, {}, count), -1) << port;
        EXPECT_EQ(os_if_uart_kbhit(port), -1) << port;
        EXPECT_EQ(os_if_uart_getc(port), 0) << port;
        EXPECT_EQ(os_if_uart_get_baud(port), 0u) << port;
        EXPECT_EQ(os_if_uart_open(port), port == 1 ? 0 : -1) << port;
    }
}

TEST_F(HostTest, TellsWhoFoundNoMemory) {
    EXPECT_EQ(os_if_alloc_pcontig(3'000'000'000, 64, "driver", "rings", 7), nullptr);
    EXPECT_TRUE(console.written.ends_with("Failed to allocate 3000000000 bytes (phys. cont.): driver: rings: 7\n"));
}

TEST_F(HostTest, UnloadsTheMakersDriversOnly) {
    std::vector<std::string> unloaded;
    for (const char* const name : {"Corvain", "Corvaine Net", "Other", "CorvaineX"}) {
        host.drivers.push_back({name, [&unloaded, name] {
                                    unloaded.push_back(name);
                                    return unloaded.size() > 1;
                                }});
    }
    EXPECT_EQ(os_if_unload_drv(), -1);
    EXPECT_EQ(unloaded, (std::vector<std::string>{"Corvaine Net", "CorvaineX"}));
    EXPECT_EQ(console.written, "<clear>Failed to unload Corvaine UEFI Driver\n");
}

}
