// nvm prg, fill, clear, blank and usrblk: write the NVRAM by byte offset, and ignore its directory.
#include "chip/firmware/requests.h"
#include "device/current.h"
#include "device/device.h"
#include "formats/nvram/package.h"
#include "host/console.h"
#include "nvram/flash.h"
#include "nvram/items.h"
#include "nvram/manager.h"
#include "nvram/nvm/subcommands.h"
#include "shell/print.h"

using nvram::no_size, shell::args;

namespace {

constexpr char already_cleared[] = "NVRAM is already cleared";

// A place where the boot code looks for the beginning of the NVRAM's contents. Newer chips have three such places.
struct area {
    uint32_t offset, length;
    const char* name; // in a message
};
constexpr area blanked[] = {{0, 0x3000, "0x0"}};
constexpr area blanked_on_tavik[] = {{0, 0x1000, "0x0"}, {0x80000, 0x1000, "0x80000"}, {0x100000, 0x3000, "0x100000"}};
constexpr area blanked_on_quillet[] = {
    {0, 0x1000, "0x0"}, {0x80000, 0x1000, "0x080000"}, {0x100000, 0x3000, "0x100000"}};
constexpr area cleared[] = {{0, 0x10000}};
constexpr area cleared_on_tavik[] = {{0, 0x20000}, {0x80000, 0x20000}, {0x100000, 0x10000}};
constexpr area cleared_on_quillet[] = {{0, 0x1000}, {0x80000, 0x1000}, {0x100000, 0x10000}};

using areas = std::span<const area>;

areas by_chip(Tcl_Interp* interp, areas quillet, areas tavik, areas others) {
    if (is_chip_quillet(interp)) return quillet;
    return is_chip_tavik(interp) || is_chip_skarrow2(interp) ? tavik : others;
}

bool a_driver_runs() {
    for (const pci_dev_info_t* const function : br_devices()) {
        if (!function->device || function->device->state != drv_state::running) continue;
        say("WARNING: nvm prg command can not be performed while driver is running\n");
        say("please unload device %u driver before using nvm prg\n", function->idx + 1);
        return true;
    }
    return false;
}

struct prg_words {
    uint32_t offset = 0, size = UINT32_MAX;
    Tcl_Obj* file = nullptr;
};

int parse_prg(Tcl_Interp* interp, args words, prg_words& asked) {
    for (size_t i = 0; i < words.size(); ++i) {
        const std::string word(shell::view(words[i]));
        if (word.starts_with('-')) return shell::fail(interp, "don't support any options for now");
        if (i == 1) {
            asked.file = words[i];
            msg_printf(no_colour, print_inform, "tcl_al_nvm_prg_cmd filename %s\n", word.c_str());
        } else if (!shell::number(nullptr, words[i], i == 0 ? asked.offset : asked.size)) {
            return shell::fail(
                interp, (i == 0 ? "Offset: expect an integer, but got " : "Size: expect an integer, but got ") + word);
        }
    }
    asked.offset = asked.offset / 4 * 4;
    return asked.file ? TCL_OK : shell::fail(interp, "Neither memory location nor file name specified.");
}

// Reads a number. If WORD isn't one, the result is Tcl's error message, followed by COMPLAINT.
bool read_number(Tcl_Interp* interp, Tcl_Obj* word, uint32_t& value, const char* complaint) {
    if (shell::number(interp, word, value)) return true;
    Tcl_AppendResult(interp, complaint, nullptr);
    return false;
}

struct pattern {
    uint32_t first = 0, step = 0;
};

bool read_pattern(Tcl_Interp* interp, Tcl_Obj* word, uint32_t start, pattern& dwords) {
    if (formats::contains(shell::view(word), "inc")) {
        dwords = {0, 1};
    } else if (formats::contains(shell::view(word), "addr")) {
        dwords = {start, 4};
    } else {
        return read_number(interp, word, dwords.first, ": Bad value or pattern");
    }
    return true;
}

int check_fill_range(Tcl_Interp* interp, int64_t address, int64_t count) {
    uint32_t total = 0;
    if (count < 0) return shell::fail(interp, "Bad byte_cnt, must be larger then 0");
    if (nvram::size(total) != 0) return shell::fail(interp, no_size);
    if (total == 0) return shell::fail(interp, already_cleared);
    if (address + count > total)
        return shell::fail(interp, "Bad address or byte_cnt, attempt to access address larger than NVM size");
    return address < 0 ? shell::fail(interp, "Bad address, must be larger then 0") : TCL_OK;
}

bool wipe_with_zeros(Tcl_Interp* interp) {
    return std::ranges::all_of(by_chip(interp, cleared_on_quillet, cleared_on_tavik, cleared), [&](const area& a) {
        return nvm_raw_program(interp, a.offset, std::vector<uint8_t>(a.length)) == TCL_OK;
    });
}

}

