#include "formats/mac_files.h"
#include "formats/line_files.h"
#include <algorithm>
#include <cctype>

using formats::contains;
using formats::mac_profile;

namespace {

constexpr uint32_t half = 0xFFFFFF, unset = UINT32_MAX;
constexpr size_t lower_half_at = 9; // the position of the fourth byte in the text of an address

std::string octets(uint32_t value) {
    return format("%02x:%02x:%02x", value >> 16 & 0xFF, value >> 8 & 0xFF, value & 0xFF);
}

// Returns the first COUNT bytes of an address as one number, with the first byte as the highest. A byte that is missing
// or isn't a hexadecimal number counts as 0.
uint32_t packed_octets(std::string_view text, size_t count) {
    std::vector<std::string_view> digits = formats::split(text, ':');
    digits.resize(count);
    uint32_t value = 0, octet = 0;
    for (const std::string_view two : digits) value = value << 8 | (formats::hex_number(two, octet) ? octet & 0xFF : 0);
    return value;
}

std::string_view first_word(std::string_view text) {
    text = formats::trimmed(text);
    return text.substr(0, text.find_first_of(" \t"));
}

// Reads a profile line by line. If a function returns false, it has added an error message to MESSAGES.
class profile_reader {
public:
    profile_reader(const std::string& file_name, std::string& said) : name(file_name), messages(said) {}

    std::optional<mac_profile> read(std::string_view text) {
        for (std::string_view line : formats::split(text, '\n')) {
            ++line_number;
            line = formats::without_comment(line);
            if (contains(line, "=") && !read_line(std::string(formats::trimmed(line)))) return std::nullopt;
        }
        if (!is_complete() || !gives_each_address_once()) return std::nullopt;
        return profile;
    }

private:
    static constexpr uint32_t most_entries = 1024;

    bool complain(const std::string& text) {
        messages += format("parse_profile_file/%u%s\n", line_number, formats::printable(text).c_str());
        return false;
    }

    bool number(const std::string& value, uint32_t& into, uint32_t most = half) {
        return (formats::decimal_number(first_word(value), into) && into <= most) ||
               complain(": Bad number: " + value + format(" (must be from 0 to %u)", most));
    }

    bool has_record(const char* keyword) {
        if (started >= 1 && started <= count()) return true;
        return complain(format(" (%s): Bad record idx %d (outside the range 0-%d). Check profile value(s).", keyword,
                               started - 1, count() - 1));
    }

    bool read_type(const std::string& line) {
        if (!contains(line, "primary") && !contains(line, "BMC")) return complain(": mac_type: " + line);
        record().type = contains(line, "primary") ? mac_profile::primary : mac_profile::bmc;
        return true;
    }

    bool read_line(const std::string& line) {
        const std::string value(formats::trimmed(std::string_view(line).substr(line.find('=') + 1)));
        if (contains(line, "version")) {
            has_version = contains(value, "1.0");
            return has_version || complain(": Unexpected version number, got " + value);
        }
        if (contains(line, "entries")) {
            uint32_t entries;
            if (!number(value, entries, most_entries)) return false;
            profile.records.assign(entries, {unset, {}, unset});
            return true;
        }
        if (!has_version || count() == 0) return complain(": Missing version or entries keyword.");

        if (contains(line, "stride")) return number(value, profile.stride);
        if (contains(line, "ordinal")) return ++started, has_record("ordinal") && number(value, record().ordinal, 255);
        if (contains(line, "mac_type")) return has_record("mac_type") && read_type(line);
        if (contains(line, "increment")) return has_record("increment") && number(value, record().increment);
        complain(": Unknown line: " + line);
        return true;
    }

    bool is_complete() {
        if (count() == 0) return complain(": Missing version or entries keyword.");
        const std::string check = " not completely initialized. Check " + name + " file content.";
        for (size_t i = 0; i < profile.records.size(); ++i) {
            const mac_profile::record& r = profile.records[i];
            if (r.ordinal == unset || r.type == 0 || r.increment == unset)
                return complain(format(": Entry %zu", i) + check);
        }
        return profile.stride != unset || complain(format(": Last entry (%d)", count()) + check);
    }

