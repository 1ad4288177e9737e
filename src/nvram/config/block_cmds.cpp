// The commands with which the configuration script loads the configuration blocks of older chips, changes their bits
// and stores them.
#include "device/access.h"
#include "device/current.h"
#include "device/hmem.h"
#include "formats/bits.h"
#include "formats/crc.h"
#include "host/console.h"
#include "nvram/commands.h"
#include "nvram/config.h"
#include "nvram/directory.h"
#include "nvram/items.h"
#include "nvram/manager.h"
#include "shell/display.h"
#include "shell/print.h"
#include "shell/util.h"
#include "shell/words.h"
#include <map>

namespace {

using shell::args;

constexpr size_t kinds = std::size(formats::xcfg_layouts);
constexpr const char* stored_names[kinds] = {"SCFG", "PCFG", "FCFG", "OOBM CFG", "HCRM", "SEC_CFG"};

struct loaded_block {
    xcfg_kind kind;
    nvram::config_block buffer;

    std::span<uint8_t> bytes() { return std::span(buffer).first(formats::layout_of(kind).size); }
};

// The loaded blocks. Scripts name each block by a number that looks like a memory address, but nothing is stored at
// that address. No number is used twice.
std::map<uint64_t, loaded_block> loaded;
uint64_t last_address = 0;

using block_set = std::array<loaded_block*, kinds>; // one block of each kind, or null if the command names none
using ordinal_set = std::array<uint16_t, kinds>;

int find_ordinals(Tcl_Interp* interp, formats::directory& entries, ordinal_set& ordinals) {
    if (dg_get_func_num() > UINT16_MAX) return shell::fail(interp, "There is no such function.");
    const auto function = static_cast<uint16_t>(dg_get_func_num());
    uint16_t port;
    if (!nvram::fetch(interp, entries) || getPortNumMapping(interp, entries, function, port) != TCL_OK)
        return TCL_ERROR;

    ordinals = {0, port, function, function, 0, 0};
    return TCL_OK;
}

// Finds the block that WORD names. If WORD is 0, BLOCK becomes null.
int find_block(Tcl_Interp* interp, Tcl_Obj* word, loaded_block*& block) {
    uint64_t address;
    if (hmem_addr_get(interp, word, &address) != TCL_OK) return TCL_ERROR;
    const auto found = loaded.find(address);
    block = found == loaded.end() ? nullptr : &found->second;
    if (block || address == 0) return TCL_OK;
    return shell::fail(interp, format("No configuration block is loaded at %s", Tcl_GetString(word)));
}

int find_blocks(Tcl_Interp* interp, args words, block_set& blocks) {
    blocks = {};
    for (size_t i = 0; i < std::min(words.size(), kinds); ++i) {
        if (find_block(interp, words[i], blocks[i]) != TCL_OK) return TCL_ERROR;
    }
    return TCL_OK;
}

void free_blocks(const block_set& blocks) {
    std::erase_if(loaded, [&](const auto& entry) { return std::ranges::count(blocks, &entry.second) > 0; });
}

uint32_t port_limit(Tcl_Interp* interp, loaded_block* shared) {
    constexpr uint32_t one_port = 1 << 17;
    if (is_chip_skarrow(interp)) return 4;
    if (shared && formats::get<uint32_t>(shared->bytes(), xcfg_header_size) & one_port) return 1;
    return is_chip_tavik(interp) || is_chip_skarrow2(interp) ? 4 : 2;
}

int store_blocks(Tcl_Interp* interp, const block_set& blocks) {
    for (size_t i = 0; i < kinds; ++i) {
        if (blocks[i] && blocks[i]->kind != formats::xcfg_layouts[i].kind)
            return shell::fail(interp, format("The block given as %s is of another kind.", stored_names[i]));
    }
    formats::directory entries;
    ordinal_set ordinals;
    if (find_ordinals(interp, entries, ordinals) != TCL_OK) return TCL_ERROR;

    const host::hold_ctrl_c all_blocks;
    std::string complaints;
    for (size_t i = 0; i < kinds; ++i) {
        if (!blocks[i] || formats::is_sealed(blocks[i]->bytes())) continue; // unchanged since it was loaded
        if (blocks[i]->kind == xcfg_kind::port && ordinals[i] >= port_limit(interp, blocks[0])) continue;

        formats::seal(blocks[i]->bytes());
        if (nvm_write_item(nvram::renewed(entries, formats::xcfg_layouts[i].type, ordinals[i]), blocks[i]->bytes()) !=
            0)
            complaints += format(" NVRAM %s write failed.", stored_names[i]);
    }
    if (initialize_nvm_xcfgs_metadata(interp) == TCL_OK && complaints.empty()) return TCL_OK;
    return shell::fail(interp, complaints.empty() ? std::string(Tcl_GetStringResult(interp)) : complaints);
}

bool read_number(Tcl_Interp* interp, const char* name, Tcl_Obj* word, uint32_t& value, uint32_t least = 0) {
    if (shell::number(nullptr, word, value, least, UINT32_MAX)) return true;
    shell::fail(interp, format("%s must be a integer %s", name, Tcl_GetString(word)));
    return false;
}

struct bit_field {
    std::span<uint8_t> dword;
    uint32_t low, size;

