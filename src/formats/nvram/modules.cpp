#include "formats/nvram/modules.h"
#include "formats/text.h"

using namespace formats;

namespace {

constexpr uint32_t known_revision = 1;
constexpr size_t most_modules = 32, longest_text = 16;
constexpr size_t npos = std::string_view::npos;
constexpr std::string_view any = "*";

enum given : uint32_t { vendor_given = 1, oui_given = 2, part_given = 4 };

struct module {
    uint32_t flags;
    char vendor[longest_text]; // blanks fill the rest
    uint8_t oui[3], unused;
    char part[longest_text];
};

struct module_line {
    std::string_view vendor, oui, part;
};

// Returns 0, or 1 if a field is missing. The part number ends at its first blank.
int fmod_split_line(std::string_view line, module_line& fields) {
    const std::vector<std::string_view> pieces = split(line, ',');
    if (pieces.size() < 3) return 1;

    const std::string_view part = trimmed(pieces[2]);
    fields = {trimmed(pieces[0]), trimmed(pieces[1]), part.substr(0, part.find_first_of(" \t"))};
    return fields.vendor.empty() || fields.oui.empty() || fields.part.empty();
}

bool read_oui(std::string_view text, uint8_t (&oui)[3]) {
    const std::vector<std::string_view> numbers = split(text, '-');
    if (numbers.size() != std::size(oui)) return false;

    for (size_t i = 0; i < numbers.size(); ++i) {
        uint32_t value;
        if (!hex_number(numbers[i], value) || value > 0xFF) return false;
        oui[i] = static_cast<uint8_t>(value);
    }
    return true;
}

void set_text(char (&field)[longest_text], std::string_view text) {
    std::fill(std::copy(text.begin(), text.end(), field), std::end(field), ' ');
}

std::string too_long(const char* name) {
    return format("Module file error: %s string length is longer than %zu\n", name, longest_text);
}

// Adds the module that LINE describes. Returns an error message, or an empty string.
std::string add_module(std::vector<module>& modules, std::string_view line) {
    module_line fields;
    if (fmod_split_line(line, fields) != 0) {
        return "Module file incorrect format: in line [" + printable(trimmed(line)) +
               "]\nModule file incorrect format: should include vendor_name, vendor_oui(xx-xx-xx) , part_number\n";
    }
    if (fields.vendor.size() > longest_text) return too_long("vendor_name");
    if (fields.part.size() > longest_text) return too_long("vendor_pn");

    module added{};
    if (fields.oui != any && !read_oui(fields.oui, added.oui))
        return "Module file error: vendor_oui incorrect format. Should be XX-XX-XX (in hex)\n";
    if (modules.size() == most_modules) return "Module file exceeded number of supported modules\n";

    if (fields.vendor != any) added.flags |= vendor_given;
    if (fields.oui != any) added.flags |= oui_given;
    if (fields.part != any) added.flags |= part_given;
    set_text(added.vendor, fields.vendor);
    set_text(added.part, fields.part);
    modules.push_back(added);
    return {};
}

std::string read_revision(std::string_view line, uint32_t& revision) {
    const std::string_view value = trimmed(line.substr(line.find('=') + 1));
    if (hex_number(value.substr(0, value.find_first_of(" \t]")), revision) && revision == known_revision) return {};
    return "Module file revision is not supported\n";
}

}

std::vector<uint8_t> tcl_al_read_fmodules(std::string_view text, std::string& complaints) {
    uint32_t revision = 0;
    std::vector<module> modules;
    for (const std::string_view line : split(text, '\n')) {
        if (line.starts_with('#')) continue;

        std::string complaint;
        if (revision == 0 && line.find('=', line.find("revision")) != npos) {
            complaint = read_revision(line, revision);
        } else if (revision != 0 && line.find(',') != npos) {
            complaint = add_module(modules, line);
        }
        complaints += complaint;
        if (!complaint.empty()) return {};
    }

    std::vector<uint8_t> table;
    put(table, revision);
    put(table, static_cast<uint32_t>(modules.size()));
    for (const module& next : modules) put(table, next);
    return table;
}
