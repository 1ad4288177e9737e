// Reads and writes the VPD item in the NVRAM of the selected device. The VPD (vital product data) has the board's part
// number, its serial number and so on.
#pragma once
#include "formats/nvram/nvram.h"
#include "formats/nvram/vpd.h"
#include <tcl.h>

struct vpd_item_t {
    nvm_dir_entry_t entry{};
    vpd_table_t table;
    bool sound = false; // whether the item matches its checksum in the directory

    size_t area_size() const { return entry.data_length - sizeof vpd_revision; }
};

// Reads the VPD item. Returns 0 if it succeeds. If it fails, it prints a message or sets one as the result, and returns
// another number.
int get_vpd_image(Tcl_Interp* interp, vpd_item_t& item);

// Changes the VPD fields that TEXT names, and writes the VPD item. Returns 1 if it was written, or 0 if it wasn't.
int vpd_apply_patch(Tcl_Interp* interp, std::string_view text);

// Builds the VPD item that a text file describes. If the text is wrong, returns an empty item, and COMPLAINTS has the
// error messages.
std::vector<uint8_t> vpd_file_to_image(std::string_view text, std::string& complaints);

namespace nvram {

inline constexpr char damaged_vpd[] =
    "The VPD item is damaged. Program the whole board, with tdwxmt -fnvm, -mac, -sn, -devnrev and -vpd. Or, if a "
    "failed write has printed the VPD, put these lines into a file, and type \"nvm upgrade -vpd FILE\".";

// Returns the smallest size that the tool chooses for the VPD area, which is the VPD item without its revision.
size_t tight_vpd_area(const vpd_table_t& table);

// Both print a message if the print level is 2 or higher. The command `output` sets the print level.
void trace_vpd(const char* form, ...) __attribute__((format(printf, 1, 2)));
void trace_new_vpd_area(const char* option, const vpd_item_t& item, size_t size);

// Writes the VPD item with an area of SIZE bytes. If SIZE is too small for the table, or too large, another size is
// used. Returns TCL_OK, or TCL_ERROR with a message as the result.
int store_vpd(Tcl_Interp* interp, const vpd_item_t& item, size_t size);

bool has_vpd(const formats::directory& entries);

// Records whether the board has a VPD item, also for scripts, in ::current(IS_VPD_IMAGE). Call this after adding or
// removing the item.
void set_vpd_present(Tcl_Interp* interp, bool present);

}
