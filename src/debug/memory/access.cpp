#include "debug/memory/access.h"
#include "chip/addresses.h"
#include "debug/memory/requests.h"
#include "debug/memory/window.h"
#include "device/access.h"
#include "device/device.h"
#include "shell/display.h"
#include "shell/print.h"
#include "shell/yield.h"

using debug::view;

namespace {

constexpr int uart_attempts = 4;

int persist(const std::function<int()>& exchange) {
    int status = -1;
    for (int attempt = 0; attempt < uart_attempts && status != 0; ++attempt) status = exchange();
    return status;
}

int read_direct_uart(uint32_t address, view from, std::span<uint32_t> out) {
    auto at = cdbg_view_to_rodod(address, from);
    if (!at) return -1;

    for (uint32_t& dword : out) {
        if (const int status = persist([&] { return dg_reg_read_raw(*at, &dword); })) {
            say("read_direct_uart(addr=%x, len32=%zu) error=%x after 4 retries\n", address, out.size(), status);
            return status;
        }
        *at += 4;
    }
    return 0;
}

int write_direct_uart(uint32_t address, view from, std::span<const uint32_t> data) {
    auto at = cdbg_view_to_rodod(address, from);
    if (!at) return -1;

    for (const uint32_t dword : data) {
        if (const int status = persist([&] { return dg_reg_write_raw(*at, dword); })) {
            say("write_direct_uart(addr=%x, len32=%zu) errort=%x after 4 retries\n", address, data.size(), status);
            return status;
        }
        *at += 4;
    }
    dg_delay_us_yield(10'000);
    return 0;
}

int cdbg_indirect_read_entries(const formats::indirect_table& table, view from, uint32_t index,
                               std::span<uint32_t> out) {
    for (; !out.empty(); out = out.subspan(table.dwords), ++index) {
        if (const int status = hwrm_dbg_write_direct(table.index, from, {&index, 1})) return status;
        if (const int status = hwrm_dbg_read_direct(table.data, from, out.first(table.dwords))) return status;
    }
    return 0;
}

int hwrm_dbg_read_indirect(indirect_access_type type, uint32_t start_index, uint32_t entries, debug::dwords& out) {
    const formats::indirect_table table = formats::indirect_table_of(type, cur_chip_cfg_id);
    if (table.dwords == 0) return -1;

    out.assign(size_t{entries} * table.dwords, 0);
    const view from = debug::in_tavik_group() ? view::primate : view::rodod;
    if (dg_get_no_pci_mode() || (debug::host_window(table.index, from) && debug::host_window(table.data, from)))
        return cdbg_indirect_read_entries(table, from, start_index, out);
    return debug::request_entries(type, start_index, table.dwords, out);
}

[[noreturn]] void fail_to(const char* action, view from, uint32_t address) {
    const char* const whose = from == view::host ? "host" : debug::processor_names[static_cast<uint32_t>(from)];
    throw debug::failure{format("Failed to %s %s address 0x%x", action, whose, address)};
}

}

int hwrm_dbg_read_direct(uint32_t address, view from, std::span<uint32_t> out) {
    if (out.empty()) return 0;
    if (dg_get_no_pci_mode()) return read_direct_uart(address, from, out);
    if (const auto offset = debug::host_window(address, from)) return debug::window_read(*offset, out);

    const auto at = cdbg_view_to_rodod(address, from);
    return at ? debug::request_read(*at, out) : -1;
}

int hwrm_dbg_write_direct(uint32_t address, view from, std::span<const uint32_t> data) {
    if (data.empty()) return 0;
    if (dg_get_no_pci_mode()) return write_direct_uart(address, from, data);
    if (const auto offset = debug::host_window(address, from)) return debug::window_write(*offset, data);

    const auto at = cdbg_view_to_rodod(address, from);
    return at ? debug::request_write(*at, data) : -1;
}

uint32_t cdbg_read_dword(view from, uint32_t address) {
    uint32_t value = 0;
    return cdbg_addr_valid(from, address) && hwrm_dbg_read_direct(address, from, {&value, 1}) == 0 ? value : 0;
}

uint32_t debug::fetch(view from, uint32_t address) { return fetch(from, address, 1)[0]; }

debug::dwords debug::fetch(view from, uint32_t address, uint32_t count) {
    dwords read(count);
    if (hwrm_dbg_read_direct(address, from, read) != 0) fail_to("read", from, address);
    return read;
}

std::vector<uint8_t> debug::fetch_bytes(view from, uint32_t address, uint32_t size) {
    const dwords read = fetch(from, address, size / 4 + (size % 4 != 0));
    const formats::bytes wanted = formats::bytes_of_row(read).first(size);
    return {wanted.begin(), wanted.end()};
}

debug::dwords debug::fetch_entries(indirect_access_type type, uint32_t first, uint32_t entries) {
    dwords read;
    if (hwrm_dbg_read_indirect(type, first, entries, read) == 0) return read;
    throw failure{format("Failed to read entry %u of the indirect table %d", first, type)};
}

void debug::store(view from, uint32_t address, uint32_t value) {
    if (hwrm_dbg_write_direct(address, from, {&value, 1}) != 0) fail_to("write", from, address);
}

void debug::store(view from, uint32_t address, const dwords& values) {
    if (hwrm_dbg_write_direct(address, from, values) != 0) fail_to("write", from, address);
}

bool debug::has_taken(view from, uint32_t address, uint32_t value, uint32_t lasting) {
    if (((fetch(from, address) ^ value) & lasting) == 0) return true;
    say("The write had no effect: it may need \"unlock_grcp\" first\n");
    return false;
}

void cdbg_dump_regs(uint32_t address, view from, uint32_t count) {
    constexpr uint32_t chunk = 128;
    for (uint32_t done = 0; done < count; done += chunk, address += chunk * 4)
        shell::print(disp_32bit_array(debug::fetch(from, address, std::min(count - done, chunk)), address));
}

uint32_t cdbg_nvm_flash_xfer(uint8_t opcode, uint32_t bits) {
    namespace spi = chip::spi;

    // in bits, including the opcode
    const uint32_t length = bits == 8 || bits == 16 || bits == 24 ? (bits + 8) << 16 : 0;
    debug::store(view::rodod, spi::data, uint32_t{opcode} << bits % 32);
    debug::borrowed control(view::rodod, spi::control);
    control.set(length | spi::select_part);
    control.set(length | spi::start_transfer);
    const uint32_t answer = debug::fetch(view::rodod, spi::data);
    control.give_back();
    return answer;
}
