// The console of the firmware: its text screens, its serial terminals and their keyboards.
#include "uefi/calls.h"
#include "uefi/loader/loader.h"
#include "uefi/loader/text.h"

namespace uefi {

namespace {

constexpr CHAR16 ctrl_c = 3;

EFI_SIMPLE_TEXT_INPUT_EX_PROTOCOL* keyboard = nullptr;
void* notifications[3] = {};
EFI_EVENT interrupt = nullptr; // ends a wait for a key
volatile bool pressed = false;
SHELL_FILE_HANDLE redirected[3] = {}; // files that take the place of the program's files 0 to 2, or null

void interrupt_program() {
    pressed = true;
    forbid_memory(true); // so that the program's next instruction causes an exception
    firmware.boot->SignalEvent(interrupt);
}

// The firmware calls this function from a timer's interrupt, whatever the program and the loader do.
EFI_STATUS EFIAPI see_key(EFI_KEY_DATA* key) {
    constexpr UINT32 control = EFI_LEFT_CONTROL_PRESSED | EFI_RIGHT_CONTROL_PRESSED;
    if (key->Key.UnicodeChar == ctrl_c || (key->KeyState.KeyShiftState & control)) interrupt_program();
    return EFI_SUCCESS;
}

}

// If the shell redirects the output of a program to a file or to another program, it gives the program a file in place
// of the console. The same is true for the input.
void find_redirections(const EFI_SHELL_PARAMETERS_PROTOCOL& parameters) {
    const SHELL_FILE_HANDLE files[] = {parameters.StdIn, parameters.StdOut, parameters.StdErr};
    for (size_t i = 0; i < std::size(files); ++i) {
        UINT64 position = 0; // The console has none.
        if (firmware.shell->GetFilePosition(files[i], &position) == EFI_SUCCESS) redirected[i] = files[i];
    }
    if (!redirected[2]) redirected[2] = redirected[1];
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

void print(std::string_view text) { write_console(1, text.data(), text.size()); }

void print_number(uint64_t number) {
    char text[19] = "0x";
    size_t length = 2;
    for (int shift = 60; shift >= 0; shift -= 4) {
        const uint64_t digit = number >> shift & 15;
        if (digit != 0 || length > 2 || shift == 0) text[length++] = "0123456789abcdef"[digit];
    }
    print({text, length});
}

void watch_ctrl_c() {
    firmware.boot->CreateEvent(0, 0, nullptr, nullptr, &interrupt);
    keyboard = find_interface<EFI_SIMPLE_TEXT_INPUT_EX_PROTOCOL>(firmware.table->ConsoleInHandle,
                                                                 EFI_SIMPLE_TEXT_INPUT_EX_PROTOCOL_GUID);
    EFI_GUID kind = EFI_SIMPLE_TEXT_INPUT_EX_PROTOCOL_GUID;
    if (!keyboard) firmware.boot->LocateProtocol(&kind, nullptr, reinterpret_cast<void**>(&keyboard));
    if (!keyboard) return;

    // A serial console sends one character for Ctrl-C. A keyboard of a PC sends a `c` and the state of its control
    // keys. A serial console ignores this state, and reports each `c`.
    EFI_KEY_DATA keys[] = {{{0, ctrl_c}, {0, 0}},
                           {{0, 'c'}, {EFI_SHIFT_STATE_VALID | EFI_LEFT_CONTROL_PRESSED, 0}},
                           {{0, 'c'}, {EFI_SHIFT_STATE_VALID | EFI_RIGHT_CONTROL_PRESSED, 0}}};
    for (size_t i = 0; i < std::size(keys); ++i)
        keyboard->RegisterKeyNotify(keyboard, &keys[i], see_key, &notifications[i]);
}

void stop_watching_ctrl_c() {
    if (!interrupt) return;
    for (void* const notification : notifications) {
        if (notification) keyboard->UnregisterKeyNotify(keyboard, notification);
    }
    firmware.boot->CloseEvent(interrupt);
}

bool ctrl_c_pressed() { return pressed; }

bool take_ctrl_c() {
    if (!pressed) return false;
    pressed = false;
    forbid_memory(false);
    return true;
}

// Reads a character from a redirected input, or 0 at its end. SHOWS_ORDER is set if a byte order mark stands before the
// character. Before the first character of a plain text (`<a FILE`), the shell returns such a mark, but only together
// with this character. After the last character, it returns zeros.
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

// Reads a key from a redirected input. Without a byte order mark, `< FILE` is a plain text too. The shell doesn't
// notice this, and returns two bytes as one character.
int64_t read_redirected(Key* result) {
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
        *result = {0, character};
    }
    return 1;
}

int64_t read_key(Key* result, int64_t milliseconds) {
    constexpr uint64_t units = 10'000; // of 100 ns

    if (redirected[0]) return read_redirected(result);

    SIMPLE_INPUT_INTERFACE* const input = firmware.table->ConIn;
    EFI_EVENT timer = nullptr;
    firmware.boot->CreateEvent(EVT_TIMER, 0, nullptr, nullptr, &timer);
    if (milliseconds >= 0) firmware.boot->SetTimer(timer, TimerRelative, static_cast<uint64_t>(milliseconds) * units);
    EFI_EVENT events[] = {timer, input->WaitForKey, interrupt};
    int64_t found = 0;
    for (UINTN event = 1; found == 0 && event != 0;) {
        EFI_INPUT_KEY key = {};
        const EFI_STATUS status = input->ReadKeyStroke(input, &key);
        if (status == EFI_SUCCESS && key.UnicodeChar == ctrl_c) {
            if (!keyboard) interrupt_program(); // otherwise see_key() has already done this
        } else if (status == EFI_SUCCESS) {
            *result = {key.ScanCode, key.UnicodeChar};
            found = 1;
        } else if (pressed) {
            found = -EINTR;
        } else if (milliseconds == 0) {
            event = 0;
        } else {
            firmware.boot->WaitForEvent(std::size(events), events, &event);
        }
    }
    firmware.boot->CloseEvent(timer);
    return found;
}

int64_t set_colours(int64_t attribute) {
    const int64_t old = firmware.table->ConOut->Mode->Attribute;
    if (attribute >= 0) firmware.table->ConOut->SetAttribute(firmware.table->ConOut, static_cast<UINTN>(attribute));
    return old;
}

int64_t clear_screen() { return error_code(firmware.table->ConOut->ClearScreen(firmware.table->ConOut)); }

int64_t move_cursor(uint64_t row, uint64_t column) {
    return error_code(firmware.table->ConOut->SetCursorPosition(firmware.table->ConOut, column, row));
}

int64_t show_cursor(bool shown) {
    return error_code(firmware.table->ConOut->EnableCursor(firmware.table->ConOut, shown));
}

int64_t has_screen() { return !redirected[1]; }
int64_t has_keyboard() { return !redirected[0]; }

int64_t find_cursor() {
    const SIMPLE_TEXT_OUTPUT_MODE& mode = *firmware.table->ConOut->Mode;
    return int64_t{mode.CursorRow} << 16 | mode.CursorColumn;
}

int64_t find_width() {
    UINTN columns = 80, rows = 25;
    firmware.table->ConOut->QueryMode(firmware.table->ConOut, static_cast<UINTN>(firmware.table->ConOut->Mode->Mode),
                                      &columns, &rows);
    return static_cast<int64_t>(columns);
}

}
