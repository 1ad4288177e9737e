// The chip that a debug command examines, and how such a command fails.
#pragma once
#include "chip/chip_id.h"
#include "chip/sizes.h"
#include <functional>
#include <string>
#include <tcl.h>

// These variables describe the chip. Every debug command sets them when it starts. It takes them from the selected
// device or, without PCI, from the chip that answers on the debug UART.
inline uint32_t cur_chip_cfg_id, cur_chip_gen, cur_chip_rev, cur_chip_metal, cur_chip_devid;
inline const char* cur_chip_name; // as in scripts, for example "NJB_A"
inline chip::stand_in cur_emul_platform;
inline uint32_t cur_maj_rev_id, cur_min_rev_id, cur_sub_rev_id, cur_cmp_owner;

bool chip_is_primate_family(uint32_t cfg_id); // whether the chip has Dazorez processors
inline bool chip_is_primate_family() { return chip_is_primate_family(cur_chip_cfg_id); }

namespace debug {

// These functions also work if the chip is only reached over the debug UART. The Tcl array ::current can't be used
// instead, because it doesn't know the chip in that case.
inline bool is_nimbra() { return chip_cfg::is_nimbra(cur_chip_cfg_id); }
inline bool is_skarrow() { return chip_cfg::is_skarrow(cur_chip_cfg_id); }
inline bool is_tavik() { return chip_cfg::is_tavik(cur_chip_cfg_id); }
// Whether the chip is a Tavik, or the platform that stands in for the Quillet. Their classification engines are alike.
inline bool in_tavik_group() { return is_tavik() || cur_chip_cfg_id == chip_cfg::quillet_platform; }
inline bool first_generation() { return cur_chip_gen < 40; }
// Whether the chip is a Nimbra B or a Skarrow. The classification engines of these two chips are alike.
inline bool in_second_group() { return (is_nimbra() || is_skarrow()) && !first_generation(); }
inline const chip::sizes& chip_sizes() { return chip::sizes_of(cur_chip_cfg_id); }

// Thrown to end a listing immediately, so that it never shows values that weren't read. The exception never leaves this
// module.
struct failure {
    std::string reason; // becomes the command's result
};

// Runs BODY, the work of a debug command. Before that, it identifies the chip. If BODY throws a failure, the command
// returns TCL_ERROR.
int on_chip(Tcl_Interp* interp, const std::function<int()>& body);

}
