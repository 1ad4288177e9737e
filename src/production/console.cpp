#include "production/console.h"
#include "host/console.h"
#include "host/host.h"
#include "shell/interp.h"
#include <utility>

namespace {

int last_end = 0;        // the key that ended the last entry
bool code_begun = false; // whether the beginning of a scanned code may have been discarded, but not its end

bool is_enter(int key) { return key == '\r' || key == '\n'; }

// Returns where the last character of TEXT begins. A letter outside ASCII has several bytes, which are shown and
// deleted together.
size_t start_of_last_character(std::string_view text) {
    size_t start = text.size() - 1;
    while (start > 0 && (text[start] & 0xC0) == 0x80) --start;
    return start;
}

// Returns the first key of a new entry. First skips the characters that still belong to the end of the last entry: on
// some hosts a line ends in CR LF, and a scanner may send a character of its own before that.
int first_key() {
    for (;;) {
        const int key = os_if_console_getkey();
        const bool goes_on = (key == '\n' && last_end == '\r') || (last_end != 0 && !is_enter(last_end));
        if (!is_enter(key) || !goes_on) return key;
        last_end = key;
    }
}

}

void production::warn(const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    msg_printf(colour::error, print_error, "%s", format_list(format, arguments).c_str());
    va_end(arguments);
}

void production::tell(uint32_t colour, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    msg_printf(colour, print_error, "%s", format_list(format, arguments).c_str());
    va_end(arguments);
}

std::optional<std::string> production::read_entry(size_t longest, std::string_view ends) {
    platform::Console& console = host::current().console;
    if (std::exchange(code_begun, false)) console.drop_line_end();

    std::string entry;
    const auto ends_it = [&](int key) {
        return is_enter(key) || key == key_end_of_input || (key == '\t' && !entry.empty()) ||
               (key >= ' ' && ends.find(static_cast<char>(key)) != ends.npos);
    };
    int key = first_key();
    for (; !ends_it(key); key = os_if_console_getkey()) {
        if (key >= ' ' && entry.size() < longest) {
            entry += static_cast<char>(key);
            const std::string_view typed = std::string_view(entry).substr(start_of_last_character(entry));
            if (Tcl_UtfCharComplete(typed.data(), static_cast<int>(typed.size()))) shell::print(typed);
        } else if (key == key_backspace && !entry.empty()) {
            entry.resize(start_of_last_character(entry));
            shell::print("\b \b");
        }
    }
    shell::print("\n");
    last_end = key;
    if (console.keyboard()) console.drop_line_end(); // before the next question, because Enter can answer that question
    if (key == key_end_of_input && entry.empty()) return std::nullopt;
    return entry;
}

void production::drop_typed_keys() {
    platform::Console& console = host::current().console;
    if (!console.keyboard()) return;
    code_begun = console.drop_keys();
    last_end = 0;
}

void production::ignore_line_end() {
    constexpr int longest_pause_ms = 50;
    last_end = host::current().console.key_waiting(longest_pause_ms) ? ' ' : 0;
}

production::words production::split_words(std::string_view text) {
    words found;
    for (const std::string_view word : formats::split(text, ' ')) {
        if (!word.empty()) found.emplace_back(word);
    }
    return found;
}

bool production::evaluate(Tcl_Interp* interp, const words& command) {
    Tcl_Obj* const list = Tcl_NewListObj(0, nullptr);
    for (const std::string& word : command) Tcl_ListObjAppendElement(nullptr, list, shell::text(word));
    Tcl_ResetResult(interp);
    return Tcl_EvalObjEx(interp, list, TCL_EVAL_GLOBAL) == TCL_OK;
}

bool production::attempt(Tcl_Interp* interp, const words& command) {
    if (evaluate(interp, command)) return true;
    if (const std::string reason = shell::error_text(interp); !reason.empty()) warn("%s\n", reason.c_str());
    return false;
}

std::optional<int> production::integer_result(Tcl_Interp* interp) {
    int value;
    if (Tcl_GetIntFromObj(nullptr, Tcl_GetObjResult(interp), &value) != TCL_OK) return std::nullopt;
    return value;
}

const char* production::error_trail(Tcl_Interp* interp) {
    const char* const trail = Tcl_GetVar(interp, "errorInfo", TCL_GLOBAL_ONLY);
    return trail ? trail : "";
}
