#include "formats/nvram/package.h"
#include "formats/crc.h"
#include "formats/text.h"
#include <cstddef>

using namespace formats;

namespace {

constexpr uint32_t manifest_magic = 0x306E614D; // "Man0"
constexpr uint32_t descriptor_size = offsetof(pkg_manifest_item_t, entry), crc_size = 4;
constexpr size_t property_header = 3;
constexpr std::string_view begin_of_mark = "Unfinished package ";

// Returns the part of the file between the start of the manifest and the trailer.
bytes manifest_room(bytes file) {
    const auto header = get<pkg_header_t>(file);
    return file.first(file.size() - header.trailer_length).subspan(header.manifest_offset);
}

// Copies a record from a package to a structure of the tool. Packages from other makers may have shorter or longer
// records.
void copy_known(bytes record, std::span<uint8_t> known) {
    std::copy_n(record.begin(), std::min(record.size(), known.size()), known.begin());
}

size_t offset_in(bytes stream, bytes part) { return static_cast<size_t>(part.data() - stream.data()); }

// Lists the properties up to the end mark. Returns false if the value of the last property is longer than the rest of
// the stream; then this property isn't listed.
bool walk(bytes stream, std::vector<pkg_property_t>& found) {
    for (reader in(stream); in.left() >= property_header;) {
        const auto type = in.get<pkg_property>();
        if (type == pkg_property::end) break;
        const bytes value = in.take(in.get<uint16_t>());
        if (!in.ok()) return false;
        found.push_back({type, value});
    }
    return true;
}

void remove_property(std::span<uint8_t> stream, bytes value) {
    const auto rest = stream.subspan(offset_in(stream, value) - property_header);
    const bytes following = rest.subspan(property_header + value.size());
    std::fill(std::copy(following.begin(), following.end(), rest.begin()), rest.end(), 0);
}

// The unfinished mark is the line in the package log that says that the board's programming was interrupted. A mark
// that stores options ends with a CRC of the text before it. Returns this CRC as text.
std::string checksum_of(std::string_view mark) { return format(" %08X\n", crc32(bytes_in(mark))); }

std::string log_column(const std::string& text, size_t longest) {
    return (text.empty() ? "N/A" : text.substr(0, longest)) + '\t';
}

}

pkg_status pkg_get_header(bytes file, pkg_header_t& header) {
    if (file.size() < sizeof header) return pkg_short_file;
    header = get<pkg_header_t>(file);
    if (header.magic != pkg_magic) return pkg_no_magic;
    if (header.manifest_offset < sizeof header || header.manifest_offset > file.size()) return pkg_bad_header;
    return file.size() - header.manifest_offset < header.trailer_length ? pkg_bad_header : pkg_ok;
}

pkg_status pkg_get_prop_stream(bytes file, bytes& stream) {
    pkg_header_t header;
    const pkg_status status = pkg_get_header(file, header);
    if (status == pkg_ok) stream = file.first(header.manifest_offset).subspan(sizeof header);
    return status;
}

pkg_status pkg_get_manifest_header(bytes file, pkg_manifest_hdr_t& manifest) {
    pkg_header_t header;
    if (const pkg_status status = pkg_get_header(file, header)) return status;

    const bytes room = manifest_room(file);
    if (room.size() < sizeof manifest) return pkg_manifest_outside;
    manifest = get<pkg_manifest_hdr_t>(room);
    if (manifest.magic != manifest_magic) return pkg_no_magic;
    return manifest.header_length > room.size() ? pkg_manifest_outside : pkg_ok;
}

