// Checks and changes the directory of the NVRAM, which lists all items of the board.
#pragma once
#include "formats/nvram/nvram.h"
#include <functional>

namespace nvram {

// Whether the entry is an item that only this tool writes. The firmware may create, change or remove its own logs at
// any time.
bool is_ours(const nvm_dir_entry_t& entry);

// Returns the entry with the same type, ordinal and extension flags as ITEM, or null if there is none. Type and ordinal
// aren't enough, because some boards have an item twice, for two hosts.
const nvm_dir_entry_t* counterpart(const formats::directory& entries, const nvm_dir_entry_t& item);

// Returns a directory entry for writing an item of this type and ordinal. If the board already has such an item, the
// new entry has the same flags.
nvm_dir_entry_t renewed(const formats::directory& entries, uint16_t type, uint16_t ordinal);

inline constexpr char whole_board[] = "program the whole board, with tdwxmt -fnvm or -set_pkg";

// Returns the first damaged entry, or null. An entry can be damaged because a bit has flipped. It counts as damaged if
// its values are impossible, if another entry has the same name (except the firmware's own logs), or if an item of
// another type or ordinal uses the same part of the NVRAM.
const nvm_dir_entry_t* find_stray(const formats::directory& entries);

// Returns the message for the damaged entry STRAY, which says how to repair the board.
std::string damage_of_entry(const nvm_dir_entry_t& stray);

// Whether the NVRAM has a program for the firmware's processor. Without this program, the firmware can't start again.
bool has_firmware(const formats::directory& entries);

// Returns what is wrong with the directory, or an empty string. A directory counts as damaged too if it lists nothing
// but configuration blocks of functions, the VPD and the package log.
std::string damage_of_directory(const formats::directory& entries);

// Replaces the directory ENTRIES by CHANGED in one write. Returns an error message, or an empty string.
std::string write_directory(const formats::directory& entries, const formats::directory& changed);

// Returns one line for the first damaged entry, one for each damaged item, and one more if the firmware is missing.
// Returns an empty string if nothing is wrong.
std::string damage_of_items();

// Runs WRITE, which changes items of the NVRAM, and then checks the NVRAM. Each old item must still be there with its
// flags, and each new one must match its checksum. If the directory is empty or damaged already, WRITE isn't run.
// Returns an error message, or an empty string.
std::string write_and_check_items(const std::function<void()>& write);

}
