#include "device/commands/mem_rw.h"
#include "chip/addresses.h"
#include "shell/display.h"
#include "shell/print.h"
#include "shell/util.h"
#include <cstring>
#include <memory>
#include <new>
#include <string>

namespace {

using shell::refuse;

int read_items(shell::args words, uint32_t width, std::span<uint8_t> data) {
    const size_t count = data.size() / width;
    for (size_t i = 0; i < count; ++i) {
        if (i == words.size()) return refuse("Error: Missing " + std::to_string(count - i) + " data\n");

        uint64_t item = 0;
        if (obj_to_u64(words[i], &item) != 0) return refuse("Error: Invalid mem data\n");
        std::memcpy(&data[i * width], &item, width); // copies the low bytes, because chip and host are little-endian
    }
    return 0;
}

void show_items(uint32_t address, uint32_t width, std::span<const uint8_t> data) {
    using chip::dead_register;
    const void* const items = data.data();
    const size_t count = data.size() / width;
    switch (width) {
    case 1: return shell::print(disp_8bit_array(data, address));
    case 2: return shell::print(disp_16bit_array({static_cast<const uint16_t*>(items), count}, address, dead_register));
    case 4: return shell::print(disp_32bit_array({static_cast<const uint32_t*>(items), count}, address, dead_register));
    case 8: return shell::print(disp_64bit_array({static_cast<const uint64_t*>(items), count}, address, dead_register));
    }
}

}

int tcl_mem_rw_parse(shell::args words, mem_op op, uint32_t width, bool secondary_image, fw_mem_service service) {
    uint32_t address;
    if (words.empty()) return refuse("Error: Missing mem address\n");
    if (!shell::number(nullptr, words[0], address)) return refuse("Error: Invalid mem address\n");

    uint32_t length = 4;
    if (words.size() > 1) {
        if (!shell::number(nullptr, words[1], length, 1, INT32_MAX)) return refuse("Error: Invalid len\n");
    } else if (op != mem_op::read) {
        return refuse("Error: Missing len argument\n");
    }

    const size_t size = op == mem_op::fill ? width : length / width * width;
    // The buffer isn't cleared, so that a much too large length takes no time before SERVICE refuses it.
    const std::unique_ptr<uint8_t[]> buffer(size > 0 ? new (std::nothrow) uint8_t[size] : nullptr);
    if (!buffer) return refuse("Error: Cannot alloc mem data\n");
    const std::span data(buffer.get(), size);
    if (op != mem_op::read && read_items(words.subspan(2), width, data) != 0) return 1;

    // The length must be a multiple of the width, because DATA has no space for a part of an item. SERVICE may have
    // more conditions.
    if (length % width != 0) {
        constexpr const char* names[] = {"read", "write", "fill"};
        say("Error: mem %s len %u not divisible by width (%u byte)\n", names[static_cast<uint32_t>(op)], length, width);
        return 1;
    }
    if (service(op, address, length, width, data, secondary_image) != 0) return 1;
    if (op == mem_op::read) show_items(address, width, data);
    return 0;
}
