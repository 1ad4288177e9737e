// Shows a copy of any structure of the firmware, by its layout.
#pragma once
#include "formats/firmware/layout.h"

namespace debug {

// DEPTH is the number of levels that are unfolded: below 0 nothing is shown. RECORD holds the whole structure.
inline constexpr int depth_of_holes = 100; // from here on the gaps between members are shown too

// A line for each member. False when it wasn't shown: too deep, an empty entry, or of another size than we know.
bool print_structure(const firmware::layout& type, std::span<const uint8_t> record, int depth);

// One row of a table, under the table's header when INDEX is 0.
void print_row(const firmware::layout& type, std::span<const uint8_t> record, uint32_t index, int depth);

}
