// Reads the arguments of the commands "mem read", "mem write" and "mem fill", which work on the memory of the
// firmware's processor.
#pragma once
#include "shell/words.h"

enum class mem_op : uint32_t { read, write, fill };

// The function that carries the command out. It returns 0, or another number after an error message. DATA has LENGTH
// bytes, but for a fill only the one item that is repeated.
using fw_mem_service = int (*)(mem_op op, uint32_t address, uint32_t length, uint32_t width, std::span<uint8_t> data,
                               bool secondary_image);

// Reads the address, the length and the data from WORDS, and calls SERVICE. An item of data has WIDTH bytes: 1, 2, 4 or
// 8. Returns 0, or 1 after an error message.
int tcl_mem_rw_parse(shell::args words, mem_op op, uint32_t width, bool secondary_image, fw_mem_service service);
