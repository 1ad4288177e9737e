#include "uefi/host/console.h"
#include "platform/interrupt.h"
#include "platform/keys.h"
#include "uefi/calls.h"
#include <cerrno>
#include <cstdio>
#include <unistd.h>
#include <utility>

namespace platform {

namespace {

using uefi::ask, uefi::call;

// Returns the code of platform/keys.h, or 0 if the tool doesn't use this key.
int key_code(const uefi::Key& key) {
    constexpr int of_scan_codes[] = {0, key_up,     key_down, key_right, key_left, key_home, key_end,
                                     0, key_delete, 0,        0,         key_f1,   0,        key_f3};
    constexpr uint16_t escape = 23;
    if (key.scan_code == escape) return key_escape;
    if (key.scan_code != 0) return key.scan_code < std::size(of_scan_codes) ? of_scan_codes[key.scan_code] : 0;
    return key_of_character(key.character);
}

bool write_all(int file, std::string_view text) {
    while (!text.empty()) {
        const ssize_t written = ::write(file, text.data(), text.size());
        if (written <= 0) return false;
        text.remove_prefix(static_cast<size_t>(written));
    }
    return true;
}

}

FirmwareConsole::FirmwareConsole()
    : is_keyboard(ask(call::has_keyboard) == 1), is_screen(ask(call::has_screen) == 1),
      usual_colours(ask(call::set_colours, -1)) {}

// Writes spaces for a tab, because the firmware has no tabs. Moves the cursor itself for a backspace, because the
// firmware ignores a backspace in the first column, but the user's line may have begun in the row above. Of a
// terminal's escape sequences, the tool knows only the one that moves the cursor: ESC [ ROW ; COLUMN H.
bool FirmwareConsole::write(std::string_view text) {
    constexpr std::string_view tab = "        ", controls = "\b\t\x1b";
    while (is_screen && text.find_first_of(controls) != text.npos) {
        const size_t before = text.find_first_of(controls);
        if (!write_all(STDOUT_FILENO, text.substr(0, before))) return false;
        const bool is_tab = text[before] == '\t', is_escape = text[before] == '\x1b';
        text.remove_prefix(before + 1);

        if (is_escape) {
            int new_row = 0, new_column = 0, length = 0;
            std::sscanf(std::string(text).c_str(), "[%d;%dH%n", &new_row, &new_column, &length);
            if (length > 0) move_cursor(new_row - 1, new_column - 1);
            text.remove_prefix(static_cast<size_t>(length));
            continue;
        }
        const long cursor = ask(call::find_cursor), row = cursor >> 16, column = cursor & 0xFFFF;
        if (is_tab) {
            write_all(STDOUT_FILENO, tab.substr(static_cast<size_t>(column) % tab.size()));
        } else if (column > 0) {
            ask(call::move_cursor, row, column - 1);
        } else if (row > 0) {
            ask(call::move_cursor, row - 1, ask(call::find_width) - 1);
        }
    }
    return write_all(STDOUT_FILENO, text);
}

bool FirmwareConsole::write_error(std::string_view text) { return write_all(STDERR_FILENO, text); }

bool FirmwareConsole::key_waiting(int real_ms) {
    for (uefi::Key key; next_key == 0;) {
        const long result = ask(call::read_key, &key, real_ms);
        if (result == 0 || result == -EINTR) return false;
        next_key = result < 0 ? key_end_of_input : key_code(key);
    }
    return true;
}

int FirmwareConsole::key() {
    while (!key_waiting(-1)) {
        if (interrupted()) return key_end_of_input;
    }
    return std::exchange(next_key, 0);
}

bool FirmwareConsole::drop_keys() {
    bool others = false;
    for (; key_waiting(0) && next_key != key_end_of_input; next_key = 0) others |= next_key != '\r' && next_key != '\n';
    return others;
}

void FirmwareConsole::drop_line_end() {
    constexpr int longest_pause_ms = 50; // between two characters of a scanned code
    while (key_waiting(longest_pause_ms) && (next_key == '\t' || next_key == '\r' || next_key == '\n')) next_key = 0;
}

void FirmwareConsole::colour(int attribute) { ask(call::set_colours, attribute < 0 ? usual_colours : attribute); }

void FirmwareConsole::clear() { ask(call::clear_screen); }

void FirmwareConsole::move_cursor(int row, int column) { ask(call::move_cursor, row, column); }

void FirmwareConsole::save_cursor() {
    saved_cursor = ask(call::find_cursor);
    ask(call::show_cursor, false);
}

void FirmwareConsole::restore_cursor() {
    ask(call::move_cursor, saved_cursor >> 16, saved_cursor & 0xFFFF);
    ask(call::show_cursor, true);
}

}
