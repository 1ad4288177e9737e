// Commands for the production line. Their result is a word or a number, which scripts and the production run check.
#include "chip/chip_id.h"
#include "chip/firmware/requests.h"
#include "formats/text.h"
#include "host/console.h"
#include "nvram/commands.h"
#include "nvram/items.h"
#include "shell/print.h"
#include "shell/util.h"
#include "shell/words.h"
#include <cstdlib>
#include <numeric>

namespace {

using page = std::array<uint8_t, 4096>;

constexpr uint32_t scratch_offset = 0x3000; // between the directory and the first item

int verdict(Tcl_Interp* interp, bool passed) { return shell::answer(interp, passed ? "0" : "1"); }

// Returns why the last request to the firmware has failed.
std::string failure() {
    const std::string obstacle = device::obstacle();
    if (!obstacle.empty()) return obstacle;

    const hwrm_resp_hdr_t& got = device::selected()->hwrm.answer;
    return got.error_code == 0 ? "the firmware doesn't answer"
                               : format("the firmware refuses the request: error %u", got.error_code);
}

int fail_request(Tcl_Interp* interp) {
    say("%s\n", failure().c_str());
    return verdict(interp, false);
}

bool read_pattern(std::string_view text, std::array<uint8_t, 8>& pattern) {
    std::array<uint32_t, 2> words = {0x12345678, 0x9ABCDEF0};
    if (text != "0") {
        if (text.size() < 16) return false;
        const auto hex = [](std::string_view digits) {
            return static_cast<uint32_t>(std::strtoul(std::string(digits).c_str(), nullptr, 16));
        };
        words = {hex(text.substr(0, 8)), hex(text.substr(8))};
    }
    return formats::put(pattern, 0, words);
}

// Returns the number in WORD, or USUAL if that is 0 or no number. Larger numbers become 65535, because the request has
// 16 bits for them.
uint16_t number_or(Tcl_Obj* word, uint16_t usual) {
    uint32_t value = 0;
    shell::number(nullptr, word, value);
    return value == 0 ? usual : static_cast<uint16_t>(std::min<uint32_t>(value, UINT16_MAX));
}

bool step(bool done, const char* name) {
    if (!done) say("NVRAM_TEST: %s failed.\n", name);
    return done;
}

// Whether the NVRAM test may write its pattern. It may if no item is stored in that area. If the directory is empty or
// can't be read, returns false for Tavik and Quillet, because they may have a boot image there.
bool scratch_is_free(const lm_device& device) {
    formats::directory entries;
    if (nvm_fetch_dir_entries(entries) != 0 || entries.empty()) return !lm_is_tavik(device) && !lm_is_quillet(device);
    return std::ranges::none_of(entries, [](const nvm_dir_entry_t& entry) {
        return ranges_overlap(entry.offset, entry.length, scratch_offset, sizeof(page));
    });
}

// Writes a test pattern and reads it back. Then the area gets its old contents back, even if the test has failed.
bool nvram_keeps_pattern(lm_device& device, const page& backup) {
    page pattern, read;
    std::iota(pattern.begin(), pattern.end(), uint8_t{0});

    const host::hold_ctrl_c until_restored;
    const bool tried = step(fw_raw_write(device, scratch_offset, pattern) == chip::ok, "Write to NVRAM") &&
                       step(nvm_raw_read(scratch_offset, read) == 0, "Read from NVRAM");
    const bool restored = step(fw_raw_write(device, scratch_offset, backup) == chip::ok, "Data restoration");
    if (!restored)
        say("NVRAM 0x%08x to 0x%08zx may hold the test pattern.\n", scratch_offset, scratch_offset + backup.size());
    return tried && restored && read == pattern;
}

}

int tcl_al_fru_access_cmd(ClientData, Tcl_Interp* interp, int argc, Tcl_Obj* const argv[]) {
    if (argc != 2) {
        Tcl_WrongNumArgs(interp, argc, argv, "<0/1>");
        return TCL_ERROR;
    }
    uint32_t lock;
    if (!shell::number(nullptr, argv[1], lock, 0, 1)) return TCL_ERROR;

    lm_device* const device = device::selected();
    return shell::answer(interp, device && set_fru_write_access(*device, lock) == chip::ok ? "PASS" : "ERR_FRU_ACCESS");
}

