// Prints what the chip keeps without power: the directory of the NVRAM, as the firmware sees it, and the one-time
// programmable memory (OTP).
#include "chip/addresses.h"
#include "debug/format.h"
#include "debug/names.h"
#include "debug/sections/sections.h"
#include "debug/structures/printer.h"
#include "formats/firmware/otp.h"
#include "formats/names.h"
#include "formats/nvram/nvram.h"
#include "shell/display.h"
#include "shell/print.h"
#include <map>

namespace {

using debug::fetch;
using debug::store;
using debug::view;
using formats::code_name;

constexpr code_name flash_makers[] = {{0x20, "20)Micron"}, {0xC2, "c2)Macronix"}, {0xEF, "ef)Winbond"}};
constexpr code_name flash_parts[] = {
    {0x2011, "MX25L1006E 128Kb"}, {0x2012, "MX25L2006E 256Kb"}, {0x2013, "MX25L4006E 512Kb"},
    {0x2014, "MX25L8006E 1Mb"},   {0x2015, "MX25L1606E 2Mb"},   {0x2016, "MX25L3206E 4Mb"},
    {0x2017, "MX25L6406E 8Mb"},   {0x3013, "W25X40CL 512Kb"},   {0x4013, "W25Q40CL 512Kb"},
    {0x4014, "W25Q80BL 1Mb"},     {0x4015, "W25Q16CL 2Mb"},     {0x4016, "W25Q32FV_SPI 4Mb"},
    {0x4017, "W25Q64FV_SPI 8Mb"}, {0x5014, "W25Q80BW 1Mb"},     {0x6016, "W25Q32FV_QPI 4Mb"},
    {0x6017, "W25Q64FV_QPI 8Mb"}, {0xBA16, "N25Q032A 4Mb"},     {0xBA17, "N25Q064A 8Mb"}};

void show_flash() {
    constexpr uint8_t read_identification = 0x9F;
    const uint32_t id = cdbg_nvm_flash_xfer(read_identification, 24), maker = id >> 16 & 0xFF, part = id & 0xFFFF;
    say("NVM %s %04x)%s\n\n", name_of(flash_makers, maker, format("%02x)unkown", maker).c_str()), part,
        name_of(flash_parts, part, "unknown"));
}

template <class Plain> Plain from_nvram(uint32_t offset) {
    return debug::fetch_as<Plain>(view::rodod, chip::spi::window + offset);
}

uint32_t usable_blocks(const nvm_master_block_t& master) {
    return (master.total_size - master.reserved_size) / master.block_size;
}

// Checks the NVRAM's master block, which says where the directory is. Returns false, after a message, if the directory
// can't be found. If VERBOSE is true, the contents of the master block are printed, too.
bool check_master_block(const nvm_master_block_t& master, bool verbose) {
    constexpr uint32_t most_blocks = 4096, most_spares = 256;
    const auto refuse = [](const char* reason, uint32_t value) {
        shell::print(debug::fill(reason, {value}) + '\n');
        return false;
    };
    if (master.magic != nvm_master_magic) return refuse("Invalid NVRAM Master Block Signature - %08x\n", master.magic);
    if (master.block_size == 0) return refuse("Invalid NVRAM Master Block Size - %d\n", master.block_size);

    const uint32_t blocks = usable_blocks(master), spares = master.reserved_size / master.block_size;
    if (verbose)
        say("master:len=%d blkSz=%dk  dir@x%x redir@x%x:sz=%d blks TotalSz=%d blks\n", master.length,
            master.block_size / 1024, master.dir_offset, master.redirection_offset, spares,
            master.total_size / master.block_size);
    if (blocks > most_blocks) return refuse("Please update this command! blkSz=%d (>4096)\n", blocks);
    return spares <= most_spares || refuse("Please update this command! numOfReservedBlks=%d (>256)\n", spares);
}

// Prints how many of the NVRAM's blocks have been replaced by spare blocks. If VERBOSE is true, their numbers are
// printed, too. Returns where the directory is now.
uint32_t follow_redirections(const nvm_master_block_t& master, bool verbose) {
    constexpr uint8_t in_place = 255;
    const auto table =
        debug::fetch_bytes(view::rodod, chip::spi::window + master.redirection_offset, usable_blocks(master));
    std::map<uint32_t, uint32_t> block_in_spare;
    uint32_t moved = 0;
    for (uint32_t block = 0; block < table.size(); block++) {
        if (table[block] == in_place) continue;
        if (block) block_in_spare[table[block]] = block;
        moved++;
    }
    if (!moved && !verbose) return master.dir_offset;

    uint32_t directory = master.dir_offset;
    say(" redir:cnt=%d ", moved);
    for (const auto& [spare, block] : block_in_spare) {
        if (verbose) say("%d>%d ", block, spare);
        if (block == master.dir_offset / master.block_size)
            directory = master.redirection_offset + spare * master.block_size;
    }
    say("\n");
    return directory;
}

formats::directory list_entries(uint32_t directory, const nvm_dir_header_t& header, bool verbose) {
    constexpr uint32_t most_entries = 128;
    if (verbose)
        say("   dir:len=%d entries=%d entrySz=%d\n", header.header_length, header.entries, header.entry_length);
    if (header.entries > most_entries) say("Please update this command! dir_hdr.entries=%d (>128)\n", header.entries);

    say("i  type             ord  ext  attr @offset   padLen    len    chksum\n"
        "-- -- ------------- ---- ---- ---- -------- -------- -------- --------\n");
    formats::directory entries;
    for (uint32_t slot = 0; slot < std::min(header.entries, most_entries); slot++) {
        const auto entry = from_nvram<nvm_dir_entry_t>(directory + header.header_length + slot * header.entry_length);
        entries.push_back(entry);
        if (entry.type == NVM_TYPE_UNUSED && !verbose) continue;
        say("%2d %2d %-13s %04x %04x %04x %08x %08x %08x %08x\n", slot, entry.type,
            cdbg_nvm_dir_type_name(entry.type).c_str(), entry.ordinal, entry.ext, entry.attr, entry.offset,
            entry.length, entry.data_length, entry.checksum);
    }
    say("\n");
    return entries;
}

bool starts_inside(const nvm_dir_entry_t& inner, const nvm_dir_entry_t& outer) {
    return inner.offset >= outer.offset && inner.offset - outer.offset < outer.length;
}

void show_overlaps(const formats::directory& entries, bool verbose) {
    for (size_t first = 0; first < entries.size(); first++) {
        for (size_t second = first + 1; second < entries.size(); second++) {
            const nvm_dir_entry_t &one = entries[first], &other = entries[second];
            if (!starts_inside(one, other) && !starts_inside(other, one)) continue;
            const bool both_used = one.type != NVM_TYPE_UNUSED && other.type != NVM_TYPE_UNUSED;
            if (both_used || verbose)
                say("!!!!dir entry %zu overlap with %zu%s\n", first, second, both_used ? " (Error)" : "");
        }
    }
}

std::optional<uint32_t> read_otp_row(uint32_t row) {
    constexpr uint32_t cpu_otp_ctrl1 = 0x04010004, cpu_otp_status = 0x04010008, cpu_otp_read_data = 0x04010010;
    constexpr uint32_t cpu_access = 0x40000, start = 1, ready = 0xA, most_polls = 1000;

    store(view::host, cpu_otp_ctrl1, row << 6 | cpu_access);
    store(view::host, cpu_otp_ctrl1, row << 6 | cpu_access | start);
    uint32_t status = 0;
    for (uint32_t polls = 0; polls < most_polls; polls++) {
        status = fetch(view::host, cpu_otp_status);
        if ((status & ready) == ready) return fetch(view::host, cpu_otp_read_data);
    }
    say(" OTP read error!! %x@%08x\n\n", status, cpu_otp_status);
    return {};
}

}

