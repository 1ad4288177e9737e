// Hex dumps as text for the caller to print, and the colour of the console.
#pragma once
#include <cstdint>
#include <optional>
#include <span>
#include <string>

std::string disp_8bit_array(std::span<const uint8_t> bytes, uint64_t address); // with their characters

// Lines that hold nothing but the value COLLAPSE are shown as one marker for each run.
std::string disp_16bit_array(std::span<const uint16_t> words, uint64_t address, std::optional<uint32_t> collapse = {});
std::string disp_32bit_array(std::span<const uint32_t> dwords, uint64_t address, std::optional<uint32_t> collapse = {});
std::string disp_64bit_array(std::span<const uint64_t> qwords, uint64_t address, std::optional<uint32_t> collapse = {});

void dg_os_set_color(uint8_t colour);
void dg_os_reset_color();
