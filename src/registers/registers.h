// The chip's registers by name and in words, all from the tables in registers/.
#pragma once
#include "formats/generation.h"
#include <cstddef>
#include <cstdint>
#include <optional>
#include <string_view>
#include <vector>

struct Tcl_Interp;

constexpr size_t REGDEC_TEXT_SIZE = 8192; // the longest text, with its closing NUL

// A register's name, value, description and fields. The text ends in NUL and lasts until the next call.
// It is data and may hold a '%': never print it as a format.
std::string_view regdec_decode_reg(uint32_t address, uint32_t value);

// The same for a 64-bit register of the Ethernet MAC, by its index and the two words in the order they were read.
std::string_view regdec_xlmac(uint32_t index, uint32_t first, uint32_t second);

// Global arrays that map register names to addresses: PCIE(status_command), GRC(chip_num) ..., and BLK_LIST.
void regmap_init_pcie_array(Tcl_Interp* interp);
void regmap_init_blk_arrays(Tcl_Interp* interp);

namespace registers {

// Sets the global masks and shifts that a script such as avs_creg.tcl stands for; false: not such a script.
bool set_field_constants(Tcl_Interp* interp, std::string_view script);

struct listed_row {
    std::string_view name, access;
    std::string_view kind; // what it is on this chip in place of plain storage, such as "counters"; empty: it is that
    uint32_t address, width;
    uint32_t words; // of an array, as far as the window goes; 0: a register
};

// The registers, then the arrays, in a block's first window: rows beyond it are another's. Nothing: no such block.
std::optional<std::vector<listed_row>> rows_in_window(std::string_view block_name, chip_cfg::generation chip);

}
