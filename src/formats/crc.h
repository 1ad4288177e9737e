// The CRC-32 of Ethernet: polynomial 0xEDB88320, lowest bit first.
#pragma once
#include "formats/bytes.h"

namespace formats {

// From all ones, and complemented at the end. BEFORE is the CRC of what came before DATA.
uint32_t crc32(bytes data, uint32_t before = 0);

// The bare shift register, complemented at neither end: after bytes, and after words fed highest byte first.
uint32_t crc32_register(uint32_t before, bytes data);
uint32_t crc32_register(uint32_t before, std::span<const uint32_t> words);

// Items and files that end with the CRC of the rest, lowest byte first. Under four bytes nothing is sealed.
bool is_sealed(bytes data);
void seal(std::span<uint8_t> data);

}
