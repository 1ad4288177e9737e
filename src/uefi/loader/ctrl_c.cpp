#include "uefi/loader/ctrl_c.h"
#include "uefi/loader/clock.h"
#include "uefi/loader/console.h"
#include "uefi/loader/loader.h"
#include "uefi/loader/memory.h"
#include <csignal>

namespace uefi {

namespace {

using Keyboard = EFI_SIMPLE_TEXT_INPUT_EX_PROTOCOL;
constexpr EFI_GUID keyboard_kind = EFI_SIMPLE_TEXT_INPUT_EX_PROTOCOL_GUID;
constexpr CHAR16 ctrl_c = 3;
constexpr UINT32 left = EFI_LEFT_CONTROL_PRESSED, right = EFI_RIGHT_CONTROL_PRESSED;

// A serial console sends one character for Ctrl-C. A keyboard of a PC sends a letter and the state of its control keys.
// Some firmware changes this letter to the character for Ctrl-C, but still reports the control key.
constexpr struct {
    CHAR16 character;
    UINT32 control;
} keys[] = {{ctrl_c, 0}, {ctrl_c, left}, {ctrl_c, right}, {'c', left}, {'c', right}, {'C', left}, {'C', right}};

Keyboard* keyboard = nullptr;
void* notifications[std::size(keys)] = {};
bool reports_keys = true; // whether the firmware calls see_notification()
EFI_EVENT event = nullptr;
volatile bool pressed = false;
uint64_t handler = 0;

void press() {
    pressed = true;
    forbid_memory(true);
    firmware.boot->SignalEvent(event);
    // Now the shell also ends the script that has started the program. Some versions of the shell don't notice Ctrl-C
    // at a serial console themselves.
    if (firmware.shell) firmware.boot->SignalEvent(firmware.shell->ExecutionBreak);
}

// The firmware calls this function from a timer's interrupt, whatever the program and the loader do. A serial console
// also reports each letter `c` that is typed without Ctrl, so the function checks for Ctrl itself.
EFI_STATUS EFIAPI see_notification(EFI_KEY_DATA* key) {
    if (key->Key.UnicodeChar == ctrl_c || (key->KeyState.KeyShiftState & (left | right))) press();
    return EFI_SUCCESS;
}

}

void watch_ctrl_c() {
    firmware.boot->CreateEvent(0, 0, nullptr, nullptr, &event);
    keyboard = find_interface<Keyboard>(firmware.table->ConsoleInHandle, keyboard_kind);
    if (!keyboard) { // The shell has redirected the input, so this isn't the keyboard.
        EFI_GUID kind = keyboard_kind;
        firmware.boot->LocateProtocol(&kind, nullptr, reinterpret_cast<void**>(&keyboard));
    }
    reports_keys = keyboard;
    for (size_t i = 0; keyboard && i < std::size(keys); ++i) {
        EFI_KEY_DATA key = {{0, keys[i].character}, {keys[i].control ? EFI_SHIFT_STATE_VALID | keys[i].control : 0, 0}};
        reports_keys &= keyboard->RegisterKeyNotify(keyboard, &key, see_notification, &notifications[i]) == EFI_SUCCESS;
    }
}

void stop_watching_ctrl_c() {
    for (void* const notification : notifications) {
        if (notification) keyboard->UnregisterKeyNotify(keyboard, notification);
    }
    if (event) firmware.boot->CloseEvent(event);
}

int64_t set_ctrl_c_handler(uint64_t address) {
    handler = address;
    return 0;
}

void look_for_ctrl_c() {
    static int64_t last = 0;
    if (reports_keys) return;
    timespec time;
    get_time(CLOCK_MONOTONIC, time);
    const int64_t now = time.tv_sec * 10 + time.tv_nsec / 100'000'000; // The keyboard is read ten times a second.
    if (now != last) store_keys();
    last = now;
}

bool ctrl_c_pressed() { return pressed; }

void* ctrl_c_event() { return event; }

bool see_key(int character) {
    if (character == ctrl_c) press(); // because some firmware has no notifications
    return character == ctrl_c;
}

// The handler finds the address of the interrupted instruction on the stack. The interrupted function may still use the
// 128 bytes below the end of the stack.
bool pass_ctrl_c(Fault& fault) {
    constexpr uint64_t red_zone = 128;
    if (!pressed) return false;
    pressed = false;
    forbid_memory(false);
    if (handler == 0) {
        print("\n");
        end_program(128 + SIGINT);
    }
    fault.stack -= red_zone + sizeof fault.instruction;
    *at<uint64_t>(fault.stack) = fault.instruction;
    fault.instruction = handler;
    return true;
}

}
