// The list of supported optical modules: a text file that becomes an item of the NVRAM.
//
//     revision = 1
//     Acme, 00-10-AB, QSFP-X1
//     *, 00-10-AC, *
#pragma once
#include "formats/bytes.h"
#include <string>

std::vector<uint8_t> tcl_al_read_fmodules(std::string_view text, std::string& complaints); // empty: see the complaints
