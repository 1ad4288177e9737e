// Reads and updates the configuration blocks in the NVRAM of the selected device. Each function returns TCL_OK, or
// TCL_ERROR with a message as the result.
#pragma once
#include "formats/nvram/config.h"
#include <array>
#include <tcl.h>

// Updates the header of each configuration block that the firmware uses. If one block can't be updated, the others
// still are.
int initialize_nvm_xcfgs_metadata(Tcl_Interp* interp);

// Finds the port that a PCI function belongs to. If the configuration blocks don't assign functions to ports, PORT
// becomes the number of the function.
int getPortNumMapping(Tcl_Interp* interp, const formats::directory& entries, uint16_t function, uint16_t& port);

namespace nvram {

using config_block = std::array<uint8_t, 4096>; // has room for a block of any kind

// Reads a configuration block. If the NVRAM has no such block, all its options are 0. A block that doesn't match its
// checksum isn't read, because the next write would give it a new checksum and so hide the damage.
int read_config(Tcl_Interp* interp, const formats::directory& entries, xcfg_kind kind, uint16_t ordinal,
                config_block& block);

// When the firmware starts, it copies the configuration blocks into its memory, without their headers. This function
// finds the copy of one block. PLACE becomes the address of the register at which the copy begins, or 0 if the firmware
// has no copy of this block.
int find_running_config(Tcl_Interp* interp, xcfg_kind kind, uint16_t ordinal, uint32_t& place);

}
