#include "shell/print.h"
#include "shell/console.h"
#include "shell/display.h"
#include "shell/tcl.h"
#include <cstdarg>
#include <vector>

namespace {

uint32_t level_word = 0xFFFFFF00 | print_error;

// A script may have closed the channel.
void write(int standard, std::string_view text) {
    Tcl_Channel channel = Tcl_GetStdChannel(standard);
    if (!channel) return;

    shell::start_output();

    Tcl_WriteChars(channel, text.data(), static_cast<int>(text.size()));
    Tcl_Flush(channel);
}

}

int msg_printf(uint32_t colour, uint32_t level, const char* format, ...) {
    if ((level & 0xff) > (level_word & 0xff)) return 0;

    va_list arguments, again;
    va_start(arguments, format);
    va_copy(again, arguments);
    const int length = std::vsnprintf(nullptr, 0, format, arguments);
    std::vector<char> text(static_cast<size_t>(length) + 1);
    std::vsnprintf(text.data(), text.size(), format, again);
    va_end(again);
    va_end(arguments);

    if (colour != no_colour) dg_os_set_color(static_cast<uint8_t>(colour));
    shell::print({text.data(), static_cast<size_t>(length)});
    dg_os_reset_color();
    return length;
}

void msg_set_print_level(uint32_t level) { level_word = 0xFFFFFF00 | (level & 0xff); }

uint32_t msg_get_print_level() { return level_word; }

void shell::print(std::string_view text) { write(TCL_STDOUT, text); }

void shell::complain(std::string_view text) { write(TCL_STDERR, text); }