    bool crosses() const { return size > 32 - low; }
    formats::field bits() const { return {static_cast<uint16_t>(low), static_cast<uint8_t>(size)}; }
};

// Finds the bits that a script reads or writes. Scripts count bits from the end of the block's header.
int find_field(Tcl_Interp* interp, args words, bit_field& field) {
    loaded_block* block;
    uint32_t offset;
    if (find_block(interp, words[0], block) != TCL_OK) return TCL_ERROR;
    if (!block) return shell::fail(interp, "No configuration block is loaded at 0");
    if (!read_number(interp, "Offset", words[1], offset) || !read_number(interp, "Size", words[2], field.size, 1))
        return TCL_ERROR;

    const size_t at = xcfg_header_size + offset / 32 * 4;
    if (at >= block->bytes().size()) return shell::fail(interp, format("Offset %u lies outside the block", offset));
    field.dword = block->bytes().subspan(at, 4);
    field.low = offset % 32;
    return TCL_OK;
}

int read_place(Tcl_Interp* interp, args words, uint32_t& offset, uint32_t& size) {
    const bool read = read_number(interp, "Offset", words[0], offset) && read_number(interp, "Size", words[1], size, 1);
    return read ? TCL_OK : TCL_ERROR;
}

size_t dwords_for(uint32_t size) { return ((size - 1) / 8 + 4) / 4; }

// Finds where the running firmware keeps an option. PLACE becomes the address of the register that contains the
// option's first bit, or 0 if the firmware has no copy of the option.
int find_running_option(Tcl_Interp* interp, uint32_t block, uint32_t offset, uint32_t size, uint32_t& place) {
    const formats::xcfg_layout& layout = formats::xcfg_layouts[block];
    const size_t start = offset / 32 * 4, end = xcfg_header_size + start + 4 * dwords_for(size);
    if (end > layout.size - sizeof(uint32_t))
        return shell::fail(interp, format("Offset %u lies outside the block", offset));

    formats::directory entries;
    ordinal_set ordinals;
    if (find_ordinals(interp, entries, ordinals) != TCL_OK) return TCL_ERROR;
    if (nvram::find_running_config(interp, layout.kind, ordinals[block], place) != TCL_OK) return TCL_ERROR;
    if (place != 0) place += static_cast<uint32_t>(start);
    return TCL_OK;
}

}

int tcl_nvm_load(ClientData, Tcl_Interp* interp, int argc, Tcl_Obj* const[]) {
    if (argc != 1) return shell::fail_args(interp, "nvmcfgT::nvm_load :too many args");
    formats::directory entries;
    ordinal_set ordinals;
    if (find_ordinals(interp, entries, ordinals) != TCL_OK) return TCL_ERROR;

    std::vector<loaded_block> blocks(kinds);
    for (size_t i = 0; i < kinds; ++i) {
        blocks[i].kind = formats::xcfg_layouts[i].kind;
        if (nvram::read_config(interp, entries, blocks[i].kind, ordinals[i], blocks[i].buffer) != TCL_OK)
            return TCL_ERROR;
    }

    Tcl_Obj* const addresses = Tcl_NewObj();
    for (const loaded_block& block : blocks) {
        last_address += sizeof block.buffer;
        loaded[last_address] = block;
        Tcl_ListObjAppendElement(nullptr, addresses, build_u64_hex_list(last_address));
    }
    return shell::answer(interp, addresses);
}

int tcl_nvm_store(ClientData, Tcl_Interp* interp, int argc, Tcl_Obj* const argv[]) {
    block_set blocks;
    if (find_blocks(interp, shell::arguments(argc, argv), blocks) != TCL_OK) return TCL_ERROR;
    const int code = store_blocks(interp, blocks);
    free_blocks(blocks);
    return code;
}

int tcl_nvm_free_structs(ClientData, Tcl_Interp* interp, int argc, Tcl_Obj* const argv[]) {
    block_set blocks;
    if (find_blocks(interp, shell::arguments(argc, argv), blocks) != TCL_OK) return TCL_ERROR;
    free_blocks(blocks);
    return TCL_OK;
}

