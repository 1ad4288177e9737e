// The chip's memories and registers at the addresses of any of its processors, by the cheapest road: the debug UART
// without PCI, else a window of the host, else the firmware's debug requests.
#pragma once
#include "debug/memory/views.h"
#include "debug/target.h"
#include "formats/bytes.h"
#include "formats/requests/debug_requests.h"
#include <span>
#include <vector>

// 0, or not 0; UART and firmware have said why.
int hwrm_dbg_read_direct(uint32_t address, debug::view from, std::span<uint32_t> out);
int hwrm_dbg_write_direct(uint32_t address, debug::view from, std::span<const uint32_t> data);
int hwrm_dbg_read_indirect(indirect_access_type type, uint32_t start_index, uint32_t entries,
                           std::vector<uint32_t>& out);

uint32_t cdbg_read_dword(debug::view from, uint32_t address); // 0 where it isn't valid or can't be read

// All that follow throw debug::failure, which ends the section or the command.
namespace debug {

using dwords = std::vector<uint32_t>;

uint32_t fetch(view from, uint32_t address);
dwords fetch(view from, uint32_t address, uint32_t count);
std::vector<uint8_t> fetch_bytes(view from, uint32_t address, uint32_t size);
dwords fetch_entries(indirect_access_type type, uint32_t first, uint32_t entries = 1); // one behind the other
void store(view from, uint32_t address, uint32_t value);
void store(view from, uint32_t address, const dwords& values);

// Whether what the host wrote is there, or at least its lasting bits: the firmware may drop it without a word. Then it
// says what may help.
bool has_taken(view from, uint32_t address, uint32_t value, uint32_t lasting = 0xFFFFFFFF);

template <class Plain> Plain fetch_as(view from, uint32_t address) {
    return formats::get<Plain>(fetch_bytes(from, address, sizeof(Plain)));
}

// A register that a section must change to see something: it gets its value back however the section ends.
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
    void give_back() { // unlike the destructor, it can tell of a failure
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
uint64_t cdbg_read_window(uint32_t base, uint32_t index, uint32_t control); // the two dwords behind these, low first
uint32_t cdbg_nvm_flash_xfer(uint8_t opcode, uint32_t bits);                // the flash's answer of 8, 16 or 24 bits
