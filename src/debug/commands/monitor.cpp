// `rodod hwrm`: prints the firmware's history of HWRM requests and responses, and controls which of them it records.
#include "debug/commands/rodod.h"
#include "debug/text.h"
#include "formats/firmware/anchors.h"
#include "formats/firmware/header.h"
#include "formats/requests/hwrm_names.h"
#include "shell/display.h"
#include "shell/print.h"
#include <array>

namespace {

using namespace debug::rodod;
using firmware::hwrm_history;
using entry = firmware::hwrm_history_entry;
using shell::args;

constexpr char usage[] =
    "\t*** NOTE: Do unlock_grcp before changing hwrm logging parameters ***\n"
    "Usage: Monitor hwrm traffic for different chnls\n"
    "\t rodod hwrm <history entries> display hwrm transactions (default is 1)\n"
    "\t rodod hwrm pf <pf_mask> which bit 0 represent PF0 (e.g. 3 to monitor PF0 and 1)\n"
    "\t rodod hwrm chnl <chnl_id> to monitor individual chnl (e.g. 256 for APE)\n"
    "\t rodod hwrm cpu <chnl #> to dump comm chnl data via UART (i.e. no_pci mode only)\n"
    "\t rodod hwrm hidden to last failing msg\n"
    "\t rodod hwrm filtermsg <option>\n"
    "\t\t <list> to list opcodes on which filter is currently set\n"
    "\t\t <setdefaults> sets defaults.\n"
    "\t\t <set|clear> <HWRM Opcode> Filter for specific HWRM Opcode\n"
    "\t\t <setall|clearall> Enable or Disable all filters\n"
    "\t rodod hwrm vffilter <option>\n"
    "\t\t <list> show vffilter bit-mask with filters enabled, by default all VFs are filtered out\n"
    "\t\t <enable|disable> <vf_id>\n";
constexpr char missing[] = "\t ERROR: Missing params\n", invalid[] = "\t ERROR: Invalid parameter\n";
constexpr char write_protected[] = "\t ERROR: write failed, write protected\n";

int rodod_hwrm_usage(const std::string& reason = "") { return shell::refuse(reason + usage); }

// A copy of the history's descriptor, as it was when the command began, and the descriptor's address.
struct history : hwrm_history {
    uint32_t address;
};

history find_history() {
    const uint32_t offset = rodod_shmem_view_offset(), shmem = header(offset);
    if (!shmem) throw debug::failure{"No shmem buffer found in scratch-pad."};

    const uint32_t address = fetch(shmem + firmware::cfw_shmem["hwrm_history_offset"].offset) + offset;
    const auto found = peek(address) == hwrm_history::valid ? fetch_as<hwrm_history>(address) : hwrm_history{};
    if (found.entries == 0) throw debug::failure{"No HWRM hist buffer found in scratch-pad."};
    return {found, address};
}

// Prints messages, and pauses after each full page.
class listing {
public:
    void add(const std::string& title, formats::bytes message) {
        const std::string text = title + disp_8bit_array(message, 0);
        say("%s", text.c_str());
        lines += static_cast<size_t>(std::ranges::count(text, '\n'));
        if (lines < page) return;

        debug::pause("\n       *** Press any key to see next entry... (paused) ***");
        lines = 0;
    }

private:
    static constexpr size_t page = 50;
    size_t lines = 0;
};

void add_entry(listing& out, const history& log, uint32_t index, uint32_t time) {
    constexpr uint32_t head_size = offsetof(entry, message);

    const uint32_t address = log.entries + index * uint32_t{sizeof(entry)};
    entry head = {};
    std::ranges::copy(fetch_bytes(address, head_size), formats::bytes_of(head).begin());
    if (head.time == 0) return;

    const uint32_t channel = head.channel(), length = head.length();
    const std::string title = head.code == head.response
                                  ? format("\n%u/%d Response: chnl %u len %u ", index, log.count, channel, length)
                                  : format("\n%u/%d Request: chnl %u len %u resp code: %s(0x%x) ", index, log.count,
                                           channel, length, hwrm_req_name(head.code), head.code);
    out.add(title + rodod_fmt_uptime(time, head.time), fetch_bytes(address + head_size, length));
}

void show_controls(const history& log) {
    constexpr uint32_t pf_count = 16;

    std::string functions;
    for (uint32_t pf = 0; pf < pf_count; ++pf) {
        if (log.pf_mask >> pf & 1) functions += format("%u,", pf);
    }
    say("\nHWRM log enabled for PF list[%s]%s\n", functions.c_str(),
        log.channel ? format(" + chnl %d ", log.channel).c_str() : "");
}

// Prints the COUNT entries of the history that come before the entry with the number END. If COUNT is 0, all entries
// are printed.
int show_entries(const history& log, uint32_t count, uint32_t end) {
    if (count == 0 || count > log.count) count = log.count;
    const uint32_t time = now();
    listing out;
    for (uint32_t i = 0; i < count; ++i) add_entry(out, log, (end + log.count - count + i) % log.count, time);
    show_controls(log);
    return TCL_OK;
}

int rodod_hwrm_show_chnl(Tcl_Interp* interp, args words) {
    constexpr uint32_t channels = 0x60200000, channel_count = 512; // an entry can't name more channels

    uint32_t first = 0, count = 1;
    if (words.size() > 0 && !shell::number(interp, words[0], first, 0, channel_count - 1)) return TCL_ERROR;
    if (words.size() > 1 && !shell::number(interp, words[1], count, 0, channel_count - first)) return TCL_ERROR;

    listing out;
    for (uint32_t channel = first; channel < first + count; ++channel) {
        std::array<uint32_t, 32> data;
        const uint32_t address = channels + channel * uint32_t{sizeof data};
        if (rodod_uart_read(address, data) != 0) return shell::refuse("HWRM rodod read failed\n");

        out.add(format("fid or chnl %u (0x%x) comm chnl data at 0x%x\n", channel, channel, address),
                formats::bytes_of(data));
    }
    say("\n");
    return TCL_OK;
}

// Writes VALUE to one of the variables by which the firmware controls its history. Returns false if the variable
// doesn't have this value afterwards. It may be protected against the host, and then ignores the write without an
// error.
bool takes(uint32_t address, uint32_t value) {
    store(address, value);
    return fetch(address) == value;
}

int set_control(Tcl_Interp* interp, args words, uint32_t address) {
    uint32_t value = 0;
    if (words.size() != 1) return TCL_OK;
    if (!shell::number(interp, words[0], value)) return TCL_ERROR;
    return takes(address, value) ? TCL_OK : shell::refuse("\t write failed, write protect\n");
}

void change_bit(const char* name, uint32_t bitmap, uint32_t bit, bool set) {
    const uint32_t index = bit / 32, address = bitmap + index * 4, mask = 1u << bit % 32;
    const uint32_t value = (fetch(address) & ~mask) | (set ? mask : 0);
    if (!takes(address, value)) return say(write_protected);
    say("\t %s[%u]: 0x%x\n", name, index, value);
}

void hwrm_filtermsg_set(bool set, uint32_t type, uint32_t bitmap) {
    const auto bit = firmware::filter_bit(type);
    if (!bit) return say("\t Error: Un-supported range \n");
    change_bit("filtermsg", bitmap, *bit, set);
}

void hwrm_filter_write(uint32_t value, uint32_t bitmap) {
    for (uint32_t i = 0; i < hwrm_history::type_filter_dwords; ++i) {
        if (!takes(bitmap + i * 4, value)) return say(write_protected);
    }
}

void hwrm_filter_set_all(uint32_t bitmap) {
    for (const auto [first, last] : firmware::default_filter) {
        for (uint32_t type = first; type <= last; ++type) hwrm_filtermsg_set(true, type, bitmap);
    }
}

void hwrm_filter_show(uint32_t bitmap) {
    const auto dwords = fetch_as<std::array<uint32_t, hwrm_history::type_filter_dwords>>(bitmap);
    for (uint32_t type = 0; type <= UINT16_MAX; ++type) {
        const auto bit = firmware::filter_bit(type);
        if (!bit || !(dwords[*bit / 32] >> *bit % 32 & 1)) continue;

        say("\t word: 0x%x index:%u bitpos:%u  %s (0x%x) \n", dwords[*bit / 32], *bit / 32, *bit % 32,
            hwrm_req_name(static_cast<uint16_t>(type)), type);
    }
}

int filter_one_type(Tcl_Interp* interp, args words, uint32_t bitmap) {
    uint32_t type = 0;
    if (words.size() < 2) return rodod_hwrm_usage(missing);
    if (!shell::number(interp, words[1], type, 0, UINT16_MAX)) return TCL_ERROR;

    say("\t filtermsg %s %s\n", Tcl_GetString(words[0]), hwrm_req_name(static_cast<uint16_t>(type)));
    hwrm_filtermsg_set(shell::view(words[0]) == "set", type, bitmap);
    return TCL_OK;
}

int filter_types(Tcl_Interp* interp, args words, uint32_t bitmap) {
    if (words.empty()) return rodod_hwrm_usage(missing);

    const std::string_view word = shell::view(words[0]);
    if (word == "set" || word == "clear") return filter_one_type(interp, words, bitmap);
    if (word == "list") {
        say("\t filtermsg list\n");
        hwrm_filter_show(bitmap);
    } else if (word == "setdefaults") {
        hwrm_filter_write(0, bitmap);
        hwrm_filter_set_all(bitmap);
    } else if (word == "setall" || word == "clearall") {
        hwrm_filter_write(word == "setall" ? UINT32_MAX : 0, bitmap);
    } else {
        return rodod_hwrm_usage(invalid);
    }
    return TCL_OK;
}

void hwrm_vf_filter_show(uint32_t bitmap) {
    for (uint32_t i = 0; i < hwrm_history::vf_filter_dwords; ++i) {
        if (const uint32_t value = fetch(bitmap + i * 4)) say("\t vf_filter[%u]: 0x%x\n", i, value);
    }
}

void hwrm_vf_filter_set(bool set, uint32_t vf, uint32_t bitmap) {
    if (vf >= hwrm_history::vf_filter_dwords * 32) return say("\t Failed not valid vf id \n");
    change_bit("vf_filter", bitmap, vf, set);
}

int filter_functions(Tcl_Interp* interp, args words, uint32_t bitmap) {
    const std::string_view word = words.empty() ? "" : shell::view(words[0]);
    if (word == "list") {
        hwrm_vf_filter_show(bitmap);
        return TCL_OK;
    }
    if (!words.empty() && word != "enable" && word != "disable") return rodod_hwrm_usage(invalid);
    if (words.size() < 2) return rodod_hwrm_usage("\t ERROR: Missing params'\n");

    uint32_t vf = 0;
    if (!shell::number(interp, words[1], vf)) return TCL_ERROR;
    hwrm_vf_filter_set(word == "enable", vf, bitmap);
    return TCL_OK;
}

}

int rodod_hwrm_cmd(Tcl_Interp* interp, args words) {
    const std::string_view word = words.empty() ? "" : shell::view(words[0]);
    const args rest = words.subspan(words.empty() ? 0 : 1);
    if (word == "cpu") return rodod_hwrm_show_chnl(interp, rest);

    const history log = find_history();
    if (word == "pf") return set_control(interp, rest, log.address + offsetof(hwrm_history, pf_mask));
    if (word == "chnl" || word == "fid")
        return set_control(interp, rest, log.address + offsetof(hwrm_history, channel));
    if (word == "filtermsg") return filter_types(interp, rest, log.type_filter & ~3u);
    if (word == "vffilter") return filter_functions(interp, rest, log.vf_filter & ~3u);
    if (word == "help") return rodod_hwrm_usage();
    if (word == "hidden") return show_entries(log, 1, log.current + 1u);

    uint32_t count = 1;
    if (!words.empty() && !shell::number(interp, words[0], count)) return TCL_ERROR;
    return show_entries(log, count, log.current);
}
