#include "shell/console/console.h"
#include "host/console.h"
#include "host/host.h"
#include "host/trace.h"
#include "platform/interrupt.h"
#include "shell/console/editor.h"
#include "shell/console/log.h"
#include "shell/tcl.h"
#include <algorithm>
#include <cerrno>

namespace {

constexpr int page_lines = 24, line_width = 80, channel_buffer = 4096;

int lines_shown = 0;
int pauses_held_off = 0;
bool quit = false;   // whether the user has quit the present output at a pause
bool paused = false; // whether the present command has already waited for a key

struct chunk {
    size_t size;
    bool is_line; // false if it contains bytes that move the cursor, so that lines can't be counted
};

int read_line(ClientData, char* buffer, int size, int*) {
    const size_t count = tcl_io_read({buffer, static_cast<size_t>(size)});
    paused = false;
    tcl_io_log_write({buffer, count});
    return static_cast<int>(count);
}

chunk next_chunk(std::string_view text) {
    std::string_view line = text.substr(0, line_width);
    line = line.substr(0, std::min(line.find('\n'), line.size() - 1) + 1);
    const auto odd = [](unsigned char c) { return (c < ' ' && c != '\t' && c != '\n' && c != '\r') || c == 127; };
    if (std::ranges::any_of(line, odd)) return {text.size(), false};
    return {line.size(), true};
}

bool page_is_full() {
    if (lines_shown == 0 || lines_shown % page_lines != 0) return false;
    return pauses_held_off == 0 && !shell::log_forbids_pause() && shell::may_pause();
}

int ask_key(std::string_view prompt) {
    tcl_io_puts(prompt);
    const int key = os_if_console_getkey();
    paused = true;
    tcl_io_puts("\n");
    return key;
}

bool wants_more() {
    const int key = ask_key("more..., 'q' to quit");
    return key != 'q' && key != 'Q';
}

bool write_direct(bool error, std::string_view text) {
    platform::Console& console = host::current().console;
    tcl_io_log_write(text);
    if (error ? console.write_error(text) : console.write(text)) return true;

    platform::interrupt();
    return false;
}

// Prints a text, and pauses after each full page. It pauses only within one long output, never between two short ones.
int write_pages(ClientData error, const char* bytes, int size, int* reason) {
    std::string_view text(bytes, static_cast<size_t>(size));
    const bool paged = host::current().console.screen(); // a file or a pipe gets everything at once
    while (!text.empty() && !quit) {
        const chunk next = paged ? next_chunk(text) : chunk{text.size(), false};
        quit = page_is_full() && !wants_more();
        if (quit) break;
        if (!write_direct(error != nullptr, text.substr(0, next.size))) {
            *reason = EPIPE;
            return -1;
        }
        text.remove_prefix(next.size);
        if (next.is_line && !text.empty()) ++lines_shown;
    }
    if (quit || size < channel_buffer) lines_shown = 0;
    return size;
}

const Tcl_ChannelType fileChannelType = {
    .typeName = "file",
    .version = TCL_CHANNEL_VERSION_5,
    .closeProc = [](ClientData, Tcl_Interp*) { return 0; },
    .inputProc = read_line,
    .outputProc = write_pages,
    .watchProc = [](ClientData, int) {},
    .getHandleProc = [](ClientData, int, ClientData*) { return TCL_ERROR; },
};

void open_channel(int standard, const char* name, int mode, const char* buffering) {
    const intptr_t error = standard == TCL_STDERR;
    Tcl_Channel channel = Tcl_CreateChannel(&fileChannelType, name, reinterpret_cast<ClientData>(error), mode);
    Tcl_SetChannelOption(nullptr, channel, "-translation", standard == TCL_STDIN ? "auto" : "lf");
    Tcl_SetChannelOption(nullptr, channel, "-buffering", buffering);
    Tcl_SetStdChannel(channel, standard);
    Tcl_RegisterChannel(nullptr, channel); // so that it stays open if an interpreter closes it
}

void write_trace(std::string_view text) {
    tcl_io_puts(text);
    shell::log_trace(text);
}

}

void shell::open_console() {
    open_channel(TCL_STDIN, "file0", TCL_READABLE, "line");
    // The editor ends a line that fills the buffer. So the buffer has room for a long block from the history.
    Tcl_SetChannelBufferSize(Tcl_GetStdChannel(TCL_STDIN), 1 << 20);
    open_channel(TCL_STDOUT, "file1", TCL_WRITABLE, "line");
    open_channel(TCL_STDERR, "file2", TCL_WRITABLE, "none");
    host::set_trace_output(write_trace);
}

bool shell::may_pause() {
    platform::Console& console = host::current().console;
    if (!console.keyboard() || !console.screen() || get(interpreter(), "::sys", "BATCH").starts_with("1")) return false;
    // Keys that were typed before the first pause are the next command, for example in pasted text. A pause would take
    // the first characters of this command. Without its "#", a comment would run.
    constexpr int longest_gap_ms = 50; // between two characters of a pasted text that arrives over a slow line
    return paused || !console.key_waiting(longest_gap_ms);
}

void shell::start_output() { quit = false; }

bool shell::output_was_quit() { return quit; }

shell::without_pauses::without_pauses() { ++pauses_held_off; }

shell::without_pauses::~without_pauses() { --pauses_held_off; }

void tcl_io_puts(std::string_view text) { host::current().console.write(text); }

void tcl_io_flush() {
    if (Tcl_Channel out = Tcl_GetStdChannel(TCL_STDOUT)) Tcl_Flush(out);
}

int dg_os_prompt_getkey(std::string_view prompt) {
    tcl_io_flush();
    return ask_key(prompt);
}
