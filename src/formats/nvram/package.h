// Reads and writes firmware packages. A package is a file with a header, properties, a list of items for the NVRAM (the
// manifest), the data of these items, and a CRC-32 of everything before it.
#pragma once
#include "formats/bytes.h"
#include "formats/nvram/nvram.h"
#include <ctime>
#include <optional>
#include <string>

enum pkg_status : int {
    pkg_ok = 0,
    pkg_no_room = -4,
    pkg_short_file = -9,
    pkg_bad_length = -10,
    pkg_bad_header = -20,
    pkg_no_magic = -21,
    pkg_value_outside = -22,
    pkg_value_too_long = -23,
    pkg_manifest_outside = -24,
    pkg_short_trailer = -25,
    pkg_no_such_kind = -62,
    pkg_no_property = -80,
    pkg_no_version = -88,
};

// clang-format off
enum class pkg_property : uint8_t {
    end, description, device_ids, min_revision, max_revision, created_by, created_on,
    date = 8, version, subsystem_vendor, subsystem, tool
};
// clang-format on
enum class pkg_action : uint8_t { install, replace, create, remove, patch };

struct pkg_header_t {
    uint32_t magic, trailer_length, manifest_offset;
};
struct pkg_manifest_hdr_t {
    uint32_t magic, header_length, count, descriptor_size, entry_size;
};
struct pkg_manifest_item_t {
    pkg_action directive;
    char description[63];
    nvm_dir_entry_t entry; // the offset is that of the data in the file
};
inline constexpr uint32_t pkg_magic = 0x30474B50; // "PKG0"
inline constexpr size_t pkg_stream_size = 512;    // the space for properties in the packages that the tool writes

pkg_status pkg_get_header(formats::bytes file, pkg_header_t& header);
pkg_status pkg_get_prop_stream(formats::bytes file, formats::bytes& stream);
pkg_status pkg_get_manifest_header(formats::bytes file, pkg_manifest_hdr_t& manifest);
// Returns an error if the data of an item isn't completely in the file.
pkg_status pkg_get_items(formats::bytes file, std::vector<pkg_manifest_item_t>& items);
pkg_status pkg_get_crc(formats::bytes file, uint32_t& crc);
const char* pkg_install_action_name(pkg_action action); // returns null if the action is unknown

// The properties of a package are stored one after the other, each with its type, its length and its value.
// pkg_tlv_list() and pkg_tlv_find() also accept a complete package.
struct pkg_property_t {
    pkg_property type;
    formats::bytes value;
};
std::vector<pkg_property_t> pkg_tlv_list(formats::bytes stream);
// Returns the length of the value, or a negative pkg_status.
int pkg_tlv_find(formats::bytes stream, pkg_property type, formats::bytes& value);
size_t pkg_tlv_end(formats::bytes stream);
// Returns the length of the space for the value, or a negative pkg_status.
int pkg_tlv_set(std::span<uint8_t> stream, pkg_property type, formats::bytes value);

std::string pkg_utc_timestamp(std::time_t time); // returns an empty string if TIME is invalid

namespace formats {

bytes item_data(bytes file, const pkg_manifest_item_t& item);
// Whether the data has the checksum that the manifest states. True if the manifest says that the item has no checksum.
bool item_is_sound(bytes file, const pkg_manifest_item_t& item);
// Whether the CRC at the end of the package is correct. True if the package has none.
bool file_is_sound(bytes file);
// Returns the value of a property as a printable text, or an empty string if the property doesn't exist.
std::string property_text(bytes stream, pkg_property type);

struct package_item {
    pkg_action directive;
    nvm_dir_entry_t entry; // build_package() fills in the offset and the data length
    bytes data;
};
// Returns the directive that an item gets when the tool makes a package from a board's NVRAM. Configuration gets a
// directive that doesn't replace the configuration of another board.
pkg_action dump_directive(uint16_t type);
std::vector<uint8_t> build_package(bytes stream, std::span<const package_item> items);

// The package log is an item of the NVRAM: a text with one line for each package that was programmed. While a package
// is being programmed, the log begins with the unfinished mark, a line which says that the programming isn't finished.
// It is the only line without tabs.
using log_lines = std::vector<std::string>;
log_lines package_log_lines(bytes log); // an incomplete last line is left out
std::string package_log_line(bytes file, std::time_t time, uint32_t programmed, uint32_t item_mask);
std::string unfinished_mark(bytes file, std::string_view options); // OPTIONS begin with a blank, or are empty
bool is_unfinished_mark(std::string_view line);
// The unfinished mark can hold data for the options of the interrupted run, in the form "OPTION=VALUE". Returns the
// value for OPTION, or nothing if the mark is damaged or doesn't contain this option.
std::optional<std::string> stored_in_mark(std::string_view mark, std::string_view option);
// Returns the package log that consists of MARK and LINES. If ROOM bytes aren't enough, the oldest lines are left out.
// The last byte is always a NUL.
std::vector<uint8_t> package_log_of(std::string_view mark, const log_lines& lines, size_t room);

}
