// What holds for the directory of a whole board, whoever writes its items.
#pragma once
#include "formats/nvram/nvram.h"
#include <functional>

namespace nvram {

// The entry of the same type, ordinal and ext, for a board has some items twice, for two hosts. Null: there is none.
const nvm_dir_entry_t* counterpart(const formats::directory& entries, const nvm_dir_entry_t& item);

// For a write of the board's item of this type and ordinal: with the flags that it has.
nvm_dir_entry_t renewed(const formats::directory& entries, uint16_t type, uint16_t ordinal);

inline constexpr char whole_board[] = "program the whole board, with -fnvm or -set_pkg";

// The first entry without a name or a place of its own, as after a bit has flipped; null: none.
const nvm_dir_entry_t* find_stray(const formats::directory& entries);
std::string damage_of_entry(const nvm_dir_entry_t& stray);          // and what mends it
std::string damage_of_directory(const formats::directory& entries); // so too without firmware; empty: it is sound

// All of them in one write, in place of the old ENTRIES. Answers why not; empty: it is done.
std::string write_directory(const formats::directory& entries, const formats::directory& changed);

// All that is wrong with the items and their entries, a line for each; empty: nothing.
std::string damage_of_items();

// Runs WRITE, but on no empty or damaged directory. Every item must keep its name and its flags, and what is new in it
// must match its checksum. Answers why it can't, or doesn't; empty: all is well.
std::string change_items(const std::function<void()>& write);

}
