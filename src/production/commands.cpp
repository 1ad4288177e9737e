#include "production/commands.h"
#include "chip/addresses.h"
#include "device/access.h"
#include "formats/nvram/vpd_text.h"
#include "formats/text.h"
#include "host/console.h"
#include "host/host.h"
#include "nvram/items.h"
#include "nvram/package.h"
#include "production/console.h"
#include "registers/registers.h"
#include "shell/words.h"
#include <algorithm>
#include <bit>

namespace {

// A memory of the chip under test. After the first access that fails, all words read as 0.
class memory {
public:
    memory(uint32_t first, uint32_t words) : start(first), size(words) {}

    std::vector<uint32_t> read(uint32_t words) {
        std::vector<uint32_t> values(words);
        for (uint32_t i = 0; i < words && reached; ++i) reached = dg_reg_read(address(i), &values[i]) == 0;
        return values;
    }
    void write(std::span<const uint32_t> values) {
        for (size_t i = 0; i < values.size() && reached; ++i) reached = dg_reg_write(address(i), values[i]) == 0;
    }
    uint32_t address(size_t index) const { return start + 4 * static_cast<uint32_t>(index); }

    const uint32_t start, size;
    bool reached = true;
};

// Returns the test value for the word INDEX. All words have different values, so the test finds two words that share
// one memory cell. If only one address line differs, the values differ in bit 0, because a narrow memory may lack the
// other bits.
uint32_t mark(uint32_t index) { return index << 1 | (std::popcount(index) & 1); }

// The layout of a memory's entries: how many 32-bit words each entry has, and how many bits. BITS is 0 if that number
// isn't known, as for most memories.
struct entry_layout {
    // Returns a mask of the bits that an entry is known to have in its word COLUMN.
    uint32_t known(uint32_t column) const {
        const uint32_t before = 32 * column;
        return bits >= before + 32 ? ~0u : bits > before ? (1u << (bits - before)) - 1 : 0;
    }

    uint32_t words, bits;
};

// WIDTH has a mask for each word: the bits that the memory keeps there. Returns whether these masks fit a memory whose
// entries have LENGTH words. In such a memory, the masks are the same in all entries, and only the last bits of an
// entry may be missing.
bool is_packed(std::span<const uint32_t> width, size_t length) {
    uint32_t most = 0;
    for (size_t i = 0; i < width.size(); ++i) {
        if (i % length == 0) most = width[0];
        const uint32_t missing = most & ~width[i], from_first_missing = -missing;
        if (width[i] != width[i % length] || (width[i] & (~most | from_first_missing)) != 0) return false;
        if (missing != 0) most = 0;
    }
    return true;
}

// Tests a memory with three patterns. Returns an error message, or an empty string. THERE becomes the number of words
// that the memory really has: behind its end, words read as 0xDEADDEAD.
// - A word must keep each bit that the same word of any other entry keeps, and each bit that is known to exist.
// - Bits may be missing only at the end of an entry. If a bit is missing in the middle of all entries, a data line is
//   broken.
std::string march(memory& array, entry_layout entry, uint32_t& there) {
    constexpr uint32_t odd = 0x55555555;
    there = array.size;
    std::vector<uint32_t> written[] = {std::vector(there, odd), std::vector(there, ~odd), {}}, got[3];
    for (uint32_t i = 0; i < there; ++i) written[2].push_back(mark(i));
    for (size_t pass = 0; pass < 3; ++pass) {
        array.write(std::span(written[pass]).first(there));
        got[pass] = array.read(there);
        while (there > 0 && got[pass][there - 1] == chip::dead_register) --there;
    }
    if (there == 0) return {};

    std::vector<uint32_t> width(entry.words);
    for (uint32_t i = 0; i < there; ++i) width[i % entry.words] |= (got[0][i] ^ got[1][i]) & ~(got[0][i] ^ odd);
    if (std::ranges::count(width, 0u) == entry.words) return "keeps no bit";
    for (uint32_t i = 0; i < entry.words; ++i) width[i] |= entry.known(i);

    uint32_t length = 1;
    while (length <= entry.words && !is_packed(width, length)) length *= 2;
    if (length > entry.words) return "a bit is missing in the middle of each entry";

    for (size_t pass = 0; pass < 3; ++pass) {
        for (uint32_t i = 0; i < there; ++i) {
            if ((got[pass][i] ^ written[pass][i]) & width[i % entry.words])
                return format("wrote 0x%08x to 0x%x, read 0x%08x", written[pass][i], array.address(i), got[pass][i]);
        }
    }
    return {};
}

int answer_complaint(Tcl_Interp* interp, const std::string& complaint) {
    return complaint.empty() ? TCL_OK : shell::fail(interp, complaint);
}

}

