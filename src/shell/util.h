// Small helpers that commands share: numbers from texts, and texts from numbers.
#pragma once
#include <cstdint>
#include <ctime>
#include <span>
#include <string_view>
#include <tcl.h>
#include <vector>

std::time_t time_of_day(); // by the clock that scripts see

// 0 when the whole text is a number of BASE 10, 16 or 0 (16 after "0x", else 10), else 1.
int str_to_u64(std::string_view text, int base, uint64_t* value);
int obj_to_u64(Tcl_Obj* object, uint64_t* value);

Tcl_Obj* build_u64_hex_list(uint64_t value); // {low high}, 32 bits each, in hexadecimal

// Numbers in decimal, hexadecimal or octal, up to the first text that is none.
std::vector<uint32_t> parse_num_list(const char* text, char separator, size_t most);

// The entry that KEY begins with. With NUMBER a decimal number may follow it, which goes there, else -1 does;
// without it KEY must be the entry. -1: there is none.
int find_str_in_table(std::span<const std::string_view> table, std::string_view key, int* number = nullptr);

uint64_t scale_by_1000(uint64_t value, const char*& unit); // from a million on in "K"
bool ranges_overlap(uint64_t start1, uint64_t length1, uint64_t start2, uint64_t length2);
