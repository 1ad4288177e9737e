#include "nvram/duart_nvram.h"
#include "chip/duart.h"
#include "device/device.h"
#include "host/console.h"
#include "host/time.h"
#include "host/trace.h"
#include "nvram/monitor.h"

using nvram::monitor;

namespace {

constexpr uint32_t command = 0x86400, write_data = 0x86408, address = 0x8640C, read_data = 0x86410;
constexpr uint32_t arbitration = 0x86420, access_enable = 0x86424;

constexpr uint32_t done = 0x8, doit = 0x10, writing = 0x20, first = 0x80, last = 0x100;
constexpr uint32_t request_lock = 0x2, release_lock = 0x20, lock_granted = 0x200, reads_and_writes = 0x3;

constexpr uint32_t address_mask = 0xFFFFFF, page = 256, most_polls = 30'000;
constexpr int failed = 1, timed_out = 18;

int debug_break(const char* message, int status, host::trace_point at = trace_error) {
    host::trace(at, nullptr, "%s", message);
    host::trace(at, nullptr, "DEBUG BREAK!\n");
    return status;
}

int invalid_parameter() { return debug_break("Debug Break Message: Invalid paramter.\n", failed); }

bool poll(monitor& line, uint32_t at, uint32_t mask, uint32_t wanted, uint32_t polls) {
    for (uint32_t n = 0; n < polls && line.ok(); ++n) {
        if ((line.read(at) & mask) == wanted) return line.ok();
        os_if_udelay(5);
    }
    return false;
}

bool acquire_nvram_lock(monitor& line) {
    line.write(arbitration, request_lock);
    return poll(line, arbitration, lock_granted, lock_granted, 10 * most_polls);
}

bool release_nvram_lock(monitor& line) {
    line.write(arbitration, release_lock);
    if (poll(line, arbitration, lock_granted, 0, most_polls)) return true;
    if (line.ok())
        debug_break("Condition failed: if(val & (MCPR_NVM_SW_ARB_ARB_ARB1 << DUART_FUNCTION_NUMBER))\n", timed_out);
    return false;
}

bool run_command(monitor& line, uint32_t offset, uint32_t flags) {
    line.write(address, offset & address_mask);
    line.write(command, flags | doit);
    return poll(line, command, done, done, most_polls);
}

// The controller's data registers have the NVRAM's first byte in their highest bits, so the bytes are swapped.
bool nvram_read_dword(monitor& line, uint32_t offset, uint32_t& word, uint32_t flags) {
    line.write(command, done);
    if (!run_command(line, offset, flags)) return false;
    word = formats::swapped(line.read(read_data));
    return true;
}

bool nvram_write_dword(monitor& line, uint32_t offset, uint32_t word, uint32_t flags) {
    line.write(command, done);
    line.write(write_data, formats::swapped(word));
    return run_command(line, offset, flags | writing);
}

// Runs STEP for each 32-bit word, and locks the controller meanwhile, because the chip's own processors use it too.
// Ctrl-C has no effect until the lock is released.
template <class Step> int for_each_dword(size_t size, Step step) {
    const host::hold_ctrl_c until_released;
    monitor line(chip::duart_grc), end(chip::duart_grc);
    bool in_time = acquire_nvram_lock(line);
    if (in_time) {
        line.modify(access_enable, reads_and_writes, reads_and_writes);
        for (uint32_t at = 0; in_time && at < size; at += 4)
            in_time = step(line, at, (at == 0 ? first : 0) | (at + 4 == size ? last : 0));
        end.modify(access_enable, reads_and_writes, 0); // also after a failure
    } else if (line.ok()) {
        debug_break("Debug Break Message: Cannot get access to nvram interface.\n", timed_out);
    }
    monitor lock(chip::duart_grc);
    in_time &= release_nvram_lock(lock); // also withdraws a request that wasn't granted

    if (!line.ok() || !end.ok() || !lock.ok())
        return debug_break("Condition failed: if(stat != UA_STATUS_OK)\n", failed);
    return in_time ? 0 : timed_out;
}

}

int dg_dev_duart_nvm_read(uint32_t offset, std::span<uint8_t> data) {
    if (offset % 4 != 0 || data.size() % 4 != 0) return invalid_parameter();

    return for_each_dword(data.size(), [&](monitor& line, uint32_t at, uint32_t flags) {
        uint32_t word = 0;
        return nvram_read_dword(line, offset + at, word, flags) && formats::put(data, at, word);
    });
}

int dg_dev_duart_nvm_write(uint32_t offset, formats::bytes data) {
    if (offset % 4 != 0 || data.size() % 4 != 0 || offset + data.size() > dg_get_nvram_size())
        return invalid_parameter();

    return for_each_dword(data.size(), [&](monitor& line, uint32_t at, uint32_t flags) {
        const uint32_t in_page = (offset + at) % page; // a burst must not cross the end of a page
        flags |= (in_page == 0 ? first : 0) | (in_page == page - 4 ? last : 0);
        return nvram_write_dword(line, offset + at, formats::get<uint32_t>(data, at), flags);
    });
}
