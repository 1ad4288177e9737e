#pragma once
#include "platform/open_line.h"
#include "platform/platform.h"
#include <string>

namespace platform {

// The process's own console: a terminal, or whatever pipes and files stand in its place. Each end is told
// apart, and only a terminal gets colours and cursor movements. One at a time.
class Terminal : public Console {
public:
    explicit Terminal(Clock& time, int in = 0, int out = 1, int err = 2);
    ~Terminal() override;
    Terminal(const Terminal&) = delete;
    Terminal& operator=(const Terminal&) = delete;

    bool keyboard() const override { return is_keyboard; }
    bool screen() const override { return is_screen; }
    bool write(std::string_view text) override;
    bool write_error(std::string_view text) override;
    bool key_waiting(int real_ms) override;
    int key() override;
    void drop_keys() override;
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

    Clock& clock;
    int input, output, errors;
    bool is_keyboard, is_screen, has_cursor;
    std::string typed; // read from the input, not yet asked for
    size_t taken = 0;
    bool ended = false;
    bool loss_told = false;   // that the output can't be written
    int column = 0;           // of the cursor; the screen's width: behind the last character of a full row
    bool in_sequence = false; // of an escape in the text
    int width = 0;            // of the screen, when it was last written to
    OpenLine line;
};

}
