// Prints the messages of commands. Each message has a level, and is printed only if `output` allows this level.
#pragma once
#include "formats/text.h"

// The levels of a message.
enum : uint32_t { print_error = 1, print_warning = 2, print_inform = 3, print_verbose = 4 };

// The colours of a message, numbered like those of the console. Errors are shown in red.
namespace colour {
inline constexpr uint8_t error = 1, success = 2, hidden = 3, attention = 4, progress = 6, plain = 7;
}
inline constexpr uint32_t no_colour = 0xFFFFFFFF;

// Returns the number of characters printed, or 0 if the message wasn't printed because of its level.
int msg_printf(uint32_t colour, uint32_t level, const char* format, ...) __attribute__((format(printf, 3, 4)));

// Prints an ordinary message: without a colour, and at every level.
void say(const char* format, ...) __attribute__((format(printf, 1, 2)));

void msg_set_print_level(uint32_t level); // 1 to 4, at the start 1
uint32_t msg_get_print_level();

namespace shell {

// prints a text of any length at every level, with pauses for the reader, and copies it to the log
void print(std::string_view text);
void complain(std::string_view text); // does the same on the error channel
int refuse(std::string_view text);    // prints TEXT and returns TCL_ERROR, without setting a result

// Sets the function that gets all messages whose level is allowed. Returns the previous one. At first it is `print`.
using message_output = void (*)(std::string_view text);
message_output set_message_output(message_output write);

}
