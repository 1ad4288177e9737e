// Single values of the firmware in words: times, addresses, temperatures, ids.
#pragma once
#include "formats/firmware/layout.h"
#include <string>

std::string disp_cpu_mem_location(uint32_t address);
std::string disp_channel_id(uint8_t channel);
std::string disp_sfp_eeprom(std::span<const uint8_t> page); // its 96 bytes of identification

namespace debug {

// The bytes of a member that is neither a plain number nor a structure.
std::string in_words(firmware::form shown, std::span<const uint8_t> data);

std::string elapsed(uint32_t tenths);         // "1 day  2 hr  3 min 4.5 sec"
std::string in_degrees(uint16_t fixed_point); // "45.500"
std::string in_volts(uint16_t tenth_millivolts);

}
