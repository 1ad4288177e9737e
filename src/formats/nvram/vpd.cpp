#include "formats/nvram/vpd.h"
#include "formats/maker.h"
#include "formats/text.h"
#include <numeric>
#include <optional>

using namespace formats;

namespace {

constexpr uint8_t identifier_tag = 0x82, read_only_tag = 0x90, writable_tag = 0x91, end_tag = 0x78;
// If large_resource is set in a tag, the next two bytes contain the length of the resource. Otherwise, the length is in
// the bits small_length of the tag.
constexpr uint8_t large_resource = 0x80, small_length = 0x07;
constexpr size_t block_resources = 128;

// clang-format off
constexpr vpd_field fields[] = {
    {"PRODUCT_NAME", "product_name",     &vpd_info_t::product_name,     48, true},
    {"PN",           "part_number",      &vpd_info_t::part_number,      16, true},
    {"EC",           "ec_number",        &vpd_info_t::ec_number,        10, true},
    {"SN",           "serial_number",    &vpd_info_t::serial_number,    16, true},
    {"MN",           "manufacturing_id", &vpd_info_t::manufacturing_id,  4, true},
    {"YA",           "asset_tag",        &vpd_info_t::asset_tag,        16, false},
    {"V0",           "v0",               &vpd_info_t::v0,               16, true},
    {"V1",           "v1",               &vpd_info_t::v1,               16, false},
};
// clang-format on
constexpr uint32_t stored_keywords = 0x5E; // a mask of the fields PN, EC, SN, MN and V0

struct keyword {
    std::string_view name, data;
};

keyword next_keyword(reader& in) {
    const std::string_view name = text_in(in.take(2));
    return {name, text_in(in.take(in.get<uint8_t>()))};
}

std::string_view find_keyword(bytes area, std::string_view name) {
    for (reader in(area); in.left() > 0;) {
        const keyword next = next_keyword(in);
        if (next.name == name) return next.data;
    }
    return {};
}

uint8_t sum_of(bytes data) { return static_cast<uint8_t>(std::accumulate(data.begin(), data.end(), 0u)); }

void put_keyword(std::vector<uint8_t>& area, std::string_view name, size_t length) {
    append(area, bytes_in(name));
    put(area, static_cast<uint8_t>(length));
}

// Returns the resources. The keyword RV contains the checksum, and fills the space that the others leave. Returns an
// empty vector if there is no space for RV, or more than its length of one byte allows.
std::vector<uint8_t> build_resources(const vpd_table_t& table, size_t size) {
    std::vector<uint8_t> area{identifier_tag};
    put(area, static_cast<uint16_t>(table.identifier.size()));
    append(area, bytes_in(table.identifier));
    put(area, read_only_tag);
    put(area, static_cast<uint16_t>(size - table.identifier.size() - 2 * vpd_header_size - table.writable.size() - 1));
    for (const vpd_tag_t& tag : table.tags) {
        put_keyword(area, tag.name, tag.data.size());
        append(area, bytes_in(tag.data));
    }

    const size_t used = area.size() + vpd_header_size + table.writable.size() + 1;
    if (size <= used || size - used > UINT8_MAX || size > UINT16_MAX) return {};
    put_keyword(area, "RV", size - used);
    put(area, static_cast<uint8_t>(-sum_of(area)));
    area.resize(size - table.writable.size() - 1);
    append(area, table.writable);
    area.push_back(end_tag);
    return area;
}

// Returns 0, or -1 if the fixed block can't contain this keyword.
int dg_vpd_get_field(vpd_info_t& info, const keyword& found, std::string& complaints) {
    const vpd_field* const field = find_vpd_field(found.name);
    if (!field || !field->stored) return -1;

    if (found.data.size() > field->longest) {
        complaints += format("** Error: The max length for field %s is %zu,\nbut found %zu instead. Truncated\n",
                             field->name, field->longest, found.data.size());
    }
    info.*field->member = up_to_nul(found.data.substr(0, field->longest));
    return 0;
}

// Returns whether all keywords are known and the checksum is correct, or nothing if there is no checksum. That happens
// if a length was only partly written. AREA is the offset of the read-only resource: some makers calculate the checksum
// from there, and not from the start of the block.
std::optional<bool> read_block_keywords(vpd_info_t& info, bytes block, size_t area, std::string& complaints) {
    for (reader in(block.subspan(area + vpd_header_size)); in.left() >= vpd_header_size;) {
        const size_t at = block.size() - in.left();
        const keyword next = next_keyword(in);
        if (next.name == "RV") {
            const bytes summed = slice(block, 0, at + vpd_header_size + 1);
            if (!summed.empty() && (sum_of(summed) == 0 || sum_of(summed.subspan(area)) == 0)) return true;
            complaints += "** Error: Invalid checksum in RV field\n";
            return false;
        }
        if (dg_vpd_get_field(info, next, complaints) != 0) {
            complaints += "** Error: unknow field " + printable(next.name) + " found\n";
            return false;
        }
    }
    complaints += "** Error: No RV field found\n";
    return {};
}

// Returns the offset of the read-only resource, or npos if there is none.
size_t find_read_only(bytes resources) {
    resources = resources.first(std::min(resources.size(), block_resources));
    for (size_t at = 0; at < resources.size();) {
        const uint8_t tag = resources[at];
        const bool large = tag & large_resource;
        if (large ? at + vpd_header_size > resources.size() : tag >= end_tag) break;
        if (tag == read_only_tag) return at;
        at += large ? vpd_header_size + get<uint16_t>(resources, at + 1) : 1u + (tag & small_length);
    }
    return std::string::npos;
}

bool expect_tag(reader& in, const char* name, uint8_t expected, std::string& complaints) {
    const uint8_t tag = in.get<uint8_t>();
    if (tag != expected)
        complaints += format("get_vpd_image %s tag failed. Expected 0x%x, read 0x%x\n", name, expected, tag);
    return tag == expected;
}

}

