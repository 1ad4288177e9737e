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
