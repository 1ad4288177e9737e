// Prints a structure of the firmware, with the name and the value of each member. The names come from the structure's
// layout, a table that describes its members.
#pragma once
#include "formats/firmware/layout.h"

namespace debug {

// RECORD is a copy of the complete structure. DEPTH says how many levels of inner structures are printed: 0 prints only
// the structure itself, and a negative DEPTH prints nothing. An array of structures counts as two levels.
inline constexpr int depth_of_holes = 100; // from this depth on, the gaps between members are printed, too

// Prints a line for each member. Returns false if the structure wasn't printed: because of a negative DEPTH, because
// the record is an empty entry, or because its size isn't the one that this tool knows.
bool print_structure(const firmware::layout& type, std::span<const uint8_t> record, int depth);

// Prints RECORD as one row of a table. If INDEX is 0, the table's header is printed first.
void print_row(const firmware::layout& type, std::span<const uint8_t> record, uint32_t index, int depth);

}