int tcl_al_nvm_prg_cmd(Tcl_Interp* interp, args words) {
    constexpr char too_large[] = "Failed to program NVM!! Image file size is larger than NVM size!!";
    constexpr char is_package[] =
        "Refused: this is a package, not an image. Over PCI, install it with \"nvm pkginstall\". Without PCI, write an "
        "image of a good board, which \"nvm dump FILE\" makes over PCI. Caution: this board then has the addresses and "
        "the VPD of the good board. Correct them over PCI, with \"nvm cfg 1=ADDRESS\" for each device, and with "
        "\"vpd write SN NUMBER\".";

    prg_words asked;
    std::vector<uint8_t> image;
    uint32_t total = 0;
    if (a_driver_runs() || parse_prg(interp, words, asked) != TCL_OK) return TCL_ERROR;
    if (nvm_read_file(interp, shell::view(asked.file), image) != TCL_OK) return TCL_ERROR;
    if (formats::get<uint32_t>(image) == pkg_magic) return shell::fail(interp, is_package);
    if (nvram::size(total) != 0) return shell::fail(interp, no_size);

    const size_t with_markers = size_t{total} + total / 256 * 8;
    if (image.size() > total && image.size() != with_markers) return shell::fail(interp, too_large);
    Strip8bytes(image);
    image.resize(std::min<size_t>(image.size(), asked.size));
    if (asked.offset + image.size() > total) return shell::fail(interp, too_large);

    const bool burned = dg_get_no_pci_mode() ? uart_flash_write(asked.offset, image) == 0
                                             : nvm_raw_program(interp, asked.offset, image) == TCL_OK;
    if (burned) return shell::answer(interp, "info burned into nvm successfully. \n");
    Tcl_AppendResult(interp, "Programming NVM failed.", nullptr);
    return TCL_ERROR;
}

int tcl_al_nvm_fill_cmd(Tcl_Interp* interp, args words) {
    uint32_t address, count;
    if (!read_number(interp, words[0], address, ": Bad address")) return TCL_ERROR;
    if (!read_number(interp, words[1], count, ": Bad byte_cnt")) return TCL_ERROR;

    const uint32_t start = address / 4 * 4;
    pattern dwords;
    if (!read_pattern(interp, words[2], start, dwords)) return TCL_ERROR;
    if (check_fill_range(interp, static_cast<int32_t>(address), static_cast<int32_t>(count)) != TCL_OK)
        return TCL_ERROR;

    std::vector<uint8_t> data((count + 3) / 4 * 4);
    for (uint32_t i = 0; i < data.size() / 4; ++i) formats::put(data, 4 * i, dwords.first + i * dwords.step);

    const int code = nvm_raw_program(interp, start, data);
    shell::answer(interp, format("Programming from: 0x%08x to 0x%08zx\n%s", start, start + data.size(),
                                 code == TCL_OK ? "done" : "Fill fails"));
    return code;
}

int tcl_al_nvm_clear_cmd(Tcl_Interp* interp, args) {
    constexpr char failed[] = "nvm clear Failed";
    lm_device* const device = device::selected();
    if (!device) return shell::fail(interp, failed);

    const host::hold_ctrl_c all_areas;
    const chip::status status = nvm_erase_cmd(*device);
    if (status == chip::access_denied) say("ACCESS DENIED. Please run fwutil before running this command\n");
    const bool done = status == chip::ok || (status == chip::not_supported && wipe_with_zeros(interp));
    return done ? shell::answer(interp, "nvm cleared") : shell::fail(interp, failed);
}

int tcl_al_nvm_blank_cmd(Tcl_Interp* interp, args) {
    uint32_t total = 0;
    if (!nvram::unlock(interp)) return TCL_ERROR;
    if (nvram::size(total) != 0) return shell::fail(interp, no_size);
    if (total == 0) return shell::answer(interp, already_cleared);

    const host::hold_ctrl_c all_areas;
    for (const area& a : by_chip(interp, blanked_on_quillet, blanked_on_tavik, blanked)) {
        if (nvram::write_raw(a.offset, std::vector<uint8_t>(a.length, 0xFF)) != 0)
            return shell::fail(interp, format("fw_raw_write failed, offset: %s, length: 0x%x.", a.name, a.length));
    }
    return shell::answer(interp, "'nvm blank' successful");
}

// A user block is an image of the legacy code directory. This family's firmware reserves no room for one, so this
// command always fails. It doesn't delete a smaller block that the board may have, because no larger one could be
// stored.
int tcl_al_nvm_usrblk_cmd(Tcl_Interp* interp, args words) {
    const std::string_view how = words.size() == 2 ? shell::view(words[0]) : "";
    if (how != "-s" && how != "-f") return shell::fail_args(interp, "nvm usrblk -s <size> or -f <file name>");

    uint32_t size = 0;
    std::vector<uint8_t> block;
    if (how == "-s" ? !shell::number(interp, words[1], size)
                    : nvm_read_file(interp, shell::view(words[1]), block) != TCL_OK)
        return TCL_ERROR;
    if (how == "-f") size = static_cast<uint32_t>(block.size());
    if (size % 4 != 0) return shell::fail(interp, "Byte count must be a multiple of four bytes.");

    uint32_t present = 0;
    if (nvram::user_block_length(present) != 0) return shell::fail(interp, "Error reading user block from NVRAM.");
    if (present >= uint64_t{size} + sizeof(uint32_t)) return shell::fail(interp, "A bigger user block exists.");
    return shell::fail(interp, "Failed to program user block !!\n");
}
