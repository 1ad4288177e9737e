// The NVRAM of the selected device, by items and by offsets: through its firmware, or in no-PCI mode through the
// serial flash. Without an interpreter: 0, or the status of what failed.
#pragma once
#include "device/device.h"
#include "formats/nvram/image.h"
#include <tcl.h>

int nvm_get_dir_info(uint32_t& count, uint32_t& entry_length);
int nvm_read_dir_raw(std::span<uint8_t> records);
int nvm_fetch_dir_entries(formats::directory& entries);
int nvm_find_dir_index(uint16_t type, uint16_t ordinal, uint16_t& slot); // -12: there is none; -1: no directory
int nvm_erase_dir_entry(uint16_t slot);

// Creates or replaces the item of ITEM's type and ordinal, with its ext and attr and at least its length as room.
// Ctrl-C waits for it. A failure prints that the item may be incomplete.
int nvm_write_item(const nvm_dir_entry_t& item, formats::bytes data);

int nvm_raw_read(uint32_t offset, std::span<uint8_t> data);
int nvm_read_region(uint32_t offset, std::span<uint8_t> data); // of any length
int nvm_read_with_progress(uint32_t offset, std::span<uint8_t> data);

// A failed write prints what is missing; only a firmware that stays locked leaves a message as the result.
int nvm_raw_program(Tcl_Interp* interp, uint32_t offset, formats::bytes data);

// TCL_OK, or TCL_ERROR with a message.
int nvm_reset_rodod(Tcl_Interp* interp);
int nvm_read_file(Tcl_Interp* interp, std::string_view name, std::vector<uint8_t>& data);

namespace nvram {

inline constexpr int no_such_item = -12;
inline constexpr int longest_write_seconds = 50; // as people are told it

inline constexpr char unreadable_directory[] = "Get Dir Entries failed.", unreadable_item[] = "Get NVM Entry failed.";
inline constexpr char no_size[] = "Can't get the NVM size.";

int size(uint32_t& bytes); // of the whole NVRAM

int read_item(const nvm_dir_entry_t& entry, std::vector<uint8_t>& data);
formats::item_reader reader_of(const nvm_dir_entry_t& entry);
int write_raw(uint32_t offset, formats::bytes data); // at most 256 KiB

// False, with a message as the result.
bool may_write(Tcl_Interp* interp); // no other driver owns the device
bool unlock(Tcl_Interp* interp);    // the firmware takes writes
bool fetch(Tcl_Interp* interp, formats::directory& entries);

// What to say of an item that doesn't match its checksum, with the commands that mend it.
std::string damage_of(const formats::directory& entries, const nvm_dir_entry_t& entry);

// Answers that when the item is damaged, or that it can't be read; empty: DATA is what the entry promises.
std::string read_whole(const formats::directory& entries, const nvm_dir_entry_t& entry, std::vector<uint8_t>& data);

}
