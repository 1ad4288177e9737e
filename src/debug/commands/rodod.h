// What the subcommands of `rodod` and `primate` share: the management processor's memory at its own addresses, through
// the host's registers or the debug UART. Unlike debug/memory/access.h it never needs the firmware.
#pragma once
#include "debug/target.h"
#include "formats/bytes.h"
#include "shell/words.h"

// 0 or 1. Below the scratchpad only the UART reaches.
int rodod_mem_read(uint32_t address, std::span<uint32_t> out);
int rodod_uart_read(uint32_t address, std::span<uint32_t> out);
int rodod_mem_write_dword(uint32_t address, uint32_t value);
int rodod_mem_write(uint32_t address, std::span<const uint32_t> data); // what came before a failure stays written

// What to add to the pointers in shared memory: some firmware counts them from the start of the scratchpad.
uint32_t rodod_shmem_view_offset();

namespace debug::rodod {

uint32_t peek(uint32_t address);  // 0 where it can't be read: for signatures, and the pointers that lead to them
uint32_t header(uint32_t offset); // the address of a sound cfw_shmem, with the offset above; 0: there is none

// These throw debug::failure.
uint32_t fetch(uint32_t address);
std::vector<uint8_t> fetch_bytes(uint32_t address, uint32_t size);
void store(uint32_t address, uint32_t value);
uint32_t now(); // on the clock by which the firmware stamps its records

template <class Plain> Plain fetch_as(uint32_t address) {
    return formats::get<Plain>(fetch_bytes(address, sizeof(Plain)));
}

}

// Subcommands; each gets the words behind its name.
int rodod_trace_cmd(Tcl_Interp* interp, shell::args words);
int rodod_reg_trace_cmd(Tcl_Interp* interp, shell::args words);
int rodod_hwrm_cmd(Tcl_Interp* interp, shell::args words);
int rodod_decode_cmd(Tcl_Interp* interp, shell::args words);
int primate_uart_cmd(Tcl_Interp* interp, shell::args words);
