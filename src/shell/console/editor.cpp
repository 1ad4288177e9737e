#include "shell/console/editor.h"
#include "host/console.h"
#include "host/host.h"
#include "shell/console/console.h"
#include "shell/held.h"
#include "shell/tcl.h"
#include <algorithm>
#include <cstdlib>
#include <functional>

bool tcl_io_history_off = false;

namespace {

constexpr int key_end_of_text = 4; // Ctrl-D
constexpr int key_rubout = 127;

int recalled = -1; // the history entry that Up, Down or F3 has shown last, or -1 if there was none

// The line that the user is editing. The screen's cursor is always at the character that begins with the byte AT.
struct line {
    std::string text;
    size_t at = 0;

    void insert(const std::string& more);
    void remove(); // removes the character under the cursor
    void left();
    void right();
    void home();
    void end();
    void replace(std::string_view other);

private:
    size_t after() const;
    void show_rest(std::string_view filler);
    static void show(std::string part);
};

bool inside_character(char c) { return (c & 0xC0) == 0x80; }

size_t characters(std::string_view text) {
    return static_cast<size_t>(std::ranges::count_if(text, std::not_fn(inside_character)));
}

void line::insert(const std::string& more) {
    text.insert(at, more);
    at += more.size();
    show(more);
    show_rest("");
}

void line::remove() {
    if (at == text.size()) return;
    text.erase(at, after() - at);
    show_rest(" ");
}

void line::left() {
    if (at == 0) return;
    do { --at; } while (inside_character(text[at]));
    tcl_io_puts("\b");
}

void line::right() {
    const size_t next = after();
    show(text.substr(at, next - at));
    at = next;
}

void line::home() {
    while (at > 0) left();
}

void line::end() {
    show(text.substr(at));
    at = text.size();
}

void line::replace(std::string_view other) {
    end();
    std::string rubout;
    for (size_t i = characters(text); i > 0; --i) rubout += "\b \b";
    tcl_io_puts(rubout);
    text = other;
    at = text.size();
    show(text);
}

size_t line::after() const {
    size_t next = std::min(at + 1, text.size());
    while (next < text.size() && inside_character(text[next])) ++next;
    return next;
}

void line::show_rest(std::string_view filler) {
    const std::string rest = text.substr(at) + std::string(filler);
    show(rest + std::string(characters(rest), '\b'));
}

// Prints a part of the line. A command from the history may have several lines. These are shown as one, so that the
// cursor can move through it.
void line::show(std::string part) {
    std::ranges::replace(part, '\n', ' ');
    tcl_io_puts(part);
}

// Runs a command and returns its result, or an empty text if it fails.
std::string answer_of(std::initializer_list<std::string_view> words) {
    Tcl_Interp* const interp = shell::interpreter();
    const shell::kept_result of_last_command(interp);
    return shell::run(interp, words) == TCL_OK ? Tcl_GetStringResult(interp) : "";
}

std::string history_event(int event) { return answer_of({"history", "event", std::to_string(event)}); }

int newest_event() { return std::atoi(answer_of({"history", "nextid"}).c_str()) - 1; }

// F1 copies the next character of the command that was last shown from the history. If none was shown, it copies from
// the newest command.
void copy_character(line& line) {
    if (recalled == 0) return;

    const std::string entry = history_event(std::max(recalled, 0));
    const char* next = entry.c_str();
    for (size_t i = characters(line.text); i > 0 && *next; --i) next = Tcl_UtfNext(next);
    if (*next) line.insert(std::string(next, Tcl_UtfNext(next)));
}

// A key that was pressed. If it is a UTF-8 character, its bytes arrive as one key each, and are collected here.
struct stroke {
    int key;
    std::string character;
};

// Reads one key. An incomplete UTF-8 character, from a terminal that doesn't use UTF-8, is dropped.
stroke read_stroke() {
    stroke typed = {};
    for (int lead = 0; typed.character.empty() || (lead & 0xC0) == 0xC0;) {
        const int key = os_if_console_getkey();
        const char byte = static_cast<char>(key);
        // a tab in pasted text separates words
        if (key < 0x80) return key == '\t' ? stroke{' ', " "} : stroke{key, {byte}};

        if (!inside_character(byte)) {
            typed = {key, {byte}};
            lead = key;
        } else if (!typed.character.empty()) {
            typed.character += byte;
            lead <<= 1;
        }
    }
    return typed;
}

// Changes the line as the key says. Returns true if the key ends the line.
bool edit(line& line, const stroke& typed) {
    switch (typed.key) {
    case '\r':
    case '\n':
        line.end();
        line.text += '\n';
        tcl_io_puts("\n");
        recalled = -1;
        return true;
    case key_end_of_input: return true;
    case key_end_of_text:
        if (!line.text.empty()) return false;
        tcl_io_puts("\n"); // other output may follow, so it gets a new line
        return true;
    case key_backspace:
    case key_rubout:
        if (line.at == 0) return false;
        line.left();
        line.remove();
        return false;
    case key_delete: line.remove(); return false;
    case key_left: line.left(); return false;
    case key_right: line.right(); return false;
    case key_home: line.home(); return false;
    case key_end: line.end(); return false;
    case key_escape: line.replace(""); return false;
    case key_up:
    case key_down:
        if (tcl_io_history_off) return true;
        line.replace(tcl_io_history_recall(typed.key == key_down, recalled));
        return false;
    case key_f3:
        recalled = -1;
        line.replace(tcl_io_history_recall(false, recalled));
        return false;
    case key_f1: copy_character(line); return false;
    default:
        if (typed.key >= ' ') line.insert(typed.character);
        return false;
    }
}

size_t read_plain(std::span<char> buffer) {
    size_t count = 0;
    while (count < buffer.size()) {
        const int key = os_if_console_getkey();
        if (key == key_end_of_input) break;
        buffer[count++] = static_cast<char>(key);
        if (key == '\n') break;
    }
    return count;
}

}

size_t tcl_io_read(std::span<char> buffer) {
    if (!host::current().console.keyboard()) return read_plain(buffer);

    line line;
    while (line.text.size() < buffer.size() && !edit(line, read_stroke())) {}
    return line.text.copy(buffer.data(), buffer.size());
}

std::string tcl_io_history_recall(bool newer, int& position) {
    const int newest = newest_event();
    if (position == -1 || (newer && position >= newest)) {
        position = newest;
    } else {
        position = newer ? position + 1 : std::max(position - 1, 1);
    }
    return history_event(position);
}
