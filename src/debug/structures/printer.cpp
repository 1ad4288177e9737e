#include "debug/structures/printer.h"
#include "debug/format.h"
#include "debug/structures/notation.h"
#include "debug/structures/values.h"
#include "shell/console/console.h"
#include "shell/print.h"
#include <algorithm>
#include <cstdlib>

namespace debug {
namespace {

using firmware::filter;
using firmware::form;
using firmware::layout;
using firmware::member;
using bytes = std::span<const uint8_t>;

constexpr int depth_of_unused = 99; // from this depth on, unused completion rings and channels are printed, too

// A copy of a structure, and how many levels of inner structures are to be printed.
struct record {
    const layout& type;
    bytes data;
    int depth;

    uint64_t operator[](const member& field) const { return firmware::value_of(firmware::bytes_of(data, field)); }
    record inner(const member& field, uint32_t index = 0) const {
        return {*field.holds.type, firmware::element(data, field, index), depth - (field.holds.count ? 2 : 1)};
    }
};

bool is_number(form shown) { return shown <= form::number; }
bool is_one_value(form shown) { return shown >= form::text && shown <= form::dcbx_entries; }

int64_t number_in(const member& field, bytes data) {
    const int unused = field.shown == form::signed_dec ? 64 - 8 * field.holds.width : 0;
    return static_cast<int64_t>(firmware::value_of(data) << unused) >> unused;
}

bool holds(const firmware::condition& wanted, const record& in) {
    if (!wanted.members || in.depth >= wanted.or_from_depth) return true;

    return std::ranges::any_of(formats::split(wanted.members, ' '), [&](std::string_view name) {
        const uint64_t value = in[*in.type.find(name)];
        return wanted.equals ? value == wanted.equals : (value & wanted.mask) != 0;
    });
}

bool is_worth_showing(const record& in, const member& array, uint32_t index) {
    constexpr uint32_t valid_queue = 1 << 2, no_ring = 0xFFFF, no_completion_ring = 0xFFFE, channel_bits = 0x1FFFFFFF;
    const auto value = [&] { return firmware::get(in.data, array, index); };
    switch (array.with.elements) {
    case filter::all: break;
    case filter::valid: return value() & valid_queue;
    case filter::with_queues: return holds({"max_queue_cnt"}, in.inner(array, index));
    case filter::used_ring: return value() != no_ring;
    case filter::used_completion_ring: return value() < no_completion_ring || in.depth >= depth_of_unused;
    case filter::used_channel: return index < 2 || (value() & channel_bits) || in.depth >= depth_of_unused;
    }
    return true;
}

// Whether the structure IN is printed. It isn't printed if it is an empty entry. Some structures also contain their own
// size. If this size differs by more than a tenth from the size that the tool knows, the structure belongs to another
// version of the firmware, or there is no structure at this place. In this case, a message is added to TEXT instead.
bool may_show(std::string& text, const record& in) {
    if (!holds(in.type.with.key, in)) return false;
    const member* const told = in.type.find("actual_size");
    if (!told || std::abs(static_cast<int64_t>(in[*told]) - in.type.size) <= in.type.size / 10) return true;

    text += fill("sizeof(%s_t) = %d != actual_size(%d)\n", {in.type.name, in.type.size, in[*told]});
    return false;
}

bool has_names(const member& field) { return field.with.names || field.with.valid; }

std::string padded(std::string text, size_t width) {
    if (text.size() < width) text.resize(width, ' ');
    return text;
}

// Returns the name of VALUE, padded to the length of the longest name that the member's values have.
std::string name_of(const member& field, int64_t value) {
    const std::string name = field.name;
    if (field.with.valid) {
        if (value != field.with.valid) return "Unknown data->" + name;
        return "VALID DATA->" + str_to_upper(name);
    }
    const naming found = name_in(field.with.names, value);
    return padded(found.name.empty() ? "Unknown data->" + name : std::string(found.name),
                  std::max<size_t>(field.with.name_width, found.longest));
}

std::string name_of(const member& field, const bit_group& group, uint64_t value) {
    const naming found = name_in(group.names, group.of(value));
    if (!found.name.empty()) return padded(std::string(found.name), found.longest);
    return padded(fill("Unknown (data->%s%s & 0x%x)", {field.name, field.holds.count ? "[idx]" : "", group.mask}),
                  found.longest);
}

std::string groups_of(const member& field, uint64_t value) {
    std::string text;
    for (const bit_group& group : bit_groups(field.with.groups)) {
        text += fill("  %s:%d", {group.title, group.of(value)});
        if (!group.names.empty()) text += ' ' + name_of(field, group, value);
        if (group.ends_line) text += '\n';
    }
    return text;
}

std::string in_hex(const member& field, int64_t value) { return format("0x%0*lx", 2 * field.holds.width, value); }

std::string number_text(const member& field, int64_t value) {
    switch (field.shown) {
    case form::hex: return in_hex(field, value);
    case form::hexdec: return in_hex(field, value) + format(" (%lu decimal)", value);
    case form::dec: return format("%lu decimal", value);
    case form::signed_dec: return format("%li decimal", value);
    default: return format("%ld", value);
    }
}

// Returns a note if VALUE is outside the member's bounds, or an empty string. FORMAT contains one %s, which becomes
// "Too small" or "Too big".
std::string bounds_note(const char* format, const member& field, int64_t value) {
    const auto [least, most] = field.with.bounds;
    if (!most || (value >= least && value <= most)) return "";
    return fill(format, {value < least ? "Too small" : "Too big"});
}

std::string scalar_lines(const member& field, bytes data) {
    const std::string label = fill("%-20s : ", {field.name});
    if (!is_number(field.shown)) return label + in_words(field.shown, data) + '\n';

    const int64_t value = number_in(field, data);
    const std::string number = label + number_text(field, value) + bounds_note("(INVALID: %s)", field, value);
    const std::string groups = groups_of(field, static_cast<uint64_t>(value));
    return has_names(field) ? number + '\t' + groups + ' ' + name_of(field, value) + '\n' : number + '\n' + groups;
}

// Returns the title of an array. It is padded as if the array's last index always had two digits.
std::string array_head(const member& array) {
    return fill(padded(array.name + std::string("[0..%d]"), 15) + " (%d-byte):",
                {array.holds.count - 1, array.holds.width});
}

std::string element_text(const member& array, uint32_t index, bytes data) {
    if (!is_number(array.shown)) return in_words(array.shown, data);

    const int64_t value = number_in(array, data);
    if (array.shown == form::signed_dec) return fill(" %2d: %4i ", {index, value});
    if (array.shown == form::dec) return fill(array.holds.width == 1 ? " %2d: %2u " : " %2d: %8u ", {index, value});
    return fill(" %2d: %s ", {index, in_hex(array, value)}) + groups_of(array, static_cast<uint64_t>(value));
}

void add_elements(std::string& text, const record& in, const member& array) {
    const bool in_lines = is_number(array.shown) && !array.with.groups;
    const uint32_t per_line = array.holds.width == 4 ? 4 : 8;
    for (uint32_t index = 0; index < array.holds.count; index++) {
        if (!is_worth_showing(in, array, index)) continue;
        text += element_text(array, index, firmware::element(in.data, array, index));
        if (in_lines && index % per_line == per_line - 1) text += '\n';
    }
    if (!array.with.groups) text += '\n';
}

std::string hole_line(const layout& type, const member& hole) {
    const member *const before = &hole - 1, *const after = &hole + 1;
    if (&hole == &type.members.back())
        return fill(">>>>>>>>>>>> HOLE after %s of %s_t : %d bytes <<<<<<<<<<<<<\n",
                    {before->name, type.name, hole.size()});
    return fill(">>>>>>>>>>>> HOLE: %s to %s : %d bytes <<<<<<<<<<<<<\n", {before->name, after->name, hole.size()});
}

// A cell of a table: the title of its column, and the value of one record in this column.
struct cell {
    std::string_view title;
    value content;
    std::string_view conversion = "%s"; // used if the layout has no format for the whole row