vpd_tag_t* vpd_table_t::find(std::string_view name) {
    const auto found = std::find_if(tags.begin(), tags.end(), [&](const vpd_tag_t& tag) { return tag.name == name; });
    return found == tags.end() ? nullptr : &*found;
}

int vpd_check_field_name(std::string& name) {
    constexpr std::string_view known[] = {"PRODUCT NAME", "PRODUCT_NAME", "PN", "EC", "MN", "SN",
                                          "YA",           "FN",           "CC", "FC", "YB"};
    name = str_to_upper(name);
    return name.starts_with('V') || std::count(std::begin(known), std::end(known), name) ? 0 : 1;
}

size_t calc_vpd_info_total_length(const vpd_table_t& table) {
    constexpr size_t checksum_and_end = 6;
    size_t length = table.identifier.size() + 2 * vpd_header_size + table.writable.size() + checksum_and_end;
    for (const vpd_tag_t& tag : table.tags) length += vpd_header_size + tag.data.size();
    return length;
}

std::vector<uint8_t> create_vpd_image(const vpd_table_t& table, size_t size, uint32_t revision,
                                      std::string& complaints) {
    if (calc_vpd_info_total_length(table) > size) {
        complaints += "Debug Break Message: ERROR: vpd_table_size is too small !\nDEBUG BREAK!\n";
        return {};
    }
    std::vector<uint8_t> image = build_resources(table, size);
    if (image.empty()) {
        complaints += "VPD file parsing error: remaining length at RV TAG exceeds 255\n";
        return {};
    }
    image.insert(image.begin(), bytes_of(revision).begin(), bytes_of(revision).end());
    return image;
}

