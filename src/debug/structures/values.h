// Turns single values of the firmware into text: times, addresses, temperatures, ids.
#pragma once
#include "formats/firmware/layout.h"
#include <string>

// Returns the text for the 96 bytes that identify a pluggable module.
std::string disp_sfp_eeprom(std::span<const uint8_t> page);

namespace debug {

// Returns the text for a member that is neither a plain number nor a structure. SHOWN tells what kind of value it is.
std::string in_words(firmware::form shown, std::span<const uint8_t> data);

std::string elapsed(uint32_t tenths);         // "1 day  2 hr  3 min 4.5 sec"
std::string in_degrees(uint16_t fixed_point); // "45.500"; FIXED_POINT is a signed number of 1/256 degrees
std::string in_volts(uint16_t tenth_millivolts);

}
