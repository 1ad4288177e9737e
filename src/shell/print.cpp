#include "shell/print.h"
#include "shell/console/console.h"
#include "shell/display.h"
#include "shell/tcl.h"
#include <utility>

namespace {

constexpr uint32_t level_bits = 0xFF; // a level may be a trace code, which has classes above these bits

uint32_t print_level = print_error;
shell::message_output write_message = shell::print;

// Writes to a standard channel, unless a script has closed it.
void write(int standard, std::string_view text) {
    Tcl_Channel channel = Tcl_GetStdChannel(standard);
    if (!channel) return;

    shell::start_output();
    Tcl_WriteChars(channel, text.data(), static_cast<int>(text.size()));
    Tcl_Flush(channel);
}

int print_message(uint32_t colour, uint32_t level, const char* format, va_list arguments) {
    if ((level & level_bits) > print_level) return 0;

    const std::string text = format_list(format, arguments);
    if (colour != no_colour) dg_os_set_color(static_cast<uint8_t>(colour));
    write_message(text);
    dg_os_reset_color();
    return static_cast<int>(text.size());
}

}

int msg_printf(uint32_t colour, uint32_t level, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    const int length = print_message(colour, level, format, arguments);
    va_end(arguments);
    return length;
}

void say(const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    print_message(no_colour, print_error, format, arguments);
    va_end(arguments);
}

void msg_set_print_level(uint32_t level) { print_level = level & level_bits; }

uint32_t msg_get_print_level() { return print_level; }

void shell::print(std::string_view text) { write(TCL_STDOUT, text); }

shell::message_output shell::set_message_output(message_output write) { return std::exchange(write_message, write); }

void shell::complain(std::string_view text) { write(TCL_STDERR, text); }

int shell::refuse(std::string_view text) {
    print(text);
    return TCL_ERROR;
}
