#include "device/commands/show.h"
#include "device/env.h"
#include "formats/bytes.h"
#include "shell/display.h"
#include "shell/print.h"

namespace device {

int show_block(Tcl_Interp* interp, shell::args words, block& last, const dword_reader& read) {
    block wanted;
    std::vector<uint32_t> dwords;
    if (parse_block(interp, words, last, show_limit(interp), wanted) != TCL_OK) return TCL_ERROR;

    wanted.start = wanted.start / 4 * 4;
    if (read_block(interp, wanted, read, dwords) != TCL_OK) return TCL_ERROR;

    print_block(interp, wanted.start, dwords);
    last = wanted;
    return TCL_OK;
}

int parse_block(Tcl_Interp* interp, shell::args words, const block& last, uint32_t limit, block& wanted) {
    wanted = next_block(last);
    if (words.empty()) return TCL_OK;

    uint32_t start, size = 4;
    if (!shell::number(interp, words[0], start)) return TCL_ERROR;
    if (words.size() > 1 && !shell::number(interp, words[1], size)) return TCL_ERROR;
    wanted = {start, shown_size(size, limit)};
    return TCL_OK;
}

int read_block(Tcl_Interp* interp, const block& wanted, const dword_reader& read, std::vector<uint32_t>& dwords) {
    constexpr uint64_t end_of_addresses = uint64_t{1} << 32;
    if (wanted.start + wanted.size > end_of_addresses) return shell::fail(interp, "Bad device or address");

    dwords.resize(wanted.size / 4);
    for (size_t i = 0; i < dwords.size(); ++i) {
        const auto address = static_cast<uint32_t>(wanted.start + 4 * i);
        if (read(address, &dwords[i]) != 0) return shell::fail(interp, "Bad device or address");
    }
    return TCL_OK;
}

void print_block(Tcl_Interp* interp, uint64_t start, std::span<const uint32_t> dwords,
                 std::optional<uint32_t> collapse) {
    if (shows_bytes(interp)) {
        shell::print(disp_8bit_array(formats::bytes_of_row(dwords), start));
    } else {
        shell::print(disp_32bit_array(dwords, start, collapse));
    }
}

block next_block(const block& last) { return {(last.start + last.size) / 4 * 4, last.size}; }

uint32_t show_limit(Tcl_Interp* interp) { return shows_bytes(interp) ? 3264 : 6528; }

uint64_t shown_size(uint32_t size, uint32_t limit) {
    if (size > limit) {
        say("Bytecount exceeded, only 0x%x bytes will be displayed\n", limit);
        size = limit;
    }
    return (uint64_t{size} + 3) / 4 * 4;
}

bool shows_bytes(Tcl_Interp* interp) { return shell::get(interp, "::sys", "DISP_BYTE").starts_with('1'); }

int refuse(const std::string& reason) {
    say("%s\n", reason.c_str());
    return TCL_ERROR;
}

int print_status(const char* what, int status) {
    say("%s: %s\n", what, diag_status_str(status));
    return TCL_ERROR;
}

}
