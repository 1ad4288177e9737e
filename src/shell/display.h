// Turns bytes and numbers into hex dumps, as text for the caller to print. Also sets the colour of the console.
#pragma once
#include <cstdint>
#include <optional>
#include <span>
#include <string>

std::string disp_8bit_array(std::span<const uint8_t> bytes, uint64_t address); // also shows the bytes as characters

// If several lines in a row contain nothing but the value COLLAPSE, one short marker is shown in their place.
std::string disp_16bit_array(std::span<const uint16_t> words, uint64_t address, std::optional<uint32_t> collapse = {});
std::string disp_32bit_array(std::span<const uint32_t> dwords, uint64_t address, std::optional<uint32_t> collapse = {});
std::string disp_64bit_array(std::span<const uint64_t> qwords, uint64_t address, std::optional<uint32_t> collapse = {});

void dg_os_set_color(uint8_t colour);
void dg_os_reset_color();
