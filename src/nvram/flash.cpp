#include "nvram/flash.h"
#include "chip/addresses.h"
#include "formats/crc.h"
#include "formats/nvram/nvram.h"
#include "host/console.h"
#include "host/time.h"
#include "nvram/monitor.h"
#include "shell/print.h"

using nvram::monitor;
namespace spi = chip::spi;

namespace {

constexpr uint32_t opcodes = 0xB0011808, modes = 0xB001180C, status_register = 0xB0011814;
constexpr uint32_t programming = 1 << 27;
constexpr uint32_t busy = 1;

constexpr uint32_t sector = 4096;
constexpr int controller_busy = 4, part_busy = 5;

// All known flash chips have these commands.
constexpr uint32_t write_disable = 0x04, read_status = 0x05, write_enable = 0x06, read_id = 0x9F;

struct mode_bits { // the bits that select a mode in the controller's two registers
    uint32_t in_control, in_modes;
};
constexpr mode_bits read_modes[] = {{}, {1 << 23}, {1 << 25}, {0, 1 << 30}, {1 << 24}, {0, 1u << 31}};
constexpr mode_bits program_modes[] = {{}, {1 << 26}, {0, 1 << 29}, {0, 1 << 28}};
constexpr uint32_t sector_erase = 0, single_program = 0, dual_read = 2;

struct opcodes_by_mode { // the flash chip's command for each mode, or 0 if it lacks the mode
    uint8_t read[std::size(read_modes)], program[std::size(program_modes)], erase[3];
};

struct uart_flash_part_t {
    uint32_t id; // the highest byte is the maker's number
    uint32_t kib;
    const opcodes_by_mode& opcodes;
    uint8_t plain_read_setting = 0xB; // for read mode 0
};
constexpr uint8_t fast_read_setting = 7; // for all other read modes: the number of dummy cycles

// clang-format off
constexpr opcodes_by_mode dual_output = {{0x03, 0x0B, 0x3B},                   {0x02},                   {0x20, 0x52, 0x60}};
constexpr opcodes_by_mode dual_io =     {{0x03, 0x0B, 0x3B, 0,    0xBB},       {0x02},                   {0x20, 0x52, 0x60}};
constexpr opcodes_by_mode quad =        {{0x03, 0x0B, 0x3B, 0x6B, 0xBB, 0xEB}, {0x02, 0,    0,    0x32}, {0x20, 0x52, 0x60}};
constexpr opcodes_by_mode every_mode =  {{0x03, 0x0B, 0x3B, 0x6B, 0xBB, 0xEB}, {0x02, 0xA2, 0x12, 0x32}, {0x20, 0xD8, 0xC7}};

constexpr uart_flash_part_t parts[] = {
    {0xC22016, 4096, dual_output}, {0xC22015, 2048, dual_output}, {0xC22014, 1024, dual_output},
    {0xC22013,  512, dual_output}, {0xC22012,  256, dual_output}, {0xC22011,  128, dual_output},
    {0x20BA17, 8192, every_mode},  {0x20BA16, 4096, every_mode},
    {0xEF6017, 8192, quad},        {0xEF4017, 8192, quad},        {0xEF6016, 4096, quad},
    {0xEF4016, 4096, quad},        {0xEF4015, 2048, quad, 0xE},   {0xEF4013,  512, quad},
    {0xEF4014, 1024, quad, 0xE},   {0xEF3013,  512, dual_io},     {0xEF5014, 1024, quad, 0x7},
};
// clang-format on

struct {
    const uart_flash_part_t* part = nullptr;
    nvm_master_block_t master{};
    nvm_dir_header_t directory{};
} flash;

// Sends a command with BITS of data to the flash chip. Returns the flash chip's response, or 0 for commands without
// one.
uint32_t transfer(monitor& line, uint32_t code, uint32_t bits = 0, uint32_t data = 0) {
    constexpr int length_shift = 19; // the length is in bytes, and includes the command
    const uint32_t length = (bits / 8 + 1) << length_shift;
    line.write(spi::data, code << bits | data);
    const uint32_t saved = line.read(spi::control);
    line.write(spi::control, length | spi::select_part);
    line.write(spi::control, length | spi::start_transfer);
    const uint32_t response = code == read_status || code == read_id ? line.read(spi::data) : 0;
    line.write(spi::control, saved);
    return response & ((1u << bits) - 1);
}

// Waits until the flash chip or its controller is idle. Returns false after 5 seconds, which is longer than any of the
// flash chips needs to erase a sector.
template <class Status> bool becomes_idle(monitor& line, Status status) {
    constexpr int patience_ms = 5000;
    for (int ms = 0; ms < patience_ms; ++ms) {
        if (!(status() & busy)) return line.ok();
        os_if_mdelay(1);
    }
    return false;
}

int uart_flash_wait_ready(monitor& line) {
    return becomes_idle(line, [&] { return transfer(line, read_status, 8); }) ? 0 : part_busy;
}

uint32_t opcode_of(std::span<const uint8_t> by_mode, uint32_t mode) {
    return mode < by_mode.size() ? by_mode[mode] : 0;
}

// Erases a sector, programs it, and reads it back. A write-protected flash chip accepts all commands and changes
// nothing, so only reading back shows whether the sector was programmed.
int uart_flash_program_page(uint32_t offset, formats::bytes page) {
    if (uart_flash_erase(sector_erase, offset) != 0) say("UART_NVRAM WARNNING!! erase failed addr %x\n", offset);

    monitor line;
    int status = 0;
    line.modify(spi::control, programming, programming);
    for (uint32_t at = 0; status == 0 && at < page.size(); at += 4) {
        const auto word = formats::get<uint32_t>(page, at);
        if (word == 0xFFFFFFFF) continue; // the word stays erased
        line.write(spi::window + offset + at, word);
        status = uart_flash_wait_ready(line);
    }
    monitor end;
    end.modify(spi::control, programming, 0); // also after a failure
    if (end.read(spi::control) & programming || !end.ok()) return -1;
    if (status != 0) return status;

    std::vector<uint8_t> written(page.size());
    if (uart_flash_read(offset, written) != 0 || !std::ranges::equal(written, page)) return -1;
    say(".");
    return 0;
}

int write_in_sector(uint32_t offset, formats::bytes data) {
    const uint32_t start = offset / sector * sector;
    std::vector<uint8_t> page(sector);
    if (data.size() < sector && uart_flash_read(start, page) != 0) return -1;

    std::ranges::copy(data, &page[offset - start]);

    // If the debug monitor in the chip has missed a character, a word of the sector stays wrong until the sector is
    // erased again. That happens to a few sectors of every image, so the sector is programmed up to six times.
    constexpr int attempts = 6;
    int status = -1;
    for (int attempt = 0; status == -1 && attempt < attempts; ++attempt) status = uart_flash_program_page(start, page);
    return status;
}

const uart_flash_part_t* identify(monitor& line) {
    constexpr int attempts = 15;
    for (int attempt = 0; attempt < attempts && line.ok(); ++attempt) {
        const auto found = std::ranges::find(parts, transfer(line, read_id, 24), &uart_flash_part_t::id);
        if (found != std::end(parts)) return found;
    }
    return nullptr;
}

bool is_inside(uint64_t offset, uint64_t size) { return offset + size <= uart_flash_size(); }

uint32_t place_of(size_t slot) {
    const nvm_dir_header_t& header = flash.directory;
    return static_cast<uint32_t>(flash.master.dir_offset + header.header_length + slot * header.entry_length);
}

int read_directory(formats::directory& entries) {
    uint32_t count = 0, entry_length = 0;
    if (uart_flash_dir_info(count, entry_length) != 0) return -1;

    std::vector<uint8_t> records(formats::directory_size(count, entry_length));
    if (uart_flash_dir_list(records) != 0) return -1;
    entries = formats::parse_directory(records, entry_length);
    return 0;
}

int uart_flash_dir_reset() {
    const nvm_dir_header_t empty = formats::directory_header(0);
    return uart_flash_write(flash.master.dir_offset, formats::bytes_of(empty));
}

}

