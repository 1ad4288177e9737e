// The input is read as a package file, as a stream of properties, and as the package log.
#include "formats/nvram/package.h"
#include "target.h"

void fuzz(formats::bytes data) {
    std::vector<pkg_manifest_item_t> items;
    if (pkg_get_items(data, items) == pkg_ok) {
        for (const pkg_manifest_item_t& item : items) {
            require(formats::item_data(data, item).size() == item.entry.data_length);
            formats::item_is_sound(data, item);
        }
    }

    const std::string line = formats::package_log_line(data, 0, 1, 1);
    require(std::count(line.begin(), line.end(), '\t') == 6 && line.find('\n') == line.size() - 1);
    formats::log_lines lines = formats::package_log_lines(data);
    lines.push_back(line);
    const std::string mark = formats::unfinished_mark(data, " -keep_mac=0");
    const std::vector<uint8_t> log = formats::package_log_of(mark, lines, 1024);
    require(log.size() <= 1024 && log.back() == 0 && formats::package_log_lines(log).front() == mark);
    for (const std::string& old : lines) formats::stored_in_mark(old, "-keep_mac");

    std::vector<uint8_t> stream(data.begin(), data.end());
    if (pkg_tlv_set(stream, pkg_property::version, formats::bytes_in("1.2.3")) >= 0)
        require(formats::property_text(stream, pkg_property::version) == "1.2.3");
}
