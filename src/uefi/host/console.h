#pragma once
#include "platform/platform.h"

namespace platform {

// The console of the firmware: its text screen, its serial terminals and all their keyboards.
class FirmwareConsole : public Console {
public:
    FirmwareConsole();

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
    const bool is_keyboard, is_screen;
    const long usual_colours;
    long saved_cursor = 0; // as the loader returns it
    int next_key = 0;      // a key that key_waiting() has already read, or 0
};

}