    bool gives_each_address_once() {
        for (const mac_profile::record& r : profile.records) {
            if (r.increment >= profile.stride)
                return complain(
                    format(": Increment %u is too large: this address belongs to the next board.", r.increment));
            if (std::ranges::count(profile.records, r.increment, &mac_profile::record::increment) > 1)
                return complain(
                    format(": Increment %u is used twice, so two entries would give the same address.", r.increment));
        }
        return true;
    }

    int count() const { return static_cast<int>(profile.records.size()); }
    mac_profile::record& record() { return profile.records[static_cast<size_t>(started - 1)]; }

    const std::string& name;
    std::string& messages;
    mac_profile profile = {{}, unset};
    unsigned line_number = 0;
    int started = 0; // how many records have begun so far
    bool has_version = false;
};

}

int batch_parse_mac(std::string_view text, std::string& mac) {
    if (text.size() != 12 && text.size() != 17) return 1;

    const size_t step = text.size() == 12 ? 2 : 3;
    std::string parsed;
    for (size_t at = 0; at < text.size(); at += step) {
        if (at > 0 && step == 3 && text[at - 1] != ':') return 1;
        if (at > 0) parsed += ':';
        for (const char digit : text.substr(at, 2)) {
            if (!std::isxdigit(static_cast<unsigned char>(digit))) return 1;
            parsed += static_cast<char>(std::tolower(digit));
        }
    }
    mac = parsed;
    return 0;
}

uint32_t mac_str_to_u32(std::string_view text) { return packed_octets(text, 4); }

uint32_t mac_str_hi16_to_u32(std::string_view mac) { return packed_octets(mac, 2); }

uint32_t mac_str_lo24_to_u32(std::string_view mac) {
    return packed_octets(mac.size() > lower_half_at ? mac.substr(lower_half_at) : mac, 3);
}

bool formats::is_station_mac(std::string_view mac) {
    constexpr uint32_t group = 0x01000000; // this bit of the first byte marks a group address
    return !(mac_str_to_u32(mac) & group) && (mac_str_to_u32(mac) != 0 || mac_str_lo24_to_u32(mac) != 0);
}

std::string formats::mac_plus(std::string_view mac, uint32_t offset) {
    return std::string(mac.substr(0, lower_half_at)) + octets(mac_str_lo24_to_u32(mac) + offset);
}

// Reads the range of free addresses. If a number in the file is invalid, the complete file is refused: a wrong number
// could lead to addresses that other boards already have.
std::optional<fmac_range_t> tcl_al_read_fmac(std::string_view text) {
    constexpr std::pair<std::string_view, uint32_t fmac_range_t::*> keys[] = {{"mac_addr_pref", &fmac_range_t::prefix},
                                                                              {"mac_addr_start", &fmac_range_t::next},
                                                                              {"mac_addr_end", &fmac_range_t::end}};
    fmac_range_t range = {unset, unset, unset};
    for (std::string_view line : formats::split(text, '\n')) {
        line = formats::without_comment(line);
        const size_t blank = line.find(' ', line.find('='));
        const auto key = std::ranges::find_if(keys, [&](const auto& row) { return contains(line, row.first); });
        if (!contains(line, "=") || key == std::end(keys)) continue;

        const std::string_view digits = blank == line.npos ? "" : first_word(line.substr(blank));
        uint32_t& value = range.*key->second;
        if (value != unset || !formats::hex_number(digits, value) || value > half) return std::nullopt;

        const bool is_cut_off = digits.end() == text.end() && digits.size() < (digits.starts_with("0x") ? 8 : 6);
        if (is_cut_off) return std::nullopt;
    }
    if (range.prefix == unset || range.next == unset || range.end == unset) return std::nullopt;
    return range;
}

int tcl_al_get_fmac(fmac_range_t& range, uint32_t count, std::string& first) {
    if (count == 0 || uint64_t{range.next} + count > range.end) return -1;

    first = octets(range.prefix) + ":" + octets(range.next);
    range.next += count;
    return 0;
}

std::string formats::mac_range_text(const fmac_range_t& range) {
    return format("mac_addr_pref  =  %06X\nmac_addr_start =  %06X\nmac_addr_end   =  %06X\n", range.prefix, range.next,
                  range.end);
}

std::optional<mac_profile> parse_profile_file(std::string_view text, const std::string& name, std::string& messages) {
    return profile_reader(name, messages).read(text);
}