pkg_status pkg_get_items(bytes file, std::vector<pkg_manifest_item_t>& items) {
    pkg_manifest_hdr_t manifest;
    if (const pkg_status status = pkg_get_manifest_header(file, manifest)) return status;
    if (manifest.descriptor_size > file.size() || manifest.entry_size > file.size()) return pkg_manifest_outside;
    if (manifest.count > 0 && manifest.entry_size == 0) return pkg_manifest_outside;

    items.clear();
    reader in(manifest_room(file).subspan(manifest.header_length));
    while (items.size() < manifest.count) {
        pkg_manifest_item_t item{};
        copy_known(in.take(manifest.descriptor_size), bytes_of(item).first(descriptor_size));
        copy_known(in.take(manifest.entry_size), bytes_of(item.entry));
        item.description[sizeof item.description - 1] = '\0';
        if (!in.ok() || item_data(file, item).size() != item.entry.data_length) return pkg_manifest_outside;
        items.push_back(item);
    }
    return pkg_ok;
}

pkg_status pkg_get_crc(bytes file, uint32_t& crc) {
    pkg_header_t header;
    if (const pkg_status status = pkg_get_header(file, header)) return status;
    if (header.trailer_length < crc_size) return pkg_short_trailer;
    crc = get<uint32_t>(file.last(crc_size));
    return pkg_ok;
}

const char* pkg_install_action_name(pkg_action action) {
    constexpr const char* names[] = {"Install", "Replace", "Create", "Remove", "Patch"};
    return action <= pkg_action::patch ? names[static_cast<size_t>(action)] : nullptr;
}

std::vector<pkg_property_t> pkg_tlv_list(bytes stream) {
    pkg_get_prop_stream(stream, stream);
    std::vector<pkg_property_t> found;
    walk(stream, found);
    return found;
}

int pkg_tlv_find(bytes stream, pkg_property type, bytes& value) {
    for (const pkg_property_t& property : pkg_tlv_list(stream)) {
        if (property.type != type) continue;
        value = property.value;
        return static_cast<int>(value.size());
    }
    return pkg_no_property;
}

size_t pkg_tlv_end(bytes stream) {
    std::vector<pkg_property_t> found;
    if (!walk(stream, found)) return stream.size();
    return found.empty() ? 0 : offset_in(stream, found.back().value) + found.back().value.size();
}

int pkg_tlv_set(std::span<uint8_t> stream, pkg_property type, bytes value) {
    if (value.size() > UINT16_MAX) return pkg_value_too_long;
    if (std::vector<pkg_property_t> found; !walk(stream, found)) return pkg_value_outside;

    bytes old;
    const bool present = pkg_tlv_find(stream, type, old) >= 0;
    if (present && old.size() >= value.size()) {
        const auto place = stream.subspan(offset_in(stream, old), old.size());
        std::fill(std::copy(value.begin(), value.end(), place.begin()), place.end(), 0);
        return static_cast<int>(old.size());
    }

    const size_t end = pkg_tlv_end(stream) - (present ? property_header + old.size() : 0);
    if (end + property_header + value.size() > stream.size()) return pkg_no_room;
    if (present) {
        remove_property(stream, old);
        // The stream may contain a second property of this type, which has to be replaced, too.
        return pkg_tlv_set(stream, type, value);
    }
    put(stream, end, type);
    put(stream, end + 1, static_cast<uint16_t>(value.size()));
    std::copy(value.begin(), value.end(), stream.subspan(end + property_header).begin());
    return static_cast<int>(value.size());
}

std::string pkg_utc_timestamp(std::time_t time) {
    std::tm at;
    if (!gmtime_r(&time, &at)) return {};
    return format("%04d-%02d-%02d %02d:%02d:%02dZ", at.tm_year + 1900, at.tm_mon + 1, at.tm_mday, at.tm_hour, at.tm_min,
                  at.tm_sec);
}

bytes formats::item_data(bytes file, const pkg_manifest_item_t& item) {
    return slice(file, item.entry.offset, item.entry.data_length);
}

bool formats::item_is_sound(bytes file, const pkg_manifest_item_t& item) {
    return has_checksum(item.entry, item_data(file, item));
}

bool formats::file_is_sound(bytes file) {
    uint32_t crc;
    return pkg_get_crc(file, crc) != pkg_ok || is_sealed(file);
}

std::string formats::property_text(bytes stream, pkg_property type) {
    bytes value;
    pkg_tlv_find(stream, type, value);
    return printable(text_in(value));
}

