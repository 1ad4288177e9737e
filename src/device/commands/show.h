// What the commands that reach the hardware share: which block a "show" means, how it prints, and how they fail.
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

// Shows the block that WORDS name as [start [size]], without any the one that follows LAST, and makes it LAST.
int show_block(Tcl_Interp* interp, shell::args words, block& last, const dword_reader& read);

// The steps of it. A size above LIMIT is cut.
int parse_block(Tcl_Interp* interp, shell::args words, const block& last, uint32_t limit, block& wanted);
int read_block(Tcl_Interp* interp, const block& wanted, const dword_reader& read, std::vector<uint32_t>& dwords);
void print_block(Tcl_Interp* interp, uint64_t start, std::span<const uint32_t> dwords,
                 std::optional<uint32_t> collapse = {});

block next_block(const block& last);
uint32_t show_limit(Tcl_Interp* interp);
uint64_t shown_size(uint32_t size, uint32_t limit); // whole dwords; says when it is cut
bool shows_bytes(Tcl_Interp* interp);               // by ::sys(DISP_BYTE)

// Both print a line as a message, and answer TCL_ERROR with the empty result that scripts count on.
int print_status(const char* what, int status); // "WHAT: Failure"
int refuse(const std::string& reason);

}
