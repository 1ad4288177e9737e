// nvm read, show and dump: print bytes of the NVRAM, or write them into a file.
#include "device/commands/show.h"
#include "device/device.h"
#include "nvram/items.h"
#include "nvram/nvm/subcommands.h"
#include "shell/display.h"
#include "shell/print.h"

using shell::args;

namespace {

constexpr char bad_address[] = "Bad device or address";
constexpr char dump_words[] = "nvm dump ?-l? offset length filename";

device::block last_shown;

bool is_negative(uint32_t number) { return number > INT32_MAX; }

// Whether the range is inside the NVRAM. The caller checks this before it reserves memory for the data.
bool lies_inside(uint64_t start, uint64_t size) {
    uint32_t total = 0;
    return nvram::size(total) == 0 && start + size <= total;
}

int print_bytes(Tcl_Interp* interp, const device::block& wanted) {
    std::vector<uint32_t> dwords((wanted.size + 3) / 4);
    const std::span bytes = formats::bytes_of_row(dwords).first(wanted.size);
    if (nvm_read_region(static_cast<uint32_t>(wanted.start), bytes) != 0) return shell::fail(interp, bad_address);

    shell::print(device::shows_bytes(interp)
                     ? disp_8bit_array(bytes, wanted.start)
                     : disp_32bit_array(std::span(dwords).first(wanted.size / 4), wanted.start));
    return TCL_OK;
}

int read_dword(Tcl_Interp* interp, uint32_t address) {
    uint32_t value = 0;
    msg_printf(no_colour, print_verbose, "Before nvm_read\n");
    if (nvm_raw_read(address / 4 * 4, formats::bytes_of(value)) != 0) return shell::fail(interp, bad_address);

    msg_printf(no_colour, print_verbose, "Setting the result\n");
    return shell::answer(interp, shell::hex(value));
}

// Removes the options from the arguments. They have no effect, but old scripts still give them. Returns false if an
// option is unknown, or if the number of other arguments is wrong.
bool drop_switches(args words, std::vector<Tcl_Obj*>& plain) {
    for (Tcl_Obj* const word : words) {
        const std::string_view text = shell::view(word);
        if (!text.starts_with('-')) {
            plain.push_back(word);
        } else if (text != "-l" && text != "-b" && text != "-s" && text != "-a") {
            return false;
        }
    }
    return plain.size() == 1 || plain.size() == 3;
}

int range_to_dump(Tcl_Interp* interp, args words, uint32_t& offset, uint32_t& length) {
    if (words.empty()) {
        if (dg_get_no_pci_mode()) return shell::fail(interp, "No_PCI mode need follow \"nvm dump <offset> <length>\"");
        return nvram::size(length) == 0 ? TCL_OK : shell::fail(interp, bad_address);
    }
    if (!shell::number(interp, words[0], offset) || !shell::number(interp, words[1], length)) return TCL_ERROR;
    offset = offset / 4 * 4;
    length = length / 4 * 4;
    return lies_inside(offset, length) ? TCL_OK : shell::fail(interp, bad_address);
}

// Writes a dump into a new file. If the write fails, the file is left empty.
int write_new_file(Tcl_Interp* interp, Tcl_Obj* path, formats::bytes data) {
    const Tcl_Channel file = Tcl_FSOpenFileChannel(interp, path, "ab", 0666);
    if (!file) return TCL_ERROR;
    const int size = static_cast<int>(data.size());
    const bool written = Tcl_Write(file, formats::text_in(data).data(), size) == size && Tcl_Flush(file) == TCL_OK;
    const std::string reason = Tcl_ErrnoMsg(Tcl_GetErrno());
    if (!written) Tcl_TruncateChannel(file, 0);
    if (Tcl_Close(nullptr, file) == TCL_OK && written) return shell::answer(interp, "");
    return shell::fail(interp, format("couldn't write \"%s\": %s", Tcl_GetString(path), reason.c_str()));
}

}

int tcl_al_nvm_read_cmd(Tcl_Interp* interp, args words) {
    uint32_t address, count, total = 0;
    if (!shell::number(nullptr, words[0], address)) return shell::fail_args(interp, "nvm option=read <addr>");
    if (is_negative(address)) return shell::fail(interp, "Bad address, must be greater than 0");
    if (nvram::size(total) != 0) return shell::fail(interp, bad_address);
    if (address >= total) return shell::fail(interp, "Bad NVM offset, larger than NVM size");
    if (words.size() == 1) return read_dword(interp, address);

    if (!shell::number(interp, words[1], count)) return TCL_ERROR;
    if (count > total - address) return shell::fail(interp, bad_address);
    if (print_bytes(interp, {address, count}) != TCL_OK) return TCL_ERROR;

    Tcl_Obj* const label = shell::text(std::string(shell::view(words[0])) + ":");
    return shell::answer(interp, Tcl_NewListObj(1, &label));
}

int tcl_al_nvm_show_cmd(Tcl_Interp* interp, args words) {
    device::block wanted = device::next_block(last_shown);
    if (!words.empty()) {
        uint32_t address, count = 4;
        if (!shell::number(interp, words[0], address)) return TCL_ERROR;
        if (words.size() > 1 && !shell::number(interp, words[1], count)) return TCL_ERROR;
        if (is_negative(address)) return shell::fail(interp, "Bad address, must be larger than 0");
        if (is_negative(count)) return shell::fail(interp, "Bad nbytes, must be larger than 0");
        wanted = {address / 4 * 4, device::shown_size(count, device::show_limit(interp))};
    }
    if (print_bytes(interp, wanted) != TCL_OK) return TCL_ERROR;

    last_shown = wanted;
    return shell::answer(interp, "");
}

int tcl_al_nvm_dump_cmd(Tcl_Interp* interp, args words) {
    // Without PCI, the tool reads the flash memory itself, so it can also save the NVRAM of a board whose firmware has
    // stopped.
    const bool alive = dg_get_no_pci_mode() ||
                       (shell::run(interp, {"ping_rodod"}) == TCL_OK && shell::view(Tcl_GetObjResult(interp)) == "0");
    Tcl_ResetResult(interp);
    if (!alive) return device::refuse("RodOD failed to respond, operation aborts!");

    std::vector<Tcl_Obj*> plain;
    uint32_t offset = 0, length = 0;
    if (!drop_switches(words, plain)) return shell::fail_args(interp, dump_words);
    if (range_to_dump(interp, args(plain).first(plain.size() - 1), offset, length) != TCL_OK) return TCL_ERROR;

    // An existing dump is never overwritten, because it may be all that is left of a board. This is checked before the
    // NVRAM is read, which can take 40 minutes.
    const bool exists = shell::run(interp, {"file", "size", shell::view(plain.back())}) == TCL_OK &&
                        shell::view(Tcl_GetObjResult(interp)) != "0";
    Tcl_ResetResult(interp);
    if (exists) return device::refuse("NVM Dump failed!  File specified already exists");

    std::vector<uint8_t> data(length);
    if (nvm_read_with_progress(offset, data) != 0) return shell::fail(interp, bad_address);
    return write_new_file(interp, plain.back(), data);
}
