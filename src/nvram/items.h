// Reads and writes the NVRAM of the selected device, by items and by byte offsets. The tool sends requests to the
// device's firmware. In no-PCI mode, the tool accesses the serial flash chip itself. Functions without an interpreter
// return 0, or the status of the request that failed.
#pragma once
#include "device/device.h"
#include "formats/nvram/image.h"
#include <tcl.h>

int nvm_get_dir_info(uint32_t& count, uint32_t& entry_length);
int nvm_read_dir_raw(std::span<uint8_t> records);
int nvm_fetch_dir_entries(formats::directory& entries);

// Finds the directory slot of an item. Returns 0, -12 if there is no such item, or -1 if the directory can't be read.
int nvm_find_dir_index(uint16_t type, uint16_t ordinal, uint16_t& slot);
int nvm_erase_dir_entry(uint16_t slot);

// Creates the item, or replaces the item of the same type, ordinal and extension flags. In no-PCI mode, an item can
// only be replaced. ITEM also has the item's attributes, and the number of bytes that must at least be reserved for the
// item. Ctrl-C has no effect until the item is written. If the write fails, prints that the item may be incomplete.
int nvm_write_item(const nvm_dir_entry_t& item, formats::bytes data);

// Fills DATA with the bytes from OFFSET on, in one request.
int nvm_raw_read(uint32_t offset, std::span<uint8_t> data);

// Both fill DATA with the bytes from OFFSET on, in several requests if necessary. `nvm_read_with_progress` also prints
// dots.
int nvm_read_region(uint32_t offset, std::span<uint8_t> data);
int nvm_read_with_progress(uint32_t offset, std::span<uint8_t> data);

// Writes DATA at OFFSET. If a write fails, prints which part wasn't programmed. The result has a message only if the
// firmware refused to unlock the NVRAM.
int nvm_raw_program(Tcl_Interp* interp, uint32_t offset, formats::bytes data);

// `nvm_reset_rodod` unloads the driver and restarts the firmware. `nvm_read_file` reads a whole file. Both return
// TCL_OK, or TCL_ERROR with a message as the result.
int nvm_reset_rodod(Tcl_Interp* interp);
int nvm_read_file(Tcl_Interp* interp, std::string_view name, std::vector<uint8_t>& data);

namespace nvram {

inline constexpr int no_such_item = -12;
inline constexpr int longest_write_seconds = 50; // the time that messages announce for a write

inline constexpr char unreadable_directory[] = "Get Dir Entries failed.", unreadable_item[] = "Get NVM Entry failed.";
inline constexpr char no_size[] = "Can't get the NVM size.";

int size(uint32_t& bytes); // gets the size of the whole NVRAM

int read_item(const nvm_dir_entry_t& entry, std::vector<uint8_t>& data);
formats::item_reader reader_of(const nvm_dir_entry_t& entry);
int write_raw(uint32_t offset, formats::bytes data); // DATA may have at most 256 KiB

// If these functions return false, they have set an error message as the result.
bool may_write(Tcl_Interp* interp); // whether no other driver uses the device
bool unlock(Tcl_Interp* interp);    // makes the firmware accept writes
bool fetch(Tcl_Interp* interp, formats::directory& entries);

// Returns the message for an item that doesn't match its checksum, with the commands that repair it.
std::string damage_of(const formats::directory& entries, const nvm_dir_entry_t& entry);

// Reads an item, and checks it. Returns an error message if the item is damaged or can't be read, or an empty string.
std::string read_whole(const formats::directory& entries, const nvm_dir_entry_t& entry, std::vector<uint8_t>& data);

}
