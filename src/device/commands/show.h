// Helps the subcommands `show` of several commands: reads which block of registers or memory to show, reads the block
// and prints it. Also prints their error messages.
#pragma once
#include "shell/words.h"
#include <functional>
#include <optional>
#include <span>
#include <string>
#include <vector>

namespace device {

struct block {
    uint64_t start = 0, size = 4; // in bytes
};

using dword_reader = std::function<int(uint32_t address, uint32_t* value)>;

// Shows the block that WORDS give as [start [size]], and stores it in LAST. Without WORDS, it shows the block that
// follows LAST.
int show_block(Tcl_Interp* interp, shell::args words, block& last, const dword_reader& read);

// The steps of show_block: the first one reads the arguments, the second one reads the registers or the memory, and the
// third one prints them. If the size is above LIMIT, only LIMIT bytes are shown.
int parse_block(Tcl_Interp* interp, shell::args words, const block& last, uint32_t limit, block& wanted);
int read_block(Tcl_Interp* interp, const block& wanted, const dword_reader& read, std::vector<uint32_t>& dwords);
void print_block(Tcl_Interp* interp, uint64_t start, std::span<const uint32_t> dwords,
                 std::optional<uint32_t> collapse = {});

block next_block(const block& last);
uint32_t show_limit(Tcl_Interp* interp);
// Rounds SIZE up to a multiple of 4. Prints a message if it is above LIMIT, and then uses LIMIT.
uint64_t shown_size(uint32_t size, uint32_t limit);
bool shows_bytes(Tcl_Interp* interp); // whether to print bytes, by ::sys(DISP_BYTE)

// Both functions print an error message, and return TCL_ERROR with an empty result, because scripts expect that.
int print_status(const char* what, int status); // "WHAT: Failure"
int refuse(const std::string& reason);

}