int uart_flash_init() {
    monitor line;
    flash = {};
    flash.part = identify(line);
    if (uart_flash_configure(dual_read, single_program) == 0 &&
        uart_flash_read(0, formats::bytes_of(flash.master)) == 0)
        return 0;

    flash = {};
    return 1;
}

uint32_t uart_flash_size() { return flash.part ? flash.part->kib * 1024 : 0; }

int uart_flash_configure(uint32_t read_mode, uint32_t program_mode) {
    constexpr uint32_t control_modes = 0x0F800000, further_modes = 0xF0000000, kept_opcodes = 0xFF00;
    if (!flash.part) return 1;
    const uint32_t read = opcode_of(flash.part->opcodes.read, read_mode);
    const uint32_t program = opcode_of(flash.part->opcodes.program, program_mode);
    if (read == 0 || program == 0) return 1;

    monitor line;
    if (const int status = uart_flash_wait_ready(line)) return status;
    transfer(line, write_disable);

    const mode_bits reading = read_modes[read_mode], writing = program_modes[program_mode];
    const uint32_t setting = read_mode == 0 ? flash.part->plain_read_setting : fast_read_setting;
    line.modify(spi::control, control_modes, reading.in_control | writing.in_control);
    line.modify(opcodes, ~kept_opcodes, read << 24 | program << 16 | setting);
    line.modify(modes, further_modes, reading.in_modes | writing.in_modes);
    return line.ok() ? 0 : 1;
}

