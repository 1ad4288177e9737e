// Reads MAC addresses such as "02:7d:5a:00:00:01", and the two kinds of files that tell the tool which addresses to
// use: a range of free addresses, and a profile.
#pragma once
#include "formats/text.h"
#include <optional>

// Accepts twelve hexadecimal digits, with or without colons. Returns 0, or 1 if TEXT is invalid.
int batch_parse_mac(std::string_view text, std::string& mac);
uint32_t mac_str_to_u32(std::string_view text);     // returns the first four bytes
uint32_t mac_str_hi16_to_u32(std::string_view mac); // returns the first two bytes
// Returns the last three bytes of the address. MAC may also consist of only these three bytes.
uint32_t mac_str_lo24_to_u32(std::string_view mac);

// A range of free MAC addresses. PREFIX is the first three bytes of all of them. NEXT is the last three bytes of the
// first free address. The range ends before the address with the last three bytes END.
struct fmac_range_t {
    uint32_t prefix, next, end;
};
std::optional<fmac_range_t> tcl_al_read_fmac(std::string_view text);
// Gives the next COUNT addresses of the range, beginning with FIRST. Returns 0, or -1 if the range has fewer addresses
// left.
int tcl_al_get_fmac(fmac_range_t& range, uint32_t count, std::string& first);

namespace formats {

bool is_station_mac(std::string_view mac); // false for a group address, and for all zeros
std::string mac_range_text(const fmac_range_t& range);
// Returns the address MAC + OFFSET. Only the last three bytes change: there is no carry into the others.
std::string mac_plus(std::string_view mac, uint32_t offset);

// Defines which functions of a board get a MAC address, and how far each address is from the board's first one.
struct mac_profile {
    enum kind : uint32_t { primary = 1, bmc = 601 }; // the numbers of these two options in `nvm cfg`
    struct record {
        uint32_t ordinal; // the number of the PCI function
        kind type;
        uint32_t increment;

        const char* name() const { return type == bmc ? "BMC" : "primary"; }
    };
    std::vector<record> records;
    uint32_t stride; // from this board's first address to that of the next board
};

}

// Returns the profile, or nothing if TEXT is invalid. MESSAGES gets the error messages. NAME is the file's name, for
// these messages.
std::optional<formats::mac_profile> parse_profile_file(std::string_view text, const std::string& name,
                                                       std::string& messages);
