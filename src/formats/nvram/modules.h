// Converts the list of supported optical modules from a text file to an item of the NVRAM. Each line has a vendor, the
// vendor's OUI and a part number, and `*` stands for any:
//
//     revision = 1
//     Acme, 00-10-AB, QSFP-X1
//     *, 00-10-AC, *
#pragma once
#include "formats/bytes.h"
#include <string>

// Returns an empty vector if TEXT is invalid, and adds an error message to COMPLAINTS.
std::vector<uint8_t> tcl_al_read_fmodules(std::string_view text, std::string& complaints);
