// The input is a text file from the production line. It is read as each kind of these files.
#include "formats/line_files.h"
#include "formats/mac_files.h"
#include "target.h"

void fuzz(formats::bytes data) {
    const std::string text(formats::text_in(data));
    std::string messages, mac;
    unsigned comments;
    for (const std::string& word : parse_text_file_args(text)) {
        require(!word.empty() && (batch_parse_mac(word, mac) != 0 || formats::mac_plus(mac, 0) == mac));
    }
    const std::string serial = batch_read_keyword_file(text, "serial_number", comments, messages);
    for (const auto check : {sn_check_fmt1, sn_check_fmt2, sn_check_fmt3, sn_check_fmt4}) check(serial);

    const formats::device_lines lines = formats::lines_of_device(text, 1);
    readdev_get_pcie(lines);
    formats::begins_with_value(readdev_get_value(lines, "cfw").value_or(""), " 1. 1. 0. 0");

    if (auto range = tcl_al_read_fmac(text); range && tcl_al_get_fmac(*range, 2, mac) == 0)
        require(tcl_al_read_fmac(formats::mac_range_text(*range))->next == mac_str_lo24_to_u32(mac) + 2);
    if (const auto profile = parse_profile_file(text, "", messages)) {
        for (const auto& record : profile->records) require(record.increment < profile->stride);
    }
}
