// Commands that the firmware runs on its own processor, coherent with its cache: handed over in a mailbox in its
// memory.
#pragma once
#include "debug/anchors.h"
#include "device/commands/mem_rw.h"
#include "formats/bytes.h"
#include "formats/firmware/commands.h"

uint32_t fw_dbgcmd_shmem_addr(debug::image whose); // 0: it has none

namespace debug {

struct command {
    image target;
    firmware::command_type type;
    formats::bytes specific; // its own area
    formats::bytes input = {};
    std::span<uint8_t> output = {};
    int timeout_ms = 2000;
};

int error(const std::string& reason, int result = firmware::failed); // prints "Error: REASON"; answers RESULT

}

// The firmware's result; where the exchange itself failed, firmware::failed or firmware::busy.
int fw_dbgcmd_exec(const debug::command& order);

// 0, or a negative result after a message. DATA holds LENGTH bytes, for a fill the one item of WIDTH bytes.
int fw_mem_op_checked(mem_op op, uint32_t address, uint32_t length, uint32_t width, std::span<uint8_t> data, bool srt);
int fw_mem_op(mem_op op, uint32_t address, uint32_t length, uint32_t width, std::span<uint8_t> data, bool srt);

// LENGTH 0: the whole cache of TARGET. Without a message firmware::no_device, when nothing of it is cached.
int fw_dcache_op(uint32_t address, uint32_t length, uint32_t op_flags, debug::image target);