    std::string text() const { return fill(conversion, {content}); }

    // Returns the column's width. The column must have room for its title, for any 32-bit number, and for the first
    // line of this value.
    size_t width() const {
        const size_t usual = std::max<size_t>(title.size() + 1, 11) + (conversion.starts_with("0x") ? 2 : 0);
        const std::string held = text();
        return std::max(usual, std::min(held.find('\n'), held.size()) + 1);
    }
};

std::string elements_in_a_row(const member& array, bytes data) {
    std::string text;
    for (uint32_t index = 0; index < array.holds.count; index++) {
        const bytes element = firmware::element(data, array, index);
        const auto value = static_cast<int64_t>(firmware::value_of(element));
        text += is_number(array.shown) ? ' ' + in_hex(array, value) : in_words(array.shown, element);
    }
    return text;
}

cell number_cell(const member& field, int64_t value) {
    if (has_names(field)) return {field.name, name_of(field, value)};
    if (const std::string note = bounds_note("(%s)", field, value); !note.empty())
        return {field.name, std::to_string(value) + note};
    return {field.name, value, field.shown == form::hex ? "0x%lx" : field.shown == form::signed_dec ? "%ld" : "%lu"};
}

// Returns the cells that a member has in a row. There are none for structures, for gaps and for members that the tool
// can't decode.
std::vector<cell> cells_of(const record& in, const member& field) {
    if (field.shown >= form::structure || field.shown == form::dcbx_entries) return {};
    if (field.holds.count && !is_one_value(field.shown)) return {{field.name, elements_in_a_row(field, in.data)}};

    const bytes data = firmware::bytes_of(in.data, field);
    if (!is_number(field.shown)) {
        const char* const title = field.with.title ? field.with.title : field.name;
        return {{title, in_words(field.shown, data), field.shown == form::text ? "%-20s\n" : "%s"}};
    }
    if (!field.with.groups) return {number_cell(field, number_in(field, data))};

    std::vector<cell> cells;
    for (const bit_group& group : bit_groups(field.with.groups)) {
        const bool by_name = field.with.named_in_rows && !group.names.empty();
        cells.push_back({group.title, by_name ? value(name_of(field, group, in[field])) : group.of(in[field])});
    }
    return cells;
}

std::string header_from_members(const record& in) {
    std::string header = padded("idx", 14);
    for (const member& field : in.type.members) {
        for (const cell& column : cells_of(in, field)) header += padded(std::string(column.title), column.width());
        if (field.shown == form::hole) header += '@';
    }
    return header;
}

std::string table_header(const record& in) {
    const auto& given = in.type.with.columns;
    std::string header = given.header ? given.header : header_from_members(in);
    const size_t rule = given.rule ? given.rule : header.size() - static_cast<size_t>(std::ranges::count(header, '@'));
    for (const member& field : in.type.members) {
        if (field.shown != form::hole) continue;
        header.replace(header.find('@'), 1, in.depth >= depth_of_holes ? fill(" HOLE(%d) ", {field.size()}) : "");
    }
    return header + '\n' + std::string(rule, '=') + '\n';
}

std::string row_from_members(const record& in, uint32_t index) {
    std::string row = fill(" 0x%-11x", {index});
    for (const member& field : in.type.members) {
        for (const cell& column : cells_of(in, field)) {
            const std::string text = column.text();
            row += text.ends_with('\n') ? text : padded(text + ' ', column.width());
        }
    }
    return row + '\n';
}

std::string row_as_given(const record& in, uint32_t index) {
    std::vector<value> values = {index};
    for (const member& field : in.type.members)
        for (cell& column : cells_of(in, field)) values.push_back(std::move(column.content));
    return fill(in.type.with.columns.row, values);
}

void add_row(std::string& text, const record& in, uint32_t index) {
    if (in.depth < 0) return;
    if (index == 0) text += table_header(in);
    if (may_show(text, in)) text += in.type.with.columns.row ? row_as_given(in, index) : row_from_members(in, index);
}

// Adds a member to TEXT. The member must not be a structure itself.
void add_plain(std::string& text, const record& in, const member& field) {
    const bytes data = firmware::bytes_of(in.data, field);
    if (!field.holds.count || field.shown == form::text) {
        text += scalar_lines(field, data);
    } else if (is_one_value(field.shown)) {
        text += array_head(field) + ' ' + in_words(field.shown, data) + '\n';
    } else {
        text += array_head(field) + '\n';
        if (in.depth > 0) add_elements(text, in, field);
    }
}

// Adds the members of a structure to TEXT. If a member is a structure itself, its own members follow, as long as the
// depth of IN allows it. Returns false if the structure IN isn't printed.
bool add_structure(std::string& text, const record& in) {
    if (in.depth < 0 || !may_show(text, in)) return false;

    text += fill("Expected %s size = %d bytes\n", {in.type.name, in.type.size});
    for (const member& field : in.type.members) {
        if (!holds(field.with.only_if, in)) continue;

        switch (field.shown) {
        case form::hole:
            if (in.depth >= depth_of_holes) text += hole_line(in.type, field);
            break;
        case form::lldp_config: text += "Not sure how to decode lldp_cfg of type struct_data_lldp_port_cfg_t\n"; break;
        case form::structure:
        case form::variant:
            text += fill(field.shown == form::variant ? "%s: %d-byte union\n" : "%s: %d-byte structure\n",
                         {field.name, field.size()});
            add_structure(text, in.inner(field));
            break;
        case form::list:
            text += array_head(field) + '\n';
            for (uint32_t index = 0; index < field.holds.count; index++)
                if (is_worth_showing(in, field, index) && add_structure(text, in.inner(field, index)))
                    text += fill("for %s[%d]\n", {field.name, index});
            break;
        case form::table:
            text += array_head(field) + '\n';
            for (uint32_t index = 0; index < field.holds.count; index++) add_row(text, in.inner(field, index), index);
            break;
        default: add_plain(text, in, field);
        }
    }
    return true;
}

}

bool print_structure(const layout& type, bytes data, int depth) {
    std::string text;
    const bool shown = add_structure(text, {type, data, depth});
    const shell::without_pauses field_by_field;
    shell::print(text);
    return shown;
}

void print_row(const layout& type, bytes data, uint32_t index, int depth) {
    std::string text;
    add_row(text, {type, data, depth}, index);
    const shell::without_pauses field_by_field;
    shell::print(text);
}

}
