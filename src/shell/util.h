// Small helpers that commands share: chip predicates over ::current, numbers from text.
#pragma once
#include <cstdint>
#include <string_view>
#include <tcl.h>
#include <vector>

bool is_chip_nimbra_a(Tcl_Interp* interp);
bool is_chip_nimbra_b(Tcl_Interp* interp);
bool is_chip_nimbra(Tcl_Interp* interp);
bool is_chip_skarrow(Tcl_Interp* interp);
bool is_chip_skarrow2(Tcl_Interp* interp);
bool is_chip_nimbra_or_skarrow(Tcl_Interp* interp);
bool is_chip_tavik(Tcl_Interp* interp);
bool is_chip_quillet(Tcl_Interp* interp);
bool is_chip_fpga(Tcl_Interp* interp);
bool is_chip_rev_b(Tcl_Interp* interp);

// 0 when the whole text is a number of BASE 10, 16 or 0 (16 after "0x", else 10), else 1.
int str_to_u64(std::string_view text, int base, uint64_t* value);
int obj_to_u64(Tcl_Obj* object, uint64_t* value);

Tcl_Obj* build_u64_hex_list(uint64_t value); // {low high}, 32 bits each, in hexadecimal

// Numbers in decimal, hexadecimal or octal, up to the first text that is none.
std::vector<uint32_t> parse_num_list(const char* text, char separator, size_t most);
