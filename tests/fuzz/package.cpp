// A package file; and the same bytes as a stream of properties, and as the package log.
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
    lines.insert(lines.end(), {line, formats::package_log_mark(data, " -keep_mac")});
    const std::vector<uint8_t> log = formats::package_log_of(lines, 512);
    require(log.size() <= 512 && formats::is_package_mark(formats::package_log_lines(log).back()));

    std::vector<uint8_t> stream(data.begin(), data.end());
    if (pkg_tlv_set(stream, pkg_property::version, formats::bytes_in("1.2.3")) >= 0)
        require(formats::property_text(stream, pkg_property::version) == "1.2.3");
}
