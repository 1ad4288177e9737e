// The configuration blocks in the NVRAM of the selected device. Each answers TCL_OK, or TCL_ERROR with a message.
#pragma once
#include "formats/nvram/config.h"
#include <array>
#include <tcl.h>

// Gives every block the header of this release, and goes on behind one that fails.
int initialize_nvm_xcfgs_metadata(Tcl_Interp* interp);

int getPortNumMapping(Tcl_Interp* interp, const formats::directory& entries, uint16_t function, uint16_t& port);

namespace nvram {

using config_block = std::array<uint8_t, 4096>; // of any kind

// The options of a block that the NVRAM lacks are 0. One that doesn't match its checksum isn't read: sealed anew,
// nobody could tell that it is damaged.
int read_config(Tcl_Interp* interp, const formats::directory& entries, xcfg_kind kind, uint16_t ordinal,
                config_block& block);

// Finds the running firmware's copy of a configuration block, which has the block's options without its header. PLACE
// becomes the register at which the copy begins, or 0 if the firmware keeps no copy of this block.
int find_running_config(Tcl_Interp* interp, xcfg_kind kind, uint16_t ordinal, uint32_t& place);

}
