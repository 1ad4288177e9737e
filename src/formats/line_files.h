// Reads the text files that a production line gives to the tool: command-line arguments, serial numbers, and
// descriptions of devices.
#pragma once
#include "formats/text.h"
#include <optional>

std::vector<std::string> parse_text_file_args(std::string_view text);

// Skips empty lines and comments. The next line must have the form KEYWORD = VALUE. Returns the value. If the line has
// another form, returns an empty string, and adds an error message to MESSAGES. COMMENTS gets the number of comment
// lines before this line.
std::string batch_read_keyword_file(std::string_view text, std::string_view keyword, unsigned& comments,
                                    std::string& messages);

// Check whether TEXT is a serial number in the customer's format 1, 2, 3 or 4. They return an error message, or an
// empty string.
std::string sn_check_fmt1(const std::string& text);
std::string sn_check_fmt2(const std::string& text);
std::string sn_check_fmt3(const std::string& text);
std::string sn_check_fmt4(const std::string& text);

namespace formats {

std::string_view without_comment(std::string_view line); // a comment begins with a #

// The lines of a description file that belong to one device, such as "dev1 GEN3 x8 cfw= 1. 2. 3. 4 BOARD=NAME".
using device_lines = std::vector<std::string_view>;
device_lines lines_of_device(std::string_view text, uint32_t number);

struct pcie_link {
    std::string_view width, speed; // as the list of devices prints them; empty if any is allowed
};

// Returns whether the rest of a line begins with VALUE, and VALUE is complete there: "1.2" isn't found in "1.23". The
// caller has to pass the value that it expects. Versions contain blanks, so the line alone doesn't show where its value
// ends.
bool begins_with_value(std::string_view rest_of_line, std::string_view value);

}

formats::pcie_link readdev_get_pcie(const formats::device_lines& lines);
// Returns the text after "KEY=", up to the end of the line. Returns nothing if no line contains "KEY=".
std::optional<std::string_view> readdev_get_value(const formats::device_lines& lines, std::string_view key);
std::optional<std::string_view> readdev_get_board(const formats::device_lines& lines);