bool dg_parse_vpd(vpd_info_t& info, bytes block, std::string& complaints) {
    info = {};
    block = block.first(std::min(block.size(), block_resources));
    reader in(block);
    const uint8_t tag = in.get<uint8_t>();
    const std::string_view identifier = text_in(in.take(in.get<uint16_t>())), name = up_to_nul(identifier);
    const size_t longest = fields[0].longest; // without the NUL at the end
    if (tag != identifier_tag || !in.ok() || name.size() > longest || identifier.size() > longest + 1) {
        complaints += "** Error: No valid VPD header found\n";
        return tag != identifier_tag;
    }
    info.product_name = name;

    const size_t area = block.size() - in.left();
    if (in.get<uint8_t>() != read_only_tag) return false;
    in.take(in.get<uint16_t>());
    if (!in.ok()) return false;

    const std::optional<bool> sealed = read_block_keywords(info, block, area, complaints);
    if (sealed == false) dg_vpd_default_fields(info, stored_keywords);
    return sealed.value_or(false);
}

std::vector<uint8_t> dg_vpd_build_image(const vpd_info_t& info) {
    vpd_table_t table{
        info.product_name + '\0',
        {{"PN", info.part_number}, {"EC", info.ec_number}, {"SN", info.serial_number}, {"MN", info.manufacturing_id}}};
    if (!info.v0.empty()) table.tags.push_back({"V0", info.v0});

    std::vector<uint8_t> block = build_resources(table, block_resources);
    if (!block.empty()) block.resize(vpd_block_size);
    return block;
}

void dg_vpd_default_fields(vpd_info_t& info, uint32_t mask) {
    const vpd_info_t defaults{"Corvaine CVN60021 Tidewave II 10 GigE", "CVN960021A1", "220197-2", "0123456789",
                              format("%04x", maker::vendor_id),        "XYZ01234567"};
    for (const vpd_field& field : fields) {
        if (mask & 1) info.*field.member = defaults.*field.member;
        mask >>= 1;
    }
}

const vpd_field* formats::find_vpd_field(std::string_view name) {
    for (const vpd_field& field : fields) {
        if (name == field.name) return &field;
    }
    return nullptr;
}

bool formats::read_vpd_item(vpd_table_t& table, bytes item, std::string& complaints) {
    table = {};
    reader in(item);
    in.get<uint32_t>(); // the revision
    if (!expect_tag(in, "ID", identifier_tag, complaints)) return false;
    table.identifier = text_in(in.take(in.get<uint16_t>()));
    if (!expect_tag(in, "VPD-R", read_only_tag, complaints)) return false;

    reader area(in.take(in.get<uint16_t>()));
    const bytes rest = item.last(in.left());
    const bytes writable = slice(rest, 0, vpd_header_size + get<uint16_t>(rest, 1));
    if (get<uint8_t>(writable, 0) == writable_tag) table.writable.assign(writable.begin(), writable.end());
    while (area.left() > 0) {
        const keyword next = next_keyword(area);
        if (next.name == "RV") return true;
        table.tags.push_back({std::string(next.name), std::string(next.data)});
    }
    if (in.ok() && area.ok()) return true;
    complaints += "get_vpd_image failed. A length reaches past the end of the VPD\n";
    return false;
}

size_t formats::vpd_read_only_end(bytes resources) {
    const size_t at = find_read_only(resources);
    return at == std::string::npos ? 0 : at + vpd_header_size + get<uint16_t>(resources, at + 1);
}

std::string formats::vpd_family_version(bytes resources) {
    constexpr size_t longest_id = 4, longest_version = 15;
    const size_t at = find_read_only(resources);
    if (at == std::string::npos) return {};

    const bytes area = slice(resources, at + vpd_header_size, get<uint16_t>(resources, at + 1));
    const std::string_view manufacturer = find_keyword(area, "MN");
    if (manufacturer.empty() || manufacturer.size() > longest_id) return {};

    const std::string oem = format("%04x", maker::oem_vendor_id);
    const bool other_keyword = oem.starts_with(manufacturer) || std::string_view("01").starts_with(manufacturer);
    const std::string_view version = find_keyword(area, other_keyword ? "VA" : "V0");
    if (version.size() > longest_version) return {};
    return printable(without_version_prefix(version));
}

std::string_view formats::without_version_prefix(std::string_view version) {
    return version.starts_with("FFV") ? version.substr(3) : version;
}
