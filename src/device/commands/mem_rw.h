// The words behind "mem read", "mem write" and "mem fill": what to do with the firmware's memory.
#pragma once
#include "shell/words.h"

enum class mem_op : uint32_t { read, write, fill };

// Does it: 0, or anything else after a message. DATA holds LENGTH bytes, for a fill the one item to repeat.
using fw_mem_service = int (*)(mem_op op, uint32_t address, uint32_t length, uint32_t width, std::span<uint8_t> data,
                               bool secondary_image);

// WORDS: address, length, data. An item is WIDTH bytes: 1, 2, 4 or 8. 0, or 1 after a message.
int tcl_mem_rw_parse(shell::args words, mem_op op, uint32_t width, bool secondary_image, fw_mem_service service);
