#include "uefi/loader/console.h"
#include "uefi/loader/ctrl_c.h"
#include "uefi/loader/files.h"
#include "uefi/loader/loader.h"
#include "uefi/loader/text.h"

namespace uefi {

namespace {

SHELL_FILE_HANDLE redirected[3] = {}; // files that take the place of the program's files 0 to 2, or null

constexpr size_t most_stored = 256;
Key stored_keys[most_stored]; // a ring with the keys that the loader has read, but not the program
size_t stored_count = 0, first_stored = 0;

// Returns the next character of a redirected input, or 0 at the end of the input. Sets SHOWS_ORDER to whether there was
// a byte order mark before the character. If the file is read as plain text (`<a FILE`), the shell adds such a mark
// before the first character, and returns the mark only together with this character.
CHAR16 read_file(bool& shows_order) {
    constexpr CHAR16 byte_order = 0xFEFF;
    CHAR16 text[2] = {};
    const auto read = [&](size_t count) {
        UINTN size = count * sizeof *text;
        return firmware.shell->ReadFile(redirected[0], &size, text) == EFI_SUCCESS ? size : 0;
    };
    const size_t size = read(1);
    shows_order = text[0] == byte_order;
    if (!shows_order) return text[0];
    text[0] = 0;
    read(size == 0 ? 2 : 1);
    return text[size == 0 ? 1 : 0];
}

// Reads a key from a redirected input. If the file of `< FILE` has no byte order mark, it is plain text. But the shell
// takes it for text with 16-bit characters, and returns two bytes as one character.
int64_t read_redirected(Key& result) {
    static bool begun = false, has_bytes = false;
    static CHAR16 second_byte = 0;
    static Utf8Reader reader;
    for (CHAR16 character = 0; character == 0;) {
        character = second_byte;
        second_byte = 0;
        if (character == 0) {
            bool shows_order = false;
            character = read_file(shows_order);
            if (!begun) has_bytes = !shows_order;
            begun = true;
        }
        if (character == 0) return -1;
        if (has_bytes) {
            second_byte = character >> 8;
            character = reader.add(static_cast<char>(character));
        }
        result = {0, character};
    }
    return 1;
}

}

void find_redirections(const EFI_SHELL_PARAMETERS_PROTOCOL& parameters) {
    const SHELL_FILE_HANDLE files[] = {parameters.StdIn, parameters.StdOut, parameters.StdErr};
    for (size_t i = 0; i < std::size(files); ++i) {
        UINT64 position = 0; // The console has none.
        if (firmware.shell->GetFilePosition(files[i], &position) == EFI_SUCCESS) redirected[i] = files[i];
    }
    if (!redirected[2]) redirected[2] = redirected[1];
}

bool is_redirected(int file) { return redirected[file]; }

void store_keys() {
    SIMPLE_INPUT_INTERFACE* input = firmware.table->ConIn;
    EFI_GUID kind = SIMPLE_TEXT_INPUT_PROTOCOL;
    if (redirected[0]) firmware.boot->LocateProtocol(&kind, nullptr, reinterpret_cast<void**>(&input));
    EFI_INPUT_KEY key = {};
    while (input->ReadKeyStroke(input, &key) == EFI_SUCCESS) {
        if (!see_key(key.UnicodeChar) && stored_count < most_stored)
            stored_keys[(first_stored + stored_count++) % most_stored] = {key.ScanCode, key.UnicodeChar};
    }
}

int64_t write_console(uint64_t file, const char* text, uint64_t size) {
    constexpr size_t longest = 256;

    static Utf8Reader readers[3]; // a character can begin in one call, and end in another one
    CHAR16 line[longest + 2];
    size_t length = 0;
    for (uint64_t i = 0; i < size; ++i) {
        if (const CHAR16 character = readers[file].add(text[i])) {
            if (character == '\n') line[length++] = '\r';
            line[length++] = character;
        }
        if (length < longest && i + 1 < size) continue;
        line[length] = 0;
        UINTN bytes = length * sizeof *line;
        if (!redirected[file]) {
            firmware.table->ConOut->OutputString(firmware.table->ConOut, line);
        } else if (const EFI_STATUS status = firmware.shell->WriteFile(redirected[file], &bytes, line)) {
            return error_code(status);
        }
        length = 0;
    }
    return static_cast<int64_t>(size);
}

int64_t read_key(Key& result, int milliseconds) {
    constexpr uint64_t units = 10'000; // of 100 ns

    if (redirected[0]) return read_redirected(result);
    if (stored_count > 0) {
        result = stored_keys[first_stored++ % most_stored];
        --stored_count;
        return 1;
    }

    SIMPLE_INPUT_INTERFACE* const input = firmware.table->ConIn;
    EFI_EVENT timer = nullptr;
    firmware.boot->CreateEvent(EVT_TIMER, 0, nullptr, nullptr, &timer);
    if (milliseconds >= 0) firmware.boot->SetTimer(timer, TimerRelative, static_cast<uint64_t>(milliseconds) * units);
    EFI_EVENT events[] = {timer, input->WaitForKey, ctrl_c_event()};
    int64_t found = 0;
    for (UINTN event = 1; found == 0;) {
        EFI_INPUT_KEY key = {};
        if (input->ReadKeyStroke(input, &key) == EFI_SUCCESS) {
            if (see_key(key.UnicodeChar)) continue;
            result = {key.ScanCode, key.UnicodeChar};
            found = 1;
        } else if (ctrl_c_pressed()) {
            found = -EINTR;
        } else if (milliseconds == 0 || event == 0) { // event 0 is the timer
            break;
        } else {
            files::flush_all(); // because the person may now switch the computer off
            firmware.boot->WaitForEvent(std::size(events), events, &event);
        }
    }
    firmware.boot->CloseEvent(timer);
    return found;
}

void print(std::string_view text) { write_console(1, text.data(), text.size()); }

void print_number(uint64_t number) {
    char text[18] = "0x";
    size_t length = 2;
    for (int shift = 60; shift >= 0; shift -= 4) {
        const uint64_t digit = number >> shift & 15;
        if (digit != 0 || length > 2 || shift == 0) text[length++] = "0123456789abcdef"[digit];
    }
    print({text, length});
}

}
