// MAC addresses as texts, "02:7d:5a:00:00:01", and the files that deal them out: ranges and profiles.
#pragma once
#include "formats/text.h"
#include <optional>

int batch_parse_mac(std::string_view text, std::string& mac); // twelve digits, with or without colons; 0 or 1
uint32_t mac_str_to_u32(std::string_view text);               // its first four octets
uint32_t mac_str_hi16_to_u32(std::string_view mac);           // its first two
uint32_t mac_str_lo24_to_u32(std::string_view mac);           // its last three, which may stand alone

// The lower halves from NEXT up to END, which isn't given out, behind one upper half.
struct fmac_range_t {
    uint32_t prefix, next, end;
};
std::optional<fmac_range_t> tcl_al_read_fmac(std::string_view text);
int tcl_al_get_fmac(fmac_range_t& range, uint32_t count, std::string& first); // -1: there aren't so many

namespace formats {

bool is_station_mac(std::string_view mac); // not a group's, nor all zeros
std::string mac_range_text(const fmac_range_t& range);
std::string mac_plus(std::string_view mac, uint32_t offset); // in its last three octets, without a carry

// Which addresses a board gets, counted from its first one.
struct mac_profile {
    enum kind : uint32_t { primary = 1, bmc = 601 }; // their options of `nvm cfg`
    struct record {
        uint32_t ordinal; // the PCI function
        kind type;
        uint32_t increment;

        const char* name() const { return type == bmc ? "BMC" : "primary"; }
    };
    std::vector<record> records;
    uint32_t stride; // to the next board's first address
};

}

// Adds what it has to tell to MESSAGES, where NAME is the file's.
std::optional<formats::mac_profile> parse_profile_file(std::string_view text, const std::string& name,
                                                       std::string& messages);
