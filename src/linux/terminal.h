#pragma once
#include "adapter/clock.h"
#include "linux/open_line.h"
#include "platform/platform.h"
#include <string>

namespace platform {

// The console of the process. Input and output can each be a terminal, a pipe or a file. Only a terminal gets colours
// and movements of the cursor. There can be only one object of this class at a time.
class Terminal : public Console {
public:
    explicit Terminal(adapter::Clock& time, int in = 0, int out = 1, int err = 2);
    ~Terminal() override;
    Terminal(const Terminal&) = delete;
    Terminal& operator=(const Terminal&) = delete;

    bool keyboard() const override { return is_keyboard; }
    bool screen() const override { return is_screen; }
    bool write(std::string_view text) override;
    bool write_error(std::string_view text) override;
    bool key_waiting(int real_ms) override;
    int key() override;
    bool drop_keys() override;
    void drop_line_end() override;
    void colour(int attribute) override;
    void clear() override;
    void move_cursor(int row, int column) override;
    void save_cursor() override;
    void restore_cursor() override;

private:
    bool fill(int real_ms);
    bool input_ready(int real_ms);
    int next_byte(int real_ms);
    int escape_sequence();
    void control(std::string_view sequence);
    std::string follow_cursor(std::string_view text);
    void redraw_line();

    adapter::Clock& clock;
    int input, output, errors;
    bool is_keyboard, is_screen, has_cursor;
    std::string typed; // What was read from the input, of which the first TAKEN bytes were already returned as keys.
    size_t taken = 0;
    bool ended = false;
    bool loss_told = false; // whether the user was already told that the output can't be written
    // The column of the cursor. It equals the screen's width if the cursor is after the last character of a full row.
    int column = 0;
    bool in_sequence = false; // whether the text that is being printed is inside an escape sequence
    int width = 0;            // the screen's width when something was last printed
    OpenLine line;
};

}
