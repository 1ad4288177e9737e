// Commands that the firmware runs on its own processor. They see the memory as the processor does, through its data
// cache. The tool writes each command into a mailbox, a structure in the firmware's memory.
#pragma once
#include "debug/anchors.h"
#include "device/commands/mem_rw.h"
#include "formats/bytes.h"
#include "formats/firmware/commands.h"

// Returns the address of the mailbox through which a firmware image receives debug commands, or 0 if the image has
// none.
uint32_t fw_dbgcmd_shmem_addr(debug::image whose);

namespace debug {

struct command {
    image target;
    firmware::command_type type;
    formats::bytes specific; // the fields that only this type of command has
    formats::bytes input = {};
    std::span<uint8_t> output = {};
    int timeout_ms = 2000;
};

// Prints "Error: " and REASON, and returns RESULT.
int error(const std::string& reason, int result = firmware::failed);

}

// Runs a command, and returns the firmware's result. If the exchange through the mailbox itself fails, the result is
// firmware::failed or firmware::busy.
int fw_dbgcmd_exec(const debug::command& order);

// Read, write or fill the firmware's memory. They return 0, or a negative result after a message. DATA holds LENGTH
// bytes. For a fill, DATA holds only the item of WIDTH bytes that is repeated. The first function refuses addresses
// that the firmware's memory map doesn't allow. The second one has no such check, so it can crash the firmware.
int fw_mem_op_checked(mem_op op, uint32_t address, uint32_t length, uint32_t width, std::span<uint8_t> data, bool srt);
int fw_mem_op(mem_op op, uint32_t address, uint32_t length, uint32_t width, std::span<uint8_t> data, bool srt);

// Flushes a part of the processor's data cache, or all of it if LENGTH is 0. Returns 0, or a negative result after a
// message. If no memory there is cached, it returns firmware::no_device without a message.
int fw_dcache_op(uint32_t address, uint32_t length, uint32_t op_flags, debug::image target);