// Returns the registers or the memories of a block of the chip, with four values for each: name, address, size and
// kind. The size of a register is the number of bits that can be read and written. The size of a memory is its number
// of words. The kind is empty for plain storage. A test may write only to plain storage.
int tcl_al_block_rows_cmd(ClientData, Tcl_Interp* interp, int argc, Tcl_Obj* const argv[]) {
    if (argc != 3) return shell::fail_args(interp, "_regtest::rows block registers|arrays");
    const lm_device* const device = device::selected();
    const auto chip = device ? chip_cfg::generation_of(device->chip_cfg_id) : chip_cfg::generation::tavik;
    const auto rows = registers::rows_in_window(shell::view(argv[1]), chip);
    if (!rows) return shell::fail(interp, format("unknown block \"%s\"", Tcl_GetString(argv[1])));

    const bool arrays = shell::view(argv[2]) == "arrays";
    Tcl_Obj* const list = Tcl_NewListObj(0, nullptr);
    for (const registers::listed_row& row : *rows) {
        const uint32_t size = arrays ? row.words : row.access == "RW" ? row.width : 0;
        if (size == 0) continue;

        for (Tcl_Obj* const word :
             {shell::text(row.name), shell::hex(row.address), Tcl_NewWideIntObj(size), shell::text(row.kind)})
            Tcl_ListObjAppendElement(nullptr, list, word);
    }
    return shell::answer(interp, list);
}

// Tests a memory. Fails with a message for the first word that doesn't keep what is written to it. Otherwise returns
// how many of the words the chip has. In both cases the memory gets its old contents back. ENTRY_BITS is 0 if the width
// of an entry isn't known.
int tcl_al_march_cmd(ClientData, Tcl_Interp* interp, int argc, Tcl_Obj* const argv[]) {
    constexpr uint32_t most_words = 1 << 24, longest_entry = 32;
    uint32_t start, words, there = 0;
    entry_layout entry;
    if (argc != 5) return shell::fail_args(interp, "_memtest::march address words entry_words entry_bits");
    if (!shell::number(interp, argv[1], start) || !shell::number(interp, argv[2], words, 1, most_words) ||
        !shell::number(interp, argv[3], entry.words, 1, longest_entry) ||
        !shell::number(interp, argv[4], entry.bits, 0, 32 * longest_entry))
        return TCL_ERROR;

    const host::hold_ctrl_c until_restored;
    memory array(start, words);
    const std::vector<uint32_t> contents = array.read(words);
    const std::string fault = march(array, entry, there);
    array.write(contents);
    if (!array.reached) return shell::fail(interp, "the adapter doesn't answer");
    return fault.empty() ? shell::answer_number(interp, there) : shell::fail(interp, fault);
}

// Runs SCRIPT and then UNDO, even if SCRIPT fails, like Tcl's `try SCRIPT finally UNDO`. Ctrl-C has no effect until
// UNDO has run, because it would end the process before that.
int tcl_al_finally_cmd(ClientData, Tcl_Interp* interp, int argc, Tcl_Obj* const argv[]) {
    if (argc != 3) return shell::fail_args(interp, "ts_finally script undo");
    const host::hold_ctrl_c until_undone;
    const Tcl_InterpState done = Tcl_SaveInterpState(interp, Tcl_EvalObjEx(interp, argv[1], 0));
    if (Tcl_EvalObjEx(interp, argv[2], 0) == TCL_OK) return Tcl_RestoreInterpState(interp, done);
    Tcl_DiscardInterpState(done);
    return TCL_ERROR;
}

