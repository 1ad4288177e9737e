// Helpers for the subcommands of `rodod` and `primate`. They read the memory of the chip's management processor at the
// addresses that this processor uses. They reach it through the host's registers or the debug UART, so they work even
// if the firmware doesn't respond.
#pragma once
#include "debug/target.h"
#include "formats/bytes.h"
#include "shell/words.h"

// Reads the memory over the debug UART. Returns 0, or 1 if that fails or if the tool uses PCI. Addresses below the
// scratchpad, the management processor's own memory, can't be read in any other way, and can't be written.
int rodod_uart_read(uint32_t address, std::span<uint32_t> out);
// Writes several dwords. Returns 0, or 1 if one of them can't be written. The dwords before it then stay written.
int rodod_mem_write(uint32_t address, std::span<const uint32_t> data);

// The firmware's shared memory contains pointers. Returns the number that must be added to such a pointer to get an
// address: 0, or the start of the scratchpad if the firmware counts its pointers from there.
uint32_t rodod_shmem_view_offset();

namespace debug::rodod {

// Returns the dword at ADDRESS, or 0 if it can't be read. Use this function to search for the firmware's signatures,
// and for the pointers that lead to them.
uint32_t peek(uint32_t address);
// Returns the address of the firmware's header, or 0 if there is no valid one. OFFSET is added to the pointer that
// leads to the header: see rodod_shmem_view_offset.
uint32_t header(uint32_t offset);

// These functions throw debug::failure if the memory can't be read or written.
uint32_t fetch(uint32_t address);
std::vector<uint8_t> fetch_bytes(uint32_t address, uint32_t size);
void store(uint32_t address, uint32_t value);
// Returns the time, in tenths of a second, of the clock from which the firmware takes the times in its records.
uint32_t now();

template <class Plain> Plain fetch_as(uint32_t address) {
    return formats::get<Plain>(fetch_bytes(address, sizeof(Plain)));
}

}

// The subcommands. WORDS are the arguments after the subcommand's name.
int rodod_trace_cmd(Tcl_Interp* interp, shell::args words);
int rodod_reg_trace_cmd(Tcl_Interp* interp, shell::args words);
int rodod_hwrm_cmd(Tcl_Interp* interp, shell::args words);
int rodod_decode_cmd(Tcl_Interp* interp, shell::args words);
int primate_uart_cmd(Tcl_Interp* interp, shell::args words);
