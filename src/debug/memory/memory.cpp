// Reads, writes and fills the firmware's memory, and flushes its data cache, by commands in the firmware's mailbox.
#include "debug/memory/mailbox.h"
#include "formats/firmware/mailbox.h"
#include "shell/print.h"
#include <bit>

using debug::error;
using debug::image;
using namespace firmware;

namespace {

constexpr uint32_t most_data = fw_dbgcmd_shmem["buf"].size() - uint32_t{sizeof(memory_command)};

bool is_valid(uint64_t address) { return cdbg_addr_valid(debug::firmware_view(), address); }

uint64_t last_byte(uint32_t address, uint32_t length) { return uint64_t{address} + length - 1; }

int fw_dbgcmd_mem_xfer(const memory_command& whole, std::span<uint8_t> data, image target) {
    const bool reads = whole.op == whole.read, fills = whole.op == whole.fill;
    for (uint32_t at = 0; at < whole.length;) {
        memory_command piece = whole;
        piece.address += at;
        piece.length = fills ? whole.length : std::min(whole.length - at, most_data);

        const auto bytes = fills ? data : data.subspan(at, piece.length);
        debug::command order = {target, command_type::memory, formats::bytes_of(piece)};
        if (reads) {
            order.output = bytes;
        } else {
            order.input = bytes;
        }
        if (const int result = fw_dbgcmd_exec(order)) {
            const char* const action = reads ? "read" : "write";
            return error(format("Failed to %s 0x%x %u bytes, rv %d", action, piece.address, whole.length - at, result),
                         result);
        }
        at += piece.length;
    }
    return done;
}

memory_command fw_dbgcmd_mem_cmd_init(mem_op op, uint32_t address, uint32_t length, uint32_t width, uint32_t flags) {
    return {static_cast<uint8_t>(op), static_cast<uint8_t>(width), 0, flags, address, length};
}

}

int fw_mem_op_checked(mem_op op, uint32_t address, uint32_t length, uint32_t width, std::span<uint8_t> data, bool srt) {
    const char* const name = op == mem_op::read ? "read" : op == mem_op::write ? "write" : "fill";
    if (!is_valid(address)) return error(format("Invalid mem %s addr 0x%x", name, address));
    if (!is_valid(last_byte(address, length)))
        return error(format("Bad mem %s addr range 0x%x,%u", name, address, length));
    if (!std::has_single_bit(width) || width > 8) return error(format("Invalid mem %s width (%u byte)", name, width));
    if (length % width != 0)
        return error(format("mem %s len %u not divisible by width (%u byte)", name, length, width));

    const auto region = srt ? cdbg_srt_mem_region(address, length) : cdbg_rodod_mem_region(address, length);
    if (!region) return error(format("mem %s addr range 0x%x,%u not in fw", name, address, length));
    if (!(region->flags & (op == mem_op::read ? mem_region::readable : mem_region::writable)))
        return error(format("No access for mem %s, addr 0x%x len %u", name, address, length));

    return fw_dbgcmd_mem_xfer(fw_dbgcmd_mem_cmd_init(op, address, length, width, 0), data, region->owner);
}

int fw_mem_op(mem_op op, uint32_t address, uint32_t length, uint32_t width, std::span<uint8_t> data, bool srt) {
    const memory_command order = fw_dbgcmd_mem_cmd_init(op, address, length, width, memory_command::unchecked);
    return fw_dbgcmd_mem_xfer(order, data, srt ? image::srt : image::crt);
}

int fw_dcache_op(uint32_t address, uint32_t length, uint32_t op_flags, image target) {
    if (length > 0) {
        if (!is_valid(address)) return error(format("Invalid cache addr 0x%x", address));
        if (!is_valid(last_byte(address, length)))
            return error(format("Bad cache addr range 0x%x,%u", address, length));

        const auto region = cdbg_rodod_mem_region(address, length);
        if (!region) return error(format("cache addr range 0x%x,%u not in fw", address, length));
        if (!(region->flags & mem_region::cacheable)) return no_device;
        if (region->owner == image::srt) target = image::srt;
    } else if (!cdbg_mem_region_kind(mem_region::cacheable, target)) {
        return no_device;
    }

    const cache_command order = {0, op_flags, address, length};
    const int result = fw_dbgcmd_exec({target, command_type::cache, formats::bytes_of(order)});
    if (result == done) return done;
    return error(format("cache op failed, addr 0x%x, len %u, op_flags 0x%x, rflags 0x%x, rv %d", address, length,
                        op_flags, target == image::srt, result),
                 result);
}