pkg_action formats::dump_directive(uint16_t type) {
    const bool is_own = is_configuration(type) || type == NVM_TYPE_SYS_CFG || type == NVM_TYPE_FACT_CFG;
    return is_own ? pkg_action::create : pkg_action::install;
}

std::vector<uint8_t> formats::build_package(bytes stream, std::span<const package_item> items) {
    std::vector<uint8_t> file;
    put(file, pkg_header_t{pkg_magic, crc_size, static_cast<uint32_t>(sizeof(pkg_header_t) + stream.size())});
    append(file, stream);
    put(file, pkg_manifest_hdr_t{manifest_magic, sizeof(pkg_manifest_hdr_t), static_cast<uint32_t>(items.size()),
                                 descriptor_size, sizeof(nvm_dir_entry_t)});

    size_t slot = file.size();
    file.resize(slot + items.size() * sizeof(pkg_manifest_item_t));
    for (const package_item& item : items) {
        pkg_manifest_item_t listed{item.directive, {}, item.entry};
        listed.entry.offset = static_cast<uint32_t>(file.size());
        listed.entry.data_length = static_cast<uint32_t>(item.data.size());
        listed.entry.length = std::max(listed.entry.length, listed.entry.data_length);
        put(file, slot, listed);
        slot += sizeof listed;
        append(file, item.data);
        file.resize(listed.entry.offset + size_t{listed.entry.length});
    }
    put(file, crc32(file));
    return file;
}

log_lines formats::package_log_lines(bytes log) {
    const std::string_view text = up_to_nul(text_in(log));
    log_lines lines;
    for (const std::string_view line : split(text.substr(0, text.rfind('\n') + 1), '\n'))
        lines.push_back(std::string(line) + "\n");
    return lines;
}

std::string formats::package_log_line(bytes file, std::time_t time, uint32_t programmed, uint32_t item_mask) {
    constexpr size_t longest_text = 124, longest_date = 60;
    std::string date = property_text(file, pkg_property::date);
    if (date.empty()) date = property_text(file, pkg_property::created_on);
    uint32_t crc = 0;
    const std::string checksum = pkg_get_crc(file, crc) == pkg_ok ? format("%08X", crc) : "N/A";

    return log_column(pkg_utc_timestamp(time), longest_date) +
           log_column(property_text(file, pkg_property::description), longest_text) +
           log_column(property_text(file, pkg_property::version), longest_text) + log_column(date, longest_date) +
           checksum + format("\t%u\t%x\n", programmed, item_mask);
}

std::string formats::unfinished_mark(bytes file, std::string_view options) {
    uint32_t crc = 0;
    if (pkg_get_crc(file, crc) != pkg_ok) crc = crc32(file);
    const std::string text = std::string(begin_of_mark) + format("%08X", crc) + std::string(options);
    return formats::contains(options, "=") ? text + checksum_of(text) : text + "\n";
}

bool formats::is_unfinished_mark(std::string_view line) { return line.starts_with(begin_of_mark); }

std::optional<std::string> formats::stored_in_mark(std::string_view mark, std::string_view option) {
    const size_t start = mark.find(" " + std::string(option) + "="), end = mark.rfind(' ');
    if (start >= end || mark.substr(end) != checksum_of(mark.substr(0, end))) return {};
    const std::string_view value = mark.substr(start + option.size() + 2);
    return std::string(value.substr(0, value.find(' ')));
}

std::vector<uint8_t> formats::package_log_of(std::string_view mark, const log_lines& lines, size_t room) {
    std::string newest;
    for (auto line = lines.rbegin(); line != lines.rend(); ++line) {
        if (!newest.empty() && mark.size() + line->size() + newest.size() >= room) break;
        newest.insert(0, *line);
    }
    std::string text = std::string(mark) + newest;
    // Ends with a NUL, because the flash may still contain the text of an older log after this one.
    text.resize(text.size() / 4 * 4 + 4);
    return {text.begin(), text.end()};
}
