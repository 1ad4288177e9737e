// Messages of the commands, for people: filtered by level, written as data.
#pragma once
#include "formats/text.h"

// Levels of a message.
enum : uint32_t { print_error = 1, print_warning = 2, print_inform = 3, print_verbose = 4 };

// Colours of a message, numbered as the console's; that of errors shows as red.
namespace colour {
inline constexpr uint8_t error = 1, success = 2, hidden = 3, attention = 4, progress = 6, plain = 7;
}
inline constexpr uint32_t no_colour = 0xFFFFFFFF;

// Answers the number of characters printed, 0 when the level is filtered out.
int msg_printf(uint32_t colour, uint32_t level, const char* format, ...) __attribute__((format(printf, 3, 4)));

// The usual message: no colour, shown at every level.
void say(const char* format, ...) __attribute__((format(printf, 1, 2)));

void msg_set_print_level(uint32_t level); // 1 to 4; at the start 1
uint32_t msg_get_print_level();

namespace shell {

void print(std::string_view text);    // any length, unfiltered, by way of the pager and the log
void complain(std::string_view text); // the same, to those who read errors
int refuse(std::string_view text);    // prints it, and answers TCL_ERROR without a result

// Where the messages that pass the level go. Answers the one before; at first that is `print`.
using message_output = void (*)(std::string_view text);
message_output set_message_output(message_output write);

}
