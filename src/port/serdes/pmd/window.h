// The registers through which the host reaches the RAM and the resets of the microcontroller in a Qscf or Qscf16 core.
#pragma once
#include "port/serdes/lanes.h"

namespace serdes::window {

// clang-format off
constexpr bits bus_clock      = pmd(0xD200, 0),    core_clock     = pmd(0xD200, 1);
constexpr bits bus_released   = pmd(0xD201, 0),    core_released  = pmd(0xD201, 1);
constexpr bits write_size     = pmd(0xD202, 1, 0), write_advances = pmd(0xD202, 12);
constexpr bits read_size      = pmd(0xD202, 5, 4), read_advances  = pmd(0xD202, 13);
constexpr bits clear          = pmd(0xD202, 9, 8), cleared        = pmd(0xD203, 0);
constexpr bits write_high     = pmd(0xD205),       write_low      = pmd(0xD204),     write_data = pmd(0xD206);
constexpr bits read_high      = pmd(0xD209),       read_low       = pmd(0xD208),     read_data  = pmd(0xD20A);
constexpr bits loader_enabled = pmd(0xD20C, 0),    loader_released = pmd(0xD201, 3);
constexpr bits loader_high    = pmd(0xD20E),       loader_low     = pmd(0xD20D, 15, 2);
// clang-format on

constexpr uint16_t data_ram = 0x2000;     // the upper 16 bits of an address in the data RAM
constexpr uint16_t words = 1, dwords = 2; // values of read_size and write_size

// Returns how many 16-bit words are written to load a microcode image. The program RAM takes only whole 32-bit words,
// so zeros fill up the last one.
constexpr size_t words_in(std::span<const uint8_t> image) { return (image.size() + 3) / 4 * 2; }

}
