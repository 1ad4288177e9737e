// The chip that a debug command looks into, and how such a command fails.
#pragma once
#include "chip/chip_id.h"
#include "chip/sizes.h"
#include <functional>
#include <string>
#include <tcl.h>

// Set at the start of every debug command: of the selected device, or of the chip behind the debug UART.
inline uint32_t cur_chip_cfg_id, cur_chip_gen, cur_chip_rev, cur_chip_metal, cur_chip_devid;
inline chip::stand_in cur_emul_platform;
inline uint32_t cur_maj_rev_id, cur_min_rev_id, cur_sub_rev_id, cur_cmp_owner;

bool chip_is_primate_family(uint32_t cfg_id); // the chips with the Dazorez processors
inline bool chip_is_primate_family() { return chip_is_primate_family(cur_chip_cfg_id); }

namespace debug {

// These hold without PCI too, where ::current knows no chip.
inline bool is_nimbra() { return chip_cfg::is_nimbra(cur_chip_cfg_id); }
inline bool is_skarrow() { return chip_cfg::is_skarrow(cur_chip_cfg_id); }
inline bool is_tavik() { return chip_cfg::is_tavik(cur_chip_cfg_id); }
inline bool in_tavik_group() { return is_tavik() || cur_chip_cfg_id == chip_cfg::quillet_platform; } // classify alike
inline bool first_generation() { return cur_chip_gen < 40; }
inline bool in_second_group() { return (is_nimbra() || is_skarrow()) && !first_generation(); } // so do these
inline const chip::sizes& chip_sizes() { return chip::sizes_of(cur_chip_cfg_id); }

// Thrown to end a listing at once, so that nothing is shown of what wasn't read. It never leaves this room.
struct failure {
    std::string reason; // becomes the command's result
};

// The frame of every debug command: finds out the chip, runs BODY, and turns a failure into TCL_ERROR.
int on_chip(Tcl_Interp* interp, const std::function<int()>& body);

}
