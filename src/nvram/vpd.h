// The VPD item of the selected device.
#pragma once
#include "formats/nvram/nvram.h"
#include "formats/nvram/vpd.h"
#include <tcl.h>

struct vpd_item_t {
    nvm_dir_entry_t entry{};
    std::vector<uint8_t> data;
    vpd_table_t table;
    bool sound = false; // it has the checksum that the directory expects

    size_t area_size() const { return entry.data_length - sizeof vpd_revision; }
};

int get_vpd_image(Tcl_Interp* interp, vpd_item_t& item);        // 0, or 1 with a message
int vpd_apply_patch(Tcl_Interp* interp, std::string_view text); // 1: the item was written

// The item that a text file describes; empty: see the complaints.
std::vector<uint8_t> vpd_file_to_image(std::string_view text, std::string& complaints);

namespace nvram {

inline constexpr char damaged_vpd[] = "The VPD item is damaged. Program it anew by \"nvm upgrade -vpd FILE\", with the "
                                      "lines that the failed write has printed.";

// The smallest that we make for it, and the largest: the keyword that fills the area has a length of one byte.
size_t tight_vpd_area(const vpd_table_t& table);
size_t roomy_vpd_area(const vpd_table_t& table);

void trace_vpd(const char* form, ...) __attribute__((format(printf, 1, 2))); // shown from `output` level 2 on
void trace_new_vpd_area(const char* option, const vpd_item_t& item, size_t size);

// With an area of SIZE bytes, unless that is too small for the table or too large. TCL_OK, or TCL_ERROR with a message.
int store_vpd(Tcl_Interp* interp, const vpd_item_t& item, size_t size);

bool has_vpd(const formats::directory& entries);

// For whoever adds or removes the item: `vpd` goes by ::current(IS_VPD_IMAGE), which each selection sets anew.
void set_vpd_present(Tcl_Interp* interp, bool present);

}
