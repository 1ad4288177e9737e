// Small helpers that commands share: numbers from texts, and texts from numbers.
#pragma once
#include <cstdint>
#include <ctime>
#include <span>
#include <string_view>
#include <tcl.h>
#include <vector>

std::time_t time_of_day(); // by the same clock as in scripts

// Returns 0 if the whole text is a number, otherwise 1. BASE is 10, 16 or 0. With 0, a number that begins with "0x" is
// hexadecimal, and any other is decimal.
int str_to_u64(std::string_view text, int base, uint64_t* value);
int obj_to_u64(Tcl_Obj* object, uint64_t* value);

Tcl_Obj* build_u64_hex_list(uint64_t value); // returns the list {low high} of two hexadecimal 32-bit numbers

// Reads decimal, hexadecimal or octal numbers, up to the first text that isn't a number.
std::vector<uint32_t> parse_num_list(const char* text, char separator, size_t most);

// Returns the index of KEY in TABLE, or -1 if it isn't there. If NUMBER is given, KEY only has to begin with the entry:
// a decimal number may follow, and NUMBER gets it, or -1 if there is none.
int find_str_in_table(std::span<const std::string_view> table, std::string_view key, int* number = nullptr);

// Divides VALUE by 1000 and sets UNIT to "K" if VALUE is a million or more.
uint64_t scale_by_1000(uint64_t value, const char*& unit);
bool ranges_overlap(uint64_t start1, uint64_t length1, uint64_t start2, uint64_t length2);
