// Calculates CRC-32 checksums as Ethernet does: the polynomial is 0xEDB88320, and the lowest bit comes first.
#pragma once
#include "formats/bytes.h"

namespace formats {

// Returns the usual CRC-32 of DATA. To continue a checksum over several pieces of data, pass the CRC of the earlier
// pieces as BEFORE.
uint32_t crc32(bytes data, uint32_t before = 0);

// Many NVRAM items and files end with the CRC-32 of all bytes before it, with the lowest byte first. is_sealed()
// returns whether this CRC is correct, and seal() writes it. Data of less than four bytes has no CRC: is_sealed()
// returns false, and seal() does nothing.
bool is_sealed(bytes data);
void seal(std::span<uint8_t> data);

}
