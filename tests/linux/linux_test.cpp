#include "linux/process.h"
#include "linux/simulated_memory.h"
#include "linux/terminal.h"
#include "platform/interrupt.h"
#include "platform/keys.h"
#include <algorithm>
#include <cerrno>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <fstream>
#include <gtest/gtest.h>
#include <pty.h>
#include <sanitizer/asan_interface.h>
#include <sys/ioctl.h>
#include <sys/wait.h>
#include <system_error>
#include <termios.h>
#include <unistd.h>
#include <utmp.h>

namespace {

using adapter::Clock;
using platform::SimulatedMemory;
using platform::Terminal;
using namespace std::literals;

TEST(Clock, TicksAtTheirTimeWithinWaits) {
    Clock clock(0);
    std::vector<uint64_t> ticks;
    clock.every(100'000, [&] {
        ticks.push_back(clock.now() - 1000);
        clock.wait(1000); // the tick doesn't run again during this wait
    });

    clock.wait(350'000);
    EXPECT_EQ(ticks, (std::vector<uint64_t>{100'000, 200'000, 300'000}));
    EXPECT_EQ(clock.now(), 351'000u);

    ticks.clear();
    clock.idle(5'000'000);
    EXPECT_TRUE(ticks.empty());
    clock.wait(100'000);
    EXPECT_EQ(ticks.size(), 1u);

    clock.every(0, {});
    clock.wait(1'000'000);
    EXPECT_EQ(ticks.size(), 1u);
}

TEST(Clock, SlowTickDoesNotPileUp) {
    Clock clock(0);
    int ticks = 0;
    clock.every(100, [&] {
        ++ticks;
        clock.wait(1000);
    });
    for (int i = 0; i < 100; ++i) clock.wait(100);
    EXPECT_LE(ticks, 100);
}

TEST(Clock, EventsRunInsideWaitsEachAtItsTime) {
    Clock clock(0);
    std::vector<std::pair<char, uint64_t>> seen;
    const auto note = [&](char what) { seen.emplace_back(what, clock.now() - 1000); };
    clock.every(100'000, [&] {
        note('t');
        clock.wait(60'000); // other events run during this wait
    });
    clock.later(150'000, [&] { note('b'); });
    clock.later(50'000, [&] {
        note('a');
        clock.later(200'000, [&] { note('c'); });
    });

    clock.wait(170'000);
    using Seen = decltype(seen);
    EXPECT_EQ(seen, (Seen{{'a', 50'000}, {'t', 100'000}, {'b', 150'000}}));
    clock.every(0, {});
    clock.idle(1'000'000);
    EXPECT_EQ(seen.size(), 3u);
    clock.wait(0);
    EXPECT_EQ(seen.back().first, 'c');
}

size_t resident_bytes() {
    size_t total = 0, resident = 0;
    std::ifstream("/proc/self/statm") >> total >> resident;
    return resident * static_cast<size_t>(sysconf(_SC_PAGESIZE));
}

TEST(Arena, SameAddressesInEveryRun) {
    const auto run = [] {
        SimulatedMemory arena(64 << 20);
        void* const first = arena.take(100);
        void* const second = arena.take(5000, 4096);
        void* const third = arena.take(1);
        arena.give(first);
        return std::vector<void*>{first, second, third, arena.take(64)};
    };
    const auto addresses = run();
    EXPECT_EQ(addresses, run());
    EXPECT_EQ(addresses[0], addresses[3]);
    EXPECT_EQ(reinterpret_cast<uintptr_t>(addresses[1]) % 4096, 0u);
    for (void* const address : addresses) EXPECT_LT(reinterpret_cast<uintptr_t>(address), 0x80000000u);
}

TEST(Arena, GivesTheWholeRoomAgainAndZeroed) {
    constexpr size_t size = 1 << 20;
    SimulatedMemory arena(size);
    std::vector<uint8_t*> blocks;
    while (void* const block = arena.take(size / 16)) {
        std::memset(block, 0xFF, size / 16);
        blocks.push_back(static_cast<uint8_t*>(block));
    }
    ASSERT_EQ(blocks.size(), 16u);

    for (const size_t i : {3u, 1u, 2u}) EXPECT_TRUE(arena.give(blocks[i]));
    EXPECT_FALSE(arena.give(blocks[2]));
    EXPECT_FALSE(arena.give(blocks[0] + 1));

    const auto* const joined = static_cast<uint8_t*>(arena.take(3 * size / 16));
    ASSERT_EQ(joined, blocks[1]);
    EXPECT_EQ(std::count(joined, joined + 3 * size / 16, 0), 3 * size / 16);
    EXPECT_EQ(arena.take(1), nullptr);
}

TEST(Arena, ShowsTheSanitiserWhereBlocksEnd) {
    SimulatedMemory arena(1 << 20);
    auto* const first = static_cast<uint8_t*>(arena.take(100));
    auto* const second = static_cast<uint8_t*>(arena.take(100, 4096));
    for (const uint8_t* const outside : {first + 100, second - 1, second + 100, second + 0x10000}) {
        EXPECT_TRUE(__asan_address_is_poisoned(outside)) << outside - first;
    }
}

TEST(Arena, RefusesSizesThatWrap) {
    SimulatedMemory arena(1 << 20);
    for (const size_t size : {size_t{0}, size_t{(1 << 20) + 1}, SIZE_MAX, SIZE_MAX - 63}) {
        EXPECT_EQ(arena.take(size), nullptr) << size;
    }
}

TEST(Arena, FindsOnlyWhatOneBlockHolds) {
    SimulatedMemory arena(1 << 20);
    auto* const block = static_cast<uint8_t*>(arena.take(100));
    arena.take(100);
    const auto start = reinterpret_cast<uintptr_t>(block);

    EXPECT_EQ(arena.at(start + 10, 90).data(), block + 10);
    const struct {
        uint64_t address, size;
    } outside[] = {{start + 10, 91},         {start - 1, 1}, {start + 100, 1},
                   {start + 10, UINT64_MAX}, {0, 1},         {UINT64_MAX, 2}};
    for (const auto& range : outside) EXPECT_TRUE(arena.at(range.address, range.size).empty()) << range.address;

    arena.give(block);
    EXPECT_TRUE(arena.at(start, 1).empty());
}

TEST(Arena, LargeBlockCostsNothingUntilTouched) {
    constexpr size_t size = 512 << 20;
    SimulatedMemory arena(size);
    const size_t before = resident_bytes();
    void* const block = arena.take(size);
    ASSERT_NE(block, nullptr);
    arena.give(block);
    arena.take(size);
    EXPECT_LT(resident_bytes(), before + (128 << 20)); // the address sanitiser itself uses an eighth of the block
}

TEST(Arena, EndsTheProcessWithAWordWhenThereIsNoMemory) {
    EXPECT_EXIT(SimulatedMemory(size_t{1} << 40), testing::ExitedWithCode(1), "^Out of memory");
}

TEST(Interrupt, MarksOnce) {
    const auto press_twice = [] {
        static int marks = 0;
        platform::on_interrupt([] { ++marks; });
        platform::Process().catch_ctrl_c();
        if (platform::interrupted()) _exit(100);
        raise(SIGINT);
        raise(SIGINT);
        platform::interrupt();
        _exit(platform::interrupted() ? marks : 101);
    };
    EXPECT_EXIT(press_twice(), testing::ExitedWithCode(1), "");
}

TEST(Interrupt, LetsAWriteEndBeforeASignalEndsOrStopsTheProcess) {
    const struct {
        int signal;
        bool is_ignored; // nohup starts programs with SIGHUP ignored
    } cases[] = {{SIGHUP, false}, {SIGHUP, true}, {SIGTSTP, false}};

    for (const auto& test : cases) {
        int told[2];
        ASSERT_EQ(pipe(told), 0);
        const pid_t process = fork();
        if (process == 0) {
            setpgid(0, 0); // otherwise SIGTSTP may have no effect
            std::signal(test.signal, test.is_ignored ? SIG_IGN : SIG_DFL);
            platform::Process().hold_endings(true);
            raise(test.signal);
            const ssize_t written = write(told[1], "x", 1);
            platform::Process().hold_endings(false);
            _exit(static_cast<int>(written));
        }
        int status = 0;
        char byte = 0;
        close(told[1]);
        waitpid(process, &status, WUNTRACED);
        EXPECT_EQ(WIFSIGNALED(status) || WIFSTOPPED(status), !test.is_ignored) << test.signal;
        if (WIFSTOPPED(status)) {
            kill(process, SIGKILL);
            waitpid(process, &status, 0);
        }
        EXPECT_EQ(read(told[0], &byte, 1), 1) << test.signal;
        close(told[0]);
    }
}

// A terminal for tests: the test types into it, and reads what its screen shows.
struct Pty {
    int person = -1, line = -1;

    Pty() {
        setenv("TERM", "xterm", 1);
        if (openpty(&person, &line, nullptr, nullptr, nullptr) != 0)
            throw std::system_error(errno, std::generic_category(), "a terminal for the test");
    }
    ~Pty() {
        close(person);
        close(line);
    }

    void type(std::string_view keys) const { ASSERT_EQ(write(person, keys.data(), keys.size()), ssize_t(keys.size())); }

    // Whether the screen shows TEXT next. The text may arrive in several parts.
    bool shows(std::string_view text) const {
        std::string shown(text.size(), '\0');
        for (size_t size = 0; size < shown.size();) {
            const ssize_t count = read(person, &shown[size], shown.size() - size);
            if (count <= 0) break;
            size += static_cast<size_t>(count);
        }
        return shown == text;
    }

    bool as_usual() const {
        termios mode = {};
        tcgetattr(person, &mode);
        return (mode.c_lflag & (ICANON | ECHO | ISIG)) == (ICANON | ECHO | ISIG);
    }
};

struct TerminalTest : testing::Test, Pty {
    Clock clock{0};
};

TEST_F(TerminalTest, KeysOfAllKindsOfTerminals) {
    const struct {
        const char* typed;
        std::vector<int> keys;
    } cases[] = {
        {"\x1b[A\x1b[B\x1b[C\x1b[D", {key_up, key_down, key_right, key_left}},
        {"\x1bOA\x1bOB\x1bOC\x1bOD", {key_up, key_down, key_right, key_left}},
        {"\x1b[H\x1bOH\x1b[1~\x1b[7~", {key_home, key_home, key_home, key_home}},
        {"\x1b[F\x1bOF\x1b[4~\x1b[8~", {key_end, key_end, key_end, key_end}},
        {"\x1b[3~\x7f\b", {key_delete, key_backspace, key_backspace}},
        {"\x1bOP\x1b[11~\x1b[[A", {key_f1, key_f1, key_f1}},
        {"\x1bOR\x1b[13~\x1b[[C", {key_f3, key_f3, key_f3}},
        {"\x1b", {key_escape}},
        {"\x1b\x1b[A", {key_escape, key_up}},
        {"\x1b[1;5A\x1b[200~\x1b[[Bx", {'x'}},                    // unknown keys are ignored
        {"a\x14\x16\x17\x18\x19\x1d\x1e\x15", {'a', key_escape}}, // Ctrl-T isn't taken for Up
        {"\xc3\xa9\r", {0xC3, 0xA9, '\n'}},
    };
    Terminal terminal(clock, line, line, line);
    EXPECT_TRUE(terminal.keyboard());
    EXPECT_FALSE(terminal.key_waiting(0)); // from now on, the system doesn't echo or edit the typed text

    for (const auto& test : cases) {
        type(test.typed);
        for (const int key : test.keys) EXPECT_EQ(terminal.key(), key) << test.typed + 1;
        EXPECT_FALSE(terminal.key_waiting(0)) << test.typed + 1;
    }
}

TEST_F(TerminalTest, GivesTheTerminalBackForEachCommandAndLosesNoKey) {
    Terminal terminal(clock, line, line, line);
    std::string lines;
    type("typed ahead\nno end yet");
    for (int key = 0; key != '\n'; lines += static_cast<char>(key)) key = terminal.key();
    EXPECT_TRUE(as_usual());

    type(", pasted\nlast\n");
    for (int i = 0; i < 2; ++i) {
        for (int key = 0; key != '\n'; lines += static_cast<char>(key)) key = terminal.key();
        EXPECT_TRUE(as_usual());
    }
    EXPECT_EQ(lines, "typed ahead\nno end yet, pasted\nlast\n");
}

TEST_F(TerminalTest, TimeOfAPersonCounts) {
    Terminal terminal(clock, line, line, line);
    int ticks = 0;
    clock.every(1'000'000, [&] { ++ticks; });
    EXPECT_FALSE(terminal.key_waiting(20));
    EXPECT_GE(clock.now(), 20'000'000u);
    EXPECT_EQ(ticks, 0);
}

TEST_F(TerminalTest, ColoursOfAPcOnATerminalOnly) {
    Terminal terminal(clock, line, line, line);
    terminal.colour(4);
    terminal.colour(9);
    terminal.move_cursor(4, 9);
    terminal.colour(-1);
    EXPECT_TRUE(shows("\x1b[31m\x1b[94m\x1b[5;10H\x1b[0m"));

    setenv("TERM", "dumb", 1);
    Terminal plain(clock, line, line, line);
    plain.colour(4);
    plain.clear();
    plain.write("x");
    EXPECT_TRUE(shows("x"));
}

TEST_F(TerminalTest, BackspaceGoesOverTheEdge) {
    const winsize narrow = {24, 10, 0, 0};
    ioctl(line, TIOCSWINSZ, &narrow);
    Terminal terminal(clock, line, line, line);
    for (const char* part : {"first\n\x1b[1m", "123456789a", "\b", "ab", "\b\b"}) terminal.write(part);
    EXPECT_TRUE(shows("first\r\n\x1b[1m123456789a\b\x1b[Cab\b\x1b[A\x1b[9C"));
}

TEST_F(TerminalTest, DrawsTheOpenLineAgainAfterAStopOrAResize) {
    winsize screen = {24, 4, 0, 0};
    ioctl(line, TIOCSWINSZ, &screen);
    Terminal terminal(clock, line, line, line);
    terminal.write("old\n% a\u00e9xc\b\bb");
    EXPECT_TRUE(shows("old\r\n% a\u00e9xc\b\bb"));

    raise(SIGCONT);
    terminal.key_waiting(1);
    terminal.write("|\b");
    EXPECT_TRUE(shows("\r\x1b[J% a\u00e9bc\b|\b"));

    screen.ws_col = 3;
    ioctl(line, TIOCSWINSZ, &screen);
    raise(SIGWINCH);
    terminal.key_waiting(1);
    terminal.write("the end of the test");
    EXPECT_TRUE(shows("\x1b[1A\r\x1b[J% a\u00e9b|\b"));
}

// A new process prints in colour at its own terminal, and waits for a key. Then a signal or Ctrl-C ends the process.
// After that, the terminal has its usual settings and colours again.
TEST(Terminal, EndsCleanly) {
    const struct {
        const char* what;
        int signal;
        std::string_view typed;
    } cases[] = {{"terminated", SIGTERM, ""}, {"hung up", SIGHUP, ""}, {"Ctrl-C", 0, "\x03"}};

    for (const auto& test : cases) {
        const Pty pty;
        std::fflush(nullptr);
        const pid_t process = fork();
        if (process == 0) {
            login_tty(pty.line);
            Clock clock(0);
            Terminal terminal(clock);
            if (test.signal == 0) platform::Process().catch_ctrl_c();
            terminal.colour(4);
            const int key = terminal.key();
            std::exit(key == key_end_of_input && platform::interrupted() ? 42 : 43);
        }

        EXPECT_TRUE(pty.shows("\x1b[31m")) << test.what;
        while (pty.as_usual()) usleep(100);
        if (test.signal != 0) kill(process, test.signal);
        pty.type(test.typed);

        int status = 0;
        waitpid(process, &status, 0);
        EXPECT_EQ(test.signal != 0 ? WTERMSIG(status) : WEXITSTATUS(status), test.signal != 0 ? test.signal : 42);
        EXPECT_TRUE(pty.as_usual()) << test.what;
        EXPECT_TRUE(pty.shows("\x1b[0m\x1b[?25h")) << test.what;
    }
}

TEST_F(TerminalTest, GivesTheTerminalBackWhileStopped) {
    std::fflush(nullptr);
    const pid_t process = fork();
    if (process == 0) {
        setpgid(0, 0);
        Terminal terminal(clock, line, line, line);
        _exit(terminal.key());
    }

    int status = 0;
    for (int i = 0; i < 2; ++i) {
        while (as_usual()) usleep(100);
        kill(process, SIGTSTP);
        waitpid(process, &status, WUNTRACED);
        EXPECT_TRUE(WIFSTOPPED(status));
        EXPECT_TRUE(as_usual());
        kill(process, SIGCONT);
    }
    while (as_usual()) usleep(100);
    type("x");
    waitpid(process, &status, 0);
    EXPECT_EQ(WEXITSTATUS(status), 'x');
}

TEST(TerminalPipe, BytesAsTheyAre) {
    Clock clock(0);
    int ends[2];
    ASSERT_EQ(pipe(ends), 0);
    constexpr std::string_view bytes = "\x03\x1b[A\x7f\0"sv;
    ASSERT_EQ(write(ends[1], bytes.data(), bytes.size()), ssize_t(bytes.size()));
    {
        Terminal terminal(clock, ends[0], ends[1], ends[1]);
        EXPECT_FALSE(terminal.keyboard());
        EXPECT_FALSE(terminal.screen());
        for (const int byte : bytes) EXPECT_EQ(terminal.key(), byte);
        EXPECT_FALSE(terminal.key_waiting(0));

        close(ends[1]);
        EXPECT_TRUE(terminal.key_waiting(0));
        EXPECT_EQ(terminal.key(), key_end_of_input);
        EXPECT_EQ(terminal.key(), key_end_of_input);
    }
    close(ends[0]);
}

TEST(TerminalPipe, SaysWhenNobodyReads) {
    Clock clock(0);
    int ends[2];
    ASSERT_EQ(pipe(ends), 0);
    Terminal terminal(clock, ends[0], ends[1], ends[1]);
    EXPECT_TRUE(terminal.write("x"));
    close(ends[0]);
    EXPECT_FALSE(terminal.write("x"));
    close(ends[1]);
}

}
