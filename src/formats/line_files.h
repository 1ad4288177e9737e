// The texts that a production line hands to the tool: parameters, serial numbers, descriptions of devices.
// What a reader has to tell, it adds to MESSAGES.
#pragma once
#include "formats/text.h"
#include <optional>

std::vector<std::string> parse_text_file_args(std::string_view text);

// The value of "KEYWORD = VALUE"; empty: there is none. COMMENTS counts the lines that were skipped before it.
std::string batch_read_keyword_file(std::string_view text, std::string_view keyword, unsigned& comments,
                                    std::string& messages);

// Why a text is no serial number of the format; empty: it is one.
std::string sn_check_fmt1(const std::string& text);
std::string sn_check_fmt2(const std::string& text);
std::string sn_check_fmt3(const std::string& text);
std::string sn_check_fmt4(const std::string& text);

namespace formats {

// The lines of a description that tell of one device: "dev1 GEN3 x8 cfw= 1. 2. 3. 4 BOARD=NAME".
using device_lines = std::vector<std::string_view>;
device_lines lines_of_device(std::string_view text, uint32_t number);

struct pcie_link {
    std::string_view width, speed; // as in the list of devices; empty: any
};

// Versions hold blanks, so where a value ends shows only beside the one that it is compared with.
bool begins_with_value(std::string_view rest_of_line, std::string_view value);

}

formats::pcie_link readdev_get_pcie(const formats::device_lines& lines);
std::optional<std::string_view> readdev_get_value(const formats::device_lines& lines, std::string_view key); // and on
std::optional<std::string_view> readdev_get_board(const formats::device_lines& lines);
