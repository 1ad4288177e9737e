// Reads and writes the chip's memories and registers at the addresses that any of its processors uses. Without PCI,
// this is done over the debug UART. With PCI, the host reads and writes directly if it has a window to the address.
// Otherwise it asks the firmware, by debug requests.
#pragma once
#include "debug/memory/views.h"
#include "debug/target.h"
#include "formats/bytes.h"
#include "formats/requests/debug_requests.h"
#include <span>
#include <vector>

// Read or write the chip's memory. FROM names the processor whose addresses are used. The functions return 0, or
// another value if they fail. If the debug UART or the firmware caused the failure, a message has been printed.
int hwrm_dbg_read_direct(uint32_t address, debug::view from, std::span<uint32_t> out);
int hwrm_dbg_write_direct(uint32_t address, debug::view from, std::span<const uint32_t> data);

// Returns the dword at ADDRESS, or 0 if the address isn't valid or can't be read.
uint32_t cdbg_read_dword(debug::view from, uint32_t address);

// All functions below throw debug::failure if they can't read or write. This ends the section or the command.
namespace debug {

using dwords = std::vector<uint32_t>;

uint32_t fetch(view from, uint32_t address);
dwords fetch(view from, uint32_t address, uint32_t count);
std::vector<uint8_t> fetch_bytes(view from, uint32_t address, uint32_t size);
// Some tables of the chip can't be read at an address, but only through registers: one register selects an entry, and
// others show its data. Reads ENTRIES entries of such a table, and returns their dwords, one entry after the other.
dwords fetch_entries(indirect_access_type type, uint32_t first, uint32_t entries = 1);
void store(view from, uint32_t address, uint32_t value);
void store(view from, uint32_t address, const dwords& values);

// Checks whether a write to a register has worked, because a protected register ignores writes without an error.
// Returns true if the register now contains VALUE. Only the bits in LASTING are compared. If the result is false, this
// function prints a message that names a remedy.
bool has_taken(view from, uint32_t address, uint32_t value, uint32_t lasting = 0xFFFFFFFF);

template <class Plain> Plain fetch_as(view from, uint32_t address) {
    return formats::get<Plain>(fetch_bytes(from, address, sizeof(Plain)));
}

// Changes a register for a while, for example to select what another register shows. The old value is restored when the
// object is destroyed, even after a failure.
class borrowed {
public:
    borrowed(view from, uint32_t address) : where(from), at(address), saved(fetch(from, address)) {}
    ~borrowed() {
        if (!given_back) hwrm_dbg_write_direct(at, where, {&saved, 1});
    }
    borrowed(const borrowed&) = delete;
    borrowed& operator=(const borrowed&) = delete;

    uint32_t before() const { return saved; }
    void set(uint32_t value) const { store(where, at, value); }
    // Restores the old value now. Unlike the destructor, this function throws if the register can't be written.
    void give_back() {
        set(saved);
        given_back = true;
    }

private:
    view where;
    uint32_t at, saved;
    bool given_back = false;
};

}

void cdbg_dump_regs(uint32_t address, debug::view from, uint32_t count);
// Sends a command to the NVRAM's flash chip. Returns the flash chip's response, which has BITS bits: 8, 16 or 24.
uint32_t cdbg_nvm_flash_xfer(uint8_t opcode, uint32_t bits);
