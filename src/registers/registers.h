// Finds the chip's registers by name, and describes them in words. All data comes from the tables in registers/.
#pragma once
#include "formats/chip_cfg.h"
#include <cstddef>
#include <cstdint>
#include <optional>
#include <string_view>
#include <vector>

struct Tcl_Interp;

constexpr size_t REGDEC_TEXT_SIZE = 8192; // the longest text, including the NUL at its end

// Returns the name, the value, the description and the fields of a register. The text ends with a NUL, and is valid
// until the next call. It can contain a '%', so never use it as a format.
std::string_view regdec_decode_reg(uint32_t address, uint32_t value);

// Does the same as regdec_decode_reg, but for a 64-bit register of the Ethernet MAC. FIRST and SECOND are the halves of
// its value, in the order in which they were read.
std::string_view regdec_xlmac(uint32_t index, uint32_t first, uint32_t second);

// These two functions set the global Tcl arrays from which scripts take a register's address, such as
// PCIE(status_command) and GRC(chip_num), and the list of blocks BLK_LIST.
void regmap_init_pcie_array(Tcl_Interp* interp);
void regmap_init_blk_arrays(Tcl_Interp* interp);

namespace registers {

// Some scripts, such as avs_creg.tcl, only set global variables with the masks and shifts of fields. This function sets
// the variables in place of such a script. Returns false if SCRIPT isn't one of them.
bool set_field_constants(Tcl_Interp* interp, std::string_view script);

struct listed_row {
    std::string_view name, access;
    // What the register does on this chip if it isn't plain storage, such as "counters". Empty for plain storage.
    std::string_view kind;
    uint32_t address, width;
    uint32_t words; // the number of an array's words that may be tested; 0 for a single register
};

// Returns the registers of a block, then its arrays, as far as they lie in the block's first window. Behind this window
// are other rows of the same block. Most of them aren't plain storage, or exist only on later chips. So the function
// returns only three of them: memories that have a word for each transmit ring. Returns nothing if there is no such
// block.
std::optional<std::vector<listed_row>> rows_in_window(std::string_view block_name, chip_cfg::generation chip);

}
