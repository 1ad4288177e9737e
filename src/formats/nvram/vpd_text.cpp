#include "formats/nvram/vpd_text.h"
#include "formats/text.h"
#include <charconv>
#include <cstdio>

namespace formats {

namespace {

constexpr size_t largest_area = 512, longest_name = 13, keyword_length = 2;
constexpr size_t npos = std::string_view::npos;

enum class region { none, read_only, writable };

struct description : vpd_description { // the state while a file is read
    region inside = region::none;
};

std::string error(const std::string& text) { return "VPD file parsing error: " + printable(text) + "\n"; }

// Returns what follows MARK in a title such as "[REGION = VPD-R, 200]", up to the bracket.
std::string_view title_value(std::string_view line, char mark) {
    const size_t at = line.find(mark, line.find('='));
    if (at == npos) return {};
    line.remove_prefix(at + 1);
    return trimmed(line.substr(0, line.find(']')));
}

// The functions read_revision, read_region and so on return an error message, or an empty string.
std::string read_revision(description& vpd, std::string_view line) {
    const std::string_view value = title_value(line, '=');
    if (hex_number(value.substr(0, value.find(' ')), vpd.revision) && vpd.revision == vpd_revision) return {};
    return error(format("VPD-R version is not as expected version %d", vpd_revision));
}

std::string read_region(description& vpd, std::string_view line) {
    if (line.find("VPD-R") == npos) {
        vpd.inside = region::writable;
        return line.find("VPD-W") != npos ? "" : error("Unknown region title, should be either VPD-R or VPD-W");
    }
    vpd.inside = region::read_only;
    const std::string_view size = title_value(line, ',');
    if (std::from_chars(size.data(), size.data() + size.size(), vpd.size).ec != std::errc{})
        return error("VPD-R size invalid");
    if (vpd.size % 4 != 0) return error("VPD-R size should be a multiple of 4");
    if (vpd.size > largest_area) return error(format("VPD-R size exceed maximum allowed size %zu", largest_area));
    return {};
}

std::string check_name(std::string& name) {
    const auto too_long = [&](size_t most) {
        return error(format("field name (%s) string length is longer than %zu", name.c_str(), most));
    };
    if (name.size() > longest_name) return too_long(longest_name);
    if (vpd_check_field_name(name) != 0 || name.size() < keyword_length) {
        return error("field name " + name + " is incorrect") +
               error("field name should be PRODUCT NAME/PN/EC/MN/SN/FN/CC/FC/YB/Vx");
    }
    return name == "PRODUCT NAME" || name.size() == keyword_length ? "" : too_long(keyword_length);
}

std::string add_field(vpd_table_t& table, std::string name, std::string_view type, std::string_view data) {
    if (std::string complaint = check_name(name); !complaint.empty()) return complaint;

    const bool binary = str_to_upper(type) == "BINARY";
    if (!binary && str_to_upper(type) != "TEXT")
        return error("field type " + std::string(type) + " is incorrect") +
               error("field type should be Text or Binary");
    if (data.size() > vpd_longest_value)
        return error(format("field data string length is longer than %zu", vpd_longest_value));
    if (data.empty()) return error("field data is empty");

    std::string value(data);
    if (name == "PRODUCT NAME") {
        table.identifier = value;
        return {};
    }
    if (binary && !hex_bytes(data, value)) return error("field data should be hexadecimal bytes, with blanks between");
    table.tags.push_back({name, value});
    return {};
}

std::string read_field(description& vpd, std::string_view line) {
    if (vpd.inside == region::none) return {};
    if (vpd.inside == region::writable) return "VPD-W fields are not supported\n";

    const size_t equals = line.find('='), comma = line.find(',', equals), open = line.find('"', comma);
    const size_t close = open == npos ? npos : line.find('"', open + 1);
    if (close == npos) {
        return "VPD file incorrect format: in line [" + printable(line.substr(0, line.find_first_of(" \t\r"))) +
               "]\nVPD file incorrect format: should be <field name> = <Text|Binary>, \"<data>\", and a newline at "
               "the end of the file\n";
    }
    const auto between = [&](size_t before, size_t end) { return trimmed(line.substr(before + 1, end - before - 1)); };
    return add_field(vpd.table, std::string(trimmed(line.substr(0, equals))), between(equals, comma),
                     between(open, close));
}

std::string read_line(description& vpd, std::string_view line) {
    if (line.starts_with('#') || line.starts_with(';') || line.find_first_of("=,") == npos) return {};

    // The data after the quotation mark is cut off, because it may contain the words REVISION and REGION.
    const std::string title = str_to_upper(line.substr(0, line.find('"')));
    if (title.find("REVISION") != npos) return read_revision(vpd, title);
    if (title.find("REGION") != npos) return read_region(vpd, title);
    return read_field(vpd, line);
}

std::string read_description(description& vpd, std::string_view text) {
    for (const std::string_view line : split(text, '\n')) {
        if (std::string complaint = read_line(vpd, line); !complaint.empty()) return complaint;
    }
    if (vpd.table.tags.empty()) return error("either empty or doesn't include [REGION=VPD-R] title");
    return vpd.table.identifier.empty() ? error("Missing Product Name") : "";
}

bool read_patch_line(const char* line, vpd_tag_t& tag) {
    char region_letter, name[2], value[256];
    if (std::sscanf(line, "%c.%c%c = Text,\"%255[^\"]\"", &region_letter, name, name + 1, value) != 4 &&
        std::sscanf(line, "%c.%c%c = \"%255[^\"]\"", &region_letter, name, name + 1, value) != 4 &&
        std::sscanf(line, "%c%c = Text,\"%255[^\"]\"", name, name + 1, value) != 3 &&
        std::sscanf(line, "%c%c = \"%255[^\"]\"", name, name + 1, value) != 3)
        return false;

    tag = {std::string(name, sizeof name), value};
    return true;
}

}

size_t vpd_description::required_size() const {
    return calc_vpd_info_total_length(table) - 2 * vpd_header_size + (revision ? sizeof revision : 0);
}

bool read_vpd_text(vpd_description& vpd, std::string_view text, std::string& complaints) {
    description read;
    const std::string complaint = read_description(read, text);
    complaints += complaint;
    vpd = read;
    return complaint.empty();
}

std::vector<uint8_t> vpd_image_of(const vpd_description& vpd, std::string& complaints) {
    if (vpd.required_size() > vpd.size) {
        complaints += format("VPD image size required (%zu) is less than declared size in file (%zu)\n",
                             vpd.required_size(), vpd.size);
        return {};
    }
    std::vector<uint8_t> image = create_vpd_image(vpd.table, vpd.size, vpd.revision, complaints);
    if (image.empty()) complaints += "Failed to create VPD image!\n";
    return image;
}

std::vector<uint8_t> vpd_text_to_image(std::string_view text, std::string& complaints) {
    vpd_description vpd;
    return read_vpd_text(vpd, text, complaints) ? vpd_image_of(vpd, complaints) : std::vector<uint8_t>{};
}

std::string vpd_table_to_text(const vpd_table_t& table) {
    const auto is_plain = [](const std::string& data) {
        return trimmed(data) == data &&
               std::all_of(data.begin(), data.end(), [](char c) { return c >= ' ' && c <= '~' && c != '"'; });
    };
    vpd_table_t described{table.identifier, {}, {}};
    const auto size = [&] { return calc_vpd_info_total_length(described) / 4 * 4 + 4; };
    std::string lines, left_out, text;
    for (const vpd_tag_t& tag : table.tags) {
        if (tag.data.empty()) continue; // the format of the file doesn't allow empty values
        const bool plain = is_plain(tag.data);
        const std::string value = plain ? tag.data : hex_text(tag.data, " ");
        std::string name = printable(tag.name);
        const std::string line = name + (plain ? " = Text, \"" : " = Binary, \"") + value + "\"\n";
        described.tags.push_back(tag);
        if (check_name(name).empty() && size() <= largest_area && value.size() <= vpd_longest_value) {
            lines += line;
        } else {
            described.tags.pop_back();
            left_out += "# " + line;
        }
    }
    if (!table.writable.empty()) text = "# This file can't contain the writable fields (VPD-W).\n";
    text += format("[REVISION = %u]\n[REGION = VPD-R, %zu]\nPRODUCT NAME = Text, \"%s\"\n", vpd_revision, size(),
                   printable(table.identifier).c_str());
    if (!left_out.empty())
        left_out = "# This file can't contain these fields. Write them afterwards with \"vpd write\", if it knows "
                   "their names:\n" +
                   left_out;
    return text + lines + left_out;
}

bool patch_vpd_table(vpd_table_t& table, std::string_view patch) {
    for (const std::string_view line : split(up_to_nul(patch), '\n')) {
        vpd_tag_t wanted;
        if (!read_patch_line(std::string(line).c_str(), wanted)) continue;

        vpd_tag_t* const tag = table.find(wanted.name);
        if (!tag) continue;
        if (wanted.data.size() > vpd_longest_value) return false;
        tag->data = wanted.data;
    }
    return true;
}

}