int tcl_al_get_otp_cmd(ClientData, Tcl_Interp* interp, int, Tcl_Obj* const[]) {
    chip::otp_values otp{};
    lm_device* const device = device::selected();
    const bool read = device && get_otp_values(*device, otp) == chip::ok;
    say("enc_device_type=0x%x, crid=0x%x, srt_revid=0x%x, crt_revid=0x%x, sbi_revid=0x%x \n", otp.enc_device_type,
        otp.crid, otp.srt_rev_id, otp.crt_rev_id, otp.sbi_rev_id);
    if (!read) say("These zeros aren't the chip's values: %s\n", failure().c_str());
    return verdict(interp, read);
}

// One-time-programmable bits can't be cleared again. So if a value isn't a number, or the chip can't take it any more,
// nothing is written.
int tcl_al_set_otp_cmd(ClientData, Tcl_Interp* interp, int argc, Tcl_Obj* const argv[]) {
    constexpr char usage[] =
        "\nUsage: set_otp CRID SRT CRT, where 0 leaves a value as it is. Caution: this can't be undone";
    if (argc < 4) {
        shell::fail_args(interp, "see set_otp usage");
        Tcl_AppendResult(interp, usage, nullptr);
        return TCL_ERROR;
    }

    chip::otp_values burnt{};
    lm_device* const device = device::selected();
    const bool read = device && get_otp_values(*device, burnt) == chip::ok;
    const std::pair<const char*, uint32_t> rows[] = {
        {"crid", burnt.crid}, {"srtrid", burnt.srt_rev_id}, {"crtrid", burnt.crt_rev_id}};
    std::array<uint16_t, 3> values;
    for (size_t i = 0; i < values.size(); ++i) {
        uint32_t value, decimal;
        if (!shell::number(interp, argv[i + 1], value, 0, UINT16_MAX)) return TCL_ERROR;
        const char* const word = Tcl_GetString(argv[i + 1]);
        if (formats::decimal_number(word, decimal) && decimal != value)
            return shell::fail(interp, format("Refused: %s can mean %u or %u. Write the number without a 0 before it",
                                              word, value, decimal));
        const auto& [name, has] = rows[i];
        if (value != 0 && has & ~value)
            return shell::fail(interp,
                               format("Refused: %s is %u and can't become %u, because a burnt bit can't be cleared",
                                      name, has, value));
        values[i] = static_cast<uint16_t>(value);
    }
    const bool written = read && set_otp_values(*device, values[0], values[1], values[2]) == chip::ok;
    return written ? verdict(interp, true) : fail_request(interp);
}

int tcl_al_hdma_test_cmd(ClientData, Tcl_Interp* interp, int argc, Tcl_Obj* const argv[]) {
    if (argc != 5) {
        shell::fail_args(interp, "hdma_test <8_byte_hex_pattern> <timeout> <repeat_cnt> <dma_subtype>");
        return TCL_OK;
    }
    chip::hdma_test test{
        .repeat_count = number_or(argv[3], 1), .timeout = number_or(argv[2], 2000), .subtype = number_or(argv[4], 2)};
    if (!read_pattern(shell::view(argv[1]), test.pattern)) {
        say("Please specify 8 byte pattern in hex. eg. dead1234code5678\n");
        return TCL_OK;
    }

    page sent, received{};
    for (size_t at = 0; at < sent.size(); at += test.pattern.size()) formats::put(sent, at, test.pattern);
    lm_device* const device = device::selected();
    if (!device || run_hdma_test(*device, test, sent, received) != chip::ok) return fail_request(interp);

    say(received == sent ? "Passed\n" : "Failed\n");
    return verdict(interp, received == sent);
}

int tcl_al_nvram_test_hwrm_cmd(ClientData, Tcl_Interp* interp, int, Tcl_Obj* const[]) {
    if (!nvram::may_write(interp)) {
        say("%s\n", Tcl_GetStringResult(interp));
        return verdict(interp, false);
    }
    page backup;
    lm_device* const device = device::selected();
    if (!step(device && nvm_raw_read(scratch_offset, backup) == 0, "Backup from NVRAM")) return verdict(interp, false);
    return scratch_is_free(*device) ? verdict(interp, nvram_keeps_pattern(*device, backup))
                                    : shell::answer(interp, "-1");
}