// Runs a program, and passes each argument unchanged, which Tcl's `exec` doesn't do. The program's output is written to
// the file LOG.
int tcl_al_run_program_cmd(ClientData, Tcl_Interp* interp, int argc, Tcl_Obj* const argv[]) {
    if (argc < 3) return shell::fail_args(interp, "_prvsn::run log program ?word ...?");
    std::vector<std::string> words;
    for (int i = 2; i < argc; ++i) words.push_back(Tcl_GetString(argv[i]));
    return answer_complaint(interp, host::current().system.run_program(words, Tcl_GetString(argv[1])));
}

int tcl_al_drop_keys_cmd(ClientData, Tcl_Interp*, int, Tcl_Obj* const[]) {
    production::drop_typed_keys();
    return TCL_OK;
}

// Returns the key that the operator presses, or nothing if the time is up or the input has ended. The time is always
// real, even if the tool's clock is simulated.
int tcl_al_wait_key_cmd(ClientData, Tcl_Interp* interp, int argc, Tcl_Obj* const argv[]) {
    constexpr uint32_t glances_a_second = 10, longest = 24 * 3600;
    uint32_t seconds;
    if (argc != 2) return shell::fail_args(interp, "_led_test::key seconds");
    if (!shell::number(interp, argv[1], seconds, 1, longest)) return TCL_ERROR;

    for (uint32_t glance = 0; glance < seconds * glances_a_second; ++glance) {
        if (host::current().console.key_waiting(1000 / glances_a_second)) {
            const int status = shell::run(interp, {"getc"});
            production::ignore_line_end(); // Otherwise, it would start the run for the next board.
            return status;
        }
        os_if_poll_ctrl_c();
    }
    return TCL_OK;
}

int tcl_al_reprogram_cmd(ClientData, Tcl_Interp* interp, int argc, Tcl_Obj* const argv[]) {
    if (argc != 4) return shell::fail_args(interp, "_reprog::program file addresses keep_vpd");
    return nvram::reprogram(interp, argv[1], Tcl_GetString(argv[2]), shell::view(argv[3]) == "1");
}

int tcl_al_stored_addresses_cmd(ClientData, Tcl_Interp* interp, int, Tcl_Obj* const[]) {
    std::string addresses;
    const std::string complaint = nvram::find_stored("-keep_mac", addresses);
    return complaint.empty() ? shell::answer(interp, addresses) : shell::fail(interp, complaint);
}

int tcl_al_write_and_check_items_cmd(ClientData, Tcl_Interp* interp, int argc, Tcl_Obj* const argv[]) {
    if (argc != 2) return shell::fail_args(interp, "_reprog::write_and_check_items script");
    int code = TCL_OK;
    const std::string complaint = nvram::write_and_check_items([&] { code = Tcl_EvalObjEx(interp, argv[1], 0); });
    return code == TCL_OK ? answer_complaint(interp, complaint) : code;
}

int tcl_al_check_package_cmd(ClientData, Tcl_Interp* interp, int, Tcl_Obj* const[]) {
    return answer_complaint(interp, nvram::unfinished_package());
}

int tcl_al_finish_package_cmd(ClientData, Tcl_Interp* interp, int, Tcl_Obj* const[]) {
    return answer_complaint(interp, nvram::finish_package());
}

int tcl_al_check_items_cmd(ClientData, Tcl_Interp* interp, int, Tcl_Obj* const[]) {
    return answer_complaint(interp, nvram::damage_of_items());
}

// Fails with a message if the file isn't a valid description of a VPD. Doesn't access the adapter.
int tcl_al_check_vpd_text_cmd(ClientData, Tcl_Interp* interp, int argc, Tcl_Obj* const argv[]) {
    if (argc != 2) return shell::fail_args(interp, "_reprog::check_vpd_text file");
    std::vector<uint8_t> file;
    if (nvm_read_file(interp, shell::view(argv[1]), file) != TCL_OK) return TCL_ERROR;

    std::string complaints;
    if (!formats::vpd_text_to_image(shell::decoded(formats::text_in(file)), complaints).empty()) return TCL_OK;
    return shell::fail(interp, format("%s is no VPD text\n", Tcl_GetString(argv[1])) + complaints);
}