int tcl_nvm_get_bits(ClientData, Tcl_Interp* interp, int argc, Tcl_Obj* const argv[]) {
    if (argc != 4) return shell::fail_args(interp, "nvmcfgT::nvm_get_bits <config_ptr> <offset> <size>");
    bit_field field;
    if (find_field(interp, shell::arguments(argc, argv), field) != TCL_OK) return TCL_ERROR;

    const auto dword = formats::get<uint32_t>(field.dword);
    return shell::answer_number(interp, field.crosses() ? dword : formats::get(dword, field.bits()));
}

int tcl_nvm_set_bits(ClientData, Tcl_Interp* interp, int argc, Tcl_Obj* const argv[]) {
    if (argc != 5) return shell::fail_args(interp, "nvmcfgT::nvm_set_bits <config_ptr> <offset> <size> <value>");
    bit_field field;
    Tcl_WideInt value;
    if (find_field(interp, shell::arguments(argc, argv), field) != TCL_OK) return TCL_ERROR;
    if (Tcl_GetWideIntFromObj(nullptr, argv[4], &value) != TCL_OK)
        return shell::fail(interp, format("Value must be a integer %s", Tcl_GetString(argv[4])));
    if (field.crosses()) return shell::fail(interp, "Offset mod 32 + size must be smaller equal to 32.");
    if (value >> field.size != 0)
        return shell::fail(interp, format("Value must fit the field's size : %s", Tcl_GetString(argv[3])));

    auto dword = formats::get<uint32_t>(field.dword);
    formats::set({&dword, 1}, field.bits(), static_cast<uint64_t>(value));
    formats::put(field.dword, 0, dword);
    return TCL_OK;
}

int tcl_nvm_get_max_cfgs(ClientData, Tcl_Interp* interp, int, Tcl_Obj* const[]) {
    formats::directory entries;
    if (!nvram::fetch(interp, entries)) return TCL_ERROR;

    uint16_t highest = 0;
    for (const nvm_dir_entry_t& entry : entries) {
        if (entry.type == NVM_TYPE_FCFG) highest = std::max(highest, entry.ordinal);
    }
    return shell::answer_number(interp, highest + 1);
}

int tcl_nvm_show_nvm_offset(ClientData, Tcl_Interp* interp, int argc, Tcl_Obj* const argv[]) {
    constexpr uint32_t most_bits = 8 * sizeof(nvram::config_block);
    uint32_t offset, size, place;
    if (argc != 3) return shell::fail_args(interp, "nvmcfgT::nvm_show_offset <offset> <size>");
    if (read_place(interp, shell::arguments(argc, argv), offset, size) != TCL_OK) return TCL_ERROR;
    if (common_nvm_get_offset(offset, place) != 0) return shell::fail(interp, "Problem getting nvm offset.");

    place = place / 4 * 4;
    std::vector<uint32_t> dwords(dwords_for(std::min(size, most_bits)));
    if (common_nvm_read_nvram(place, dwords) != 0) return shell::fail(interp, "Bad device or address");

    const uint64_t ones = size < 64 ? (uint64_t{1} << size) - 1 : UINT64_MAX;
    say("NVM offset: 0x%08x Mask: 0x%lx (size=%d offset=%d in bits)\n", place, ones << offset % 32, size, offset % 32);
    shell::print(disp_32bit_array(dwords, place));
    return TCL_OK;
}

// Prints what the running firmware uses for an option. BLOCK is the position of the option's block in the list that
// nvm_load returns. It is left out for an option that isn't stored in a block.
int tcl_nvm_show_shmem_offset(ClientData, Tcl_Interp* interp, int argc, Tcl_Obj* const argv[]) {
    uint32_t offset, size, block, place = 0;
    if (argc != 3 && argc != 4) return shell::fail_args(interp, "nvmcfgT::shmem_show_offset <offset> <size> [<block>]");
    if (read_place(interp, shell::arguments(argc, argv), offset, size) != TCL_OK) return TCL_ERROR;
    if (argc == 4 && (!shell::number(interp, argv[3], block, 0, kinds - 1) ||
                      find_running_option(interp, block, offset, size, place) != TCL_OK))
        return TCL_ERROR;
    if (place == 0) {
        say("This nvm cfg option is not relevant in shmem.\n");
        return TCL_OK;
    }

    std::vector<uint32_t> dwords(dwords_for(size));
    for (size_t i = 0; i < dwords.size(); ++i) {
        if (dg_reg_read(place + static_cast<uint32_t>(4 * i), &dwords[i]) != 0)
            return shell::fail(interp, "Bad device or address");
    }
    if (!device::answers()) return shell::fail(interp, "Bad device or address");
    say("\nShmem address: 0x%08x \n", place);
    shell::print(disp_32bit_array(dwords, place));
    return TCL_OK;
}
