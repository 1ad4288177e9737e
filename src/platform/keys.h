#pragma once

// The codes of the keys that aren't characters. Every other key has the code of its character.
enum : int {
    key_end_of_input = -1,
    key_ctrl_c = 3,
    key_backspace = 8,
    key_up = 20,
    key_down = 21,
    key_left = 22,
    key_right = 23,
    key_home = 24,
    key_end = 25,
    key_escape = 27,
    key_delete = 28,
    key_f1 = 29,
    key_f3 = 30,
};

namespace platform {

// Returns the key for a typed character, usually the character itself. Returns 0 if the list above uses the character's
// code for another key: the tool ignores such a character.
constexpr int key_of_character(int character) {
    constexpr int ctrl_u = 0x15, delete_backwards = 0x7F;
    if (character == ctrl_u) return key_escape; // clears the line as well
    if (character == delete_backwards) return key_backspace;
    const bool is_taken = (character >= key_up && character <= key_end) || character == key_delete ||
                          character == key_f1 || character == key_f3;
    return is_taken ? 0 : character;
}

}