void cdbg_show_nvm_dir(debug::section_flags flags) {
    if (flags.verbose) show_flash();
    const auto master = from_nvram<nvm_master_block_t>(0);
    if (!check_master_block(master, flags.verbose)) return;

    const uint32_t directory = follow_redirections(master, flags.verbose);
    const auto header = from_nvram<nvm_dir_header_t>(directory);
    if (header.magic != nvm_dir_magic)
        return say("Invalid NVRAM dir header signature - %08x@%08x\n\n", header.magic, directory);

    show_overlaps(list_entries(directory, header, flags.verbose), flags.verbose);
    say("\n");
}

void cdbg_show_otp(uint32_t first, uint32_t count) {
    if (cur_emul_platform != chip::stand_in::none) return say(" OTP available in ASIC only!!\n\n");
    const uint32_t all = debug::first_generation() ? 72 : 96;
    if (count == 0) count = all;
    if (first >= all || count > all - first) return say(" valid OTP row range is 0..%d\n\n", all - 1);

    std::vector<uint32_t> rows;
    for (uint32_t row = first; row < first + count; row++) {
        const auto value = read_otp_row(row);
        if (!value) return;
        rows.push_back(*value);
    }
    say("OTP row %d to %d:\n%s\n", first, first + count - 1, disp_32bit_array(rows, first * 4).c_str());
    if (count < all) return;

    const formats::bytes record = formats::bytes_of_row(rows).first(firmware::cm_otp.size);
    debug::print_structure(firmware::cm_otp, record, debug::depth_of_holes);
    say("\n");
}
