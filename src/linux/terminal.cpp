#include "linux/terminal.h"
#include "platform/interrupt.h"
#include "platform/keys.h"
#include <algorithm>
#include <cctype>
#include <cerrno>
#include <chrono>
#include <climits>
#include <csignal>
#include <cstdlib>
#include <cstring>
#include <ctime>
#include <poll.h>
#include <sys/ioctl.h>
#include <termios.h>
#include <unistd.h>
#include <utility>

namespace platform {

namespace {

// The escape sequence of one key arrives within this time, and so does the end of a scanned code. The next key that a
// person presses takes longer.
constexpr int escape_wait_ms = 50;

// The terminal's settings before the tool changed them. The handlers of signals and of the exit restore them.
struct {
    int input = -1, output = -1;
    termios mode = {};
    volatile std::sig_atomic_t mode_changed = 0, look_changed = 0;
} before;

volatile std::sig_atomic_t continued = 0, resized = 0; // set by signals, since the unfinished line was last drawn

void give_keys_back() {
    if (!before.mode_changed) return;
    tcsetattr(before.input, TCSANOW, &before.mode);
    before.mode_changed = 0;
}

bool has_room(int descriptor, int real_ms) {
    pollfd wanted = {descriptor, POLLOUT, 0};
    return poll(&wanted, 1, real_ms) > 0;
}

// Writes TEXT. After Ctrl-C, the tool no longer waits for a reader: if the pipe is full, the rest of the text is lost.
bool write_all(int descriptor, std::string_view text) {
    while (!text.empty()) {
        if (interrupted() && !has_room(descriptor, 0)) return false;

        const ssize_t written = write(descriptor, text.data(), std::min<size_t>(text.size(), PIPE_BUF));
        if (written >= 0) {
            text.remove_prefix(static_cast<size_t>(written));
        } else if (errno == EAGAIN) {
            has_room(descriptor, -1);
        } else if (errno != EINTR) {
            return false;
        }
    }
    return true;
}

void give_back() {
    constexpr std::string_view usual_look = "\x1b[0m\x1b[?25h";

    const int error = errno;
    give_keys_back();
    if (before.look_changed) write_all(before.output, usual_look);
    before.look_changed = 0;
    errno = error;
}

// If a signal is about to end or stop the process, its handler first restores the terminal. Signals that already have a
// handler, such as Ctrl-C, keep it.
void watch_signals() {
    struct sigaction action = {}, present = {};
    // With SA_RESETHAND, the signal ends or stops the process when the handler sends it again. With SA_RESTART, a
    // process that was stopped by Ctrl-Z goes on waiting afterwards.
    action.sa_flags = static_cast<int>(SA_RESETHAND | SA_RESTART);
    action.sa_handler = [](int signal) {
        give_back();
        raise(signal);
    };
    for (const int signal : {SIGHUP, SIGINT, SIGQUIT, SIGTERM, SIGTSTP}) {
        if (sigaction(signal, nullptr, &present) == 0 && present.sa_handler == SIG_DFL)
            sigaction(signal, &action, nullptr);
    }
}

void watch_screen() {
    struct sigaction action = {};
    action.sa_flags = SA_RESTART;
    action.sa_handler = [](int signal) { (signal == SIGCONT ? continued : resized) = 1; };
    for (const int signal : {SIGCONT, SIGWINCH}) sigaction(signal, &action, nullptr);
}

int screen_width(int output) {
    winsize screen = {};
    ioctl(output, TIOCGWINSZ, &screen);
    return screen.ws_col > 1 ? screen.ws_col : INT_MAX;
}

// Lets the tool read each key at once, and without echo. Ctrl-C is still a signal, so it isn't lost while the keys of a
// line are read.
void take_keys() {
    if (before.mode_changed || tcgetattr(before.input, &before.mode) != 0) return;

    watch_signals(); // because the signal that stopped the process has removed its handler
    termios mode = before.mode;
    mode.c_lflag &= ~static_cast<tcflag_t>(ICANON | ECHO);
    mode.c_cc[VMIN] = 1;
    mode.c_cc[VTIME] = 0;
    before.mode_changed = 1;
    tcsetattr(before.input, TCSANOW, &mode); // keeps the keys that were typed before
}

int find_key(std::string_view sequence) {
    static constexpr struct {
        std::string_view sequence;
        int key;
    } keys[] = {
        {"[A", key_up},   {"OA", key_up},   {"[B", key_down}, {"OB", key_down}, {"[C", key_right},   {"OC", key_right},
        {"[D", key_left}, {"OD", key_left}, {"[H", key_home}, {"OH", key_home}, {"[1~", key_home},   {"[7~", key_home},
        {"[F", key_end},  {"OF", key_end},  {"[4~", key_end}, {"[8~", key_end}, {"[3~", key_delete}, {"OP", key_f1},
        {"[11~", key_f1}, {"[[A", key_f1},  {"OR", key_f3},   {"[13~", key_f3}, {"[[C", key_f3},
    };
    for (const auto& known : keys) {
        if (known.sequence == sequence) return known.key;
    }
    return 0;
}

}

Terminal::Terminal(adapter::Clock& time, int in, int out, int err)
    : clock(time), input(in), output(out), errors(err), is_keyboard(isatty(in)), is_screen(isatty(out)) {
    const char* const kind = std::getenv("TERM");
    has_cursor = is_screen && kind && std::string_view(kind) != "dumb";

    before.input = input;
    before.output = output;
    for (const int signal : {SIGPIPE, SIGXFSZ}) std::signal(signal, SIG_IGN); // write() returns an error instead
    if (is_keyboard || has_cursor) watch_signals();
    if (is_keyboard && has_cursor) watch_screen();

    static const bool at_exit = std::atexit(give_back) == 0;
    static_cast<void>(at_exit);
}

Terminal::~Terminal() { give_back(); }

bool Terminal::write(std::string_view text) {
    if (has_cursor ? write_all(output, follow_cursor(text)) : write_all(output, text)) return true;

    const bool wanted = errno == EPIPE || interrupted(); // EPIPE: the reader has closed the pipe, which is no fault
    if (!wanted && !std::exchange(loss_told, true))
        write_error("can't write the output: " + std::string(std::strerror(errno)) + "\n");
    return false;
}

bool Terminal::write_error(std::string_view text) { return write_all(errors, text); }

bool Terminal::key_waiting(int real_ms) { return fill(real_ms); }

int Terminal::key() {
    for (;;) {
        const int byte = next_byte(-1);
        if (byte < 0 && (ended || interrupted())) return key_end_of_input;
        if (byte < 0) continue; // another signal has ended the wait
        if (!is_keyboard) return byte;

        const int key = byte == key_escape ? escape_sequence() : key_of_character(byte);
        if (key == 0) continue;                           // also Ctrl-D, typed while a command ran
        if (key == '\r' || key == '\n') give_keys_back(); // a command follows, perhaps another program
        return key;
    }
}

bool Terminal::drop_keys() {
    bool others = false;
    for (; fill(0) && !ended; taken = typed.size()) others |= typed.find_first_not_of("\r\n", taken) != typed.npos;
    return others;
}

void Terminal::drop_line_end() {
    while (fill(escape_wait_ms) && !ended && std::string_view("\t\r\n").find(typed[taken]) != std::string_view::npos)
        ++taken;
    give_keys_back();
}

void Terminal::colour(int attribute) {
    if (attribute < 0) return control("\x1b[0m");

    constexpr char ansi[] = "04261537"; // a PC counts blue as 1 and red as 4
    const char sequence[] = {'\x1b', '[', attribute & 8 ? '9' : '3', ansi[attribute & 7], 'm'};
    control({sequence, sizeof sequence});
}

void Terminal::clear() {
    control("\x1b[H\x1b[2J");
    line = {};
    column = 0;
}

void Terminal::move_cursor(int row, int to) {
    control("\x1b[" + std::to_string(row + 1) + ";" + std::to_string(to + 1) + "H");
    line = {};
    column = to;
}

void Terminal::save_cursor() {
    control("\x1b"
            "7\x1b[?25l");
}

void Terminal::restore_cursor() {
    control("\x1b"
            "8\x1b[?25h");
}

void Terminal::control(std::string_view sequence) {
    if (!has_cursor) return;
    before.look_changed = 1;
    write_all(output, sequence);
}

// Calculates where the cursor is after TEXT, and returns TEXT as the terminal needs it. A terminal's backspace stops at
// the left edge of the screen. If a typed line is longer than a row, the backspace must continue in the row above.
std::string Terminal::follow_cursor(std::string_view text) {
    width = screen_width(output);
    column = std::min(column, width);

    std::string shown;
    for (const char byte : text) {
        const auto c = static_cast<unsigned char>(byte);
        if (!in_sequence) line.add(byte);
        if (c == '\b' && column == 0 && width != INT_MAX) {
            shown += "\x1b[A\x1b[" + std::to_string(width - 1) + "C";
            column = width - 1;
            continue;
        }
        shown += static_cast<char>(c);
        if (in_sequence) {
            in_sequence = std::isalpha(c) == 0;
        } else if (c == '\x1b') {
            in_sequence = true;
        } else if (c == '\b') {
            if (column == width) shown += "\x1b[C"; // a terminal's cursor doesn't leave a full row
            column = std::max(column - 1, 0);
        } else if (c == '\r' || c == '\n') {
            column = 0;
        } else if (c == '\t') {
            column = std::min(column / 8 * 8 + 8, width - 1);
        } else if (c >= ' ' && (c & 0xC0) != 0x80) { // the first byte of a character
            column = column % width + 1;
        }
    }
    return shown;
}

// Draws the unfinished line again, after a stop (Ctrl-Z) or after a change of the screen's width. After a stop, the
// cursor is in a new row. After a change of the width, the cursor is still in the line, and the terminal may have
// divided the line into other rows. So the cursor first goes up by the number of rows that the line needs at the
// larger one of the old and the new width. In this way, no older text is deleted.
void Terminal::redraw_line() {
    const size_t rows = continued ? 0 : line.cursor() / static_cast<size_t>(std::max(width, screen_width(output)));
    continued = 0;
    resized = 0;
    const std::string text = line.text();
    if (text.empty()) return;

    write((rows > 0 ? "\x1b[" + std::to_string(rows) + "A" : "") + "\r\x1b[J" + text);
}

// Reads the input, unless a byte that was read earlier is left. Waits up to REAL_MS milliseconds, or for ever if
// REAL_MS is -1. Returns whether there is a byte or the end of the input.
bool Terminal::fill(int real_ms) {
    if (taken < typed.size() || ended) return true;

    if (!input_ready(real_ms)) return false;

    char bytes[4096];
    const ssize_t count = read(input, bytes, sizeof bytes);
    if (count < 0 && (errno == EINTR || errno == EAGAIN)) return false;

    ended = count <= 0;
    typed.assign(bytes, ended ? 0 : static_cast<size_t>(count));
    taken = 0;
    return true;
}

// Waits until the input can be read. Signals such as Ctrl-C are blocked before the wait, and arrive during the wait.
// Otherwise, a signal that arrives just before the wait wouldn't end it.
bool Terminal::input_ready(int real_ms) {
    sigset_t wake, usual;
    sigemptyset(&wake);
    for (const int signal : {SIGINT, SIGTSTP, SIGCONT, SIGWINCH}) sigaddset(&wake, signal);
    sigprocmask(SIG_BLOCK, &wake, &usual);
    if (is_keyboard) take_keys();
    if (real_ms != 0 && (continued || resized)) redraw_line();

    const auto start = std::chrono::steady_clock::now();
    pollfd wanted = {input, POLLIN, 0};
    const timespec limit = {real_ms / 1000, real_ms % 1000 * 1'000'000L};
    const bool ready = !interrupted() && ppoll(&wanted, 1, real_ms < 0 ? nullptr : &limit, &usual) > 0;
    const std::chrono::nanoseconds waited = std::chrono::steady_clock::now() - start;

    sigprocmask(SIG_SETMASK, &usual, nullptr);
    if (is_keyboard && real_ms != 0) clock.idle(static_cast<uint64_t>(waited.count()));
    return ready;
}

int Terminal::next_byte(int real_ms) {
    if (!fill(real_ms) || ended) return -1;
    return static_cast<unsigned char>(typed[taken++]);
}

// Reads what follows an Escape. Returns the key that sends this sequence, or 0 if the key isn't known. If nothing
// follows, it was the Escape key itself.
int Terminal::escape_sequence() {
    int byte = next_byte(escape_wait_ms);
    if (byte == key_escape) --taken;
    if (byte < 0 || byte == key_escape) return key_escape;

    std::string sequence(1, static_cast<char>(byte));
    if (byte != '[' && byte != 'O') return 0; // a key with Alt

    // The sequence ends with the first character that isn't a parameter. On the Linux console, the sequences of the
    // function keys have a second bracket before this character.
    do {
        byte = next_byte(escape_wait_ms);
        if (byte < 0) return 0;
        sequence += static_cast<char>(byte);
    } while ((byte >= ' ' && byte < '@') || sequence == "[[");
    return find_key(sequence);
}

}