int uart_flash_erase(uint32_t erase_mode, uint32_t offset) {
    const uint32_t erase = is_inside(offset, 1) ? opcode_of(flash.part->opcodes.erase, erase_mode) : 0;
    if (erase == 0) return 1;

    monitor line;
    if (const int status = uart_flash_wait_ready(line)) return status;
    transfer(line, write_enable);
    transfer(line, erase, 24, offset);
    if (!becomes_idle(line, [&] { return line.read(status_register); })) return controller_busy;
    if (const int status = uart_flash_wait_ready(line)) return status;
    transfer(line, write_disable);
    return 0;
}

int uart_flash_read(uint32_t offset, std::span<uint8_t> data) {
    if (!is_inside(offset, data.size())) return -1;

    monitor line;
    uint32_t word = 0;
    for (uint32_t i = 0; i < data.size() && line.ok(); ++i) {
        const uint32_t at = offset + i;
        if (i == 0 || at % 4 == 0) word = line.read(spi::window + at / 4 * 4);
        data[i] = static_cast<uint8_t>(word >> at % 4 * 8);
    }
    return line.ok() ? 0 : -1;
}

int uart_flash_write(uint32_t offset, formats::bytes data) {
    if (!is_inside(offset, data.size())) return -1;

    const host::hold_ctrl_c whole_write;
    const size_t end = offset + data.size();
    for (formats::reader rest(data); rest.left() > 0;) {
        const auto at = static_cast<uint32_t>(end - rest.left());
        const int status = write_in_sector(at, rest.take(std::min<size_t>(rest.left(), sector - at % sector)));
        if (status == 0) continue;

        say("\nThe sector at 0x%08x may be damaged, and NVRAM 0x%08x to 0x%08zx is not programmed.\n",
            at / sector * sector, at, end);
        return status;
    }
    say("\n");
    return 0;
}

int uart_flash_dir_info(uint32_t& count, uint32_t& entry_length) {
    nvm_dir_header_t& header = flash.directory = {};
    const bool formatted = flash.master.magic == nvm_master_magic;
    if (!flash.part || (formatted && uart_flash_read(flash.master.dir_offset, formats::bytes_of(header)) != 0))
        return -1;

    if (header.magic != nvm_dir_magic) header = {.entry_length = sizeof(nvm_dir_entry_t)};
    count = header.entries;
    entry_length = header.entry_length;
    return 0;
}

int uart_flash_dir_list(std::span<uint8_t> records) {
    return records.empty() ? 0 : uart_flash_read(place_of(0), records);
}

int uart_flash_dir_delete(uint32_t slot) {
    formats::directory entries;
    if (read_directory(entries) != 0) return -1;
    if (slot >= entries.size()) return 1;

    nvm_dir_entry_t& deleted = entries[slot];
    deleted.type = deleted.ordinal = 0;
    if (std::ranges::none_of(entries, &nvm_dir_entry_t::type)) return uart_flash_dir_reset();
    return uart_flash_write(place_of(slot), formats::bytes_of(deleted));
}

int uart_flash_write_item(uint16_t type, uint16_t ordinal, formats::bytes data) {
    formats::directory entries;
    if (read_directory(entries) != 0) return -1;
    const nvm_dir_entry_t* const old = formats::find_entry(entries, type, ordinal);
    if (!old || data.size() > old->length) return 1;

    nvm_dir_entry_t entry = *old;
    entry.data_length = static_cast<uint32_t>(data.size());
    entry.checksum = formats::crc32(data);
    if (const int status = uart_flash_write(entry.offset, data)) return status;
    return uart_flash_write(place_of(formats::slot_of(entries, *old)), formats::bytes_of(entry));
}
