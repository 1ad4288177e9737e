#include "production/options.h"
#include "device/current.h"
#include "device/device.h"
#include "formats/line_files.h"
#include "formats/mac_files.h"
#include "production/codes.h"
#include "production/files.h"
#include "shell/console/log.h"
#include "shell/util.h"
#include <algorithm>
#include <bit>
#include <utility>

using namespace production;
using formats::decimal_number;

namespace {

// What became of an option. After `misuse` and `bad_mac`, the tool prints the list of all options. After `refused`, the
// reason has been printed already.
enum outcome { taken, misuse, bad_mac, refused, finished };

// The arguments that are still to be read, and the options that have been set so far.
struct parser {
    Tcl_Interp* interp;
    batch_options_t& options;
    std::span<const std::string> left;
    std::string name; // the option that is being read

    std::string take() { return std::exchange(left, left.subspan(1)).front(); }
    bool has_value() const { return !left.empty() && !left[0].empty() && left[0][0] != '-'; }
    bool value(std::string& text) { return has_value() && (text = take(), true); }
    bool value(uint32_t& number) { return has_value() && decimal_number(take(), number); }
};

outcome needs(bool right) { return right ? taken : misuse; }

template <bool batch_options_t::*member> outcome flag(parser& p) {
    p.options.*member = true;
    return taken;
}

template <std::string batch_options_t::*member> outcome file(parser& p) { return needs(p.value(p.options.*member)); }

bool is_usable(uint32_t number) { return dg_dev_info_by_idx(number) && !dg_dev_info_by_idx(number)->hidden; }

void add_usable(std::vector<uint32_t>& devices, uint32_t first, size_t last) {
    for (uint32_t number = first; number <= last; ++number) {
        if (is_usable(number) && !std::ranges::count(devices, number)) devices.push_back(number);
    }
    std::ranges::sort(devices);
}

// Adds the devices that WORD names: "2", "1-4", or "@" for all devices that work. Returns false if WORD is wrong, or if
// it gives the number of a device that doesn't work.
bool add_devices(std::vector<uint32_t>& devices, std::string_view word) {
    uint32_t first = 1, last = static_cast<uint32_t>(br_devices().size());
    if (word != "@") {
        const size_t dash = word.find('-');
        if (!decimal_number(word.substr(0, dash), first)) return false;
        if (!decimal_number(dash == word.npos ? word : word.substr(dash + 1), last)) return false;
        if (first > last) return false;
        for (uint32_t number = first; number <= last; ++number) {
            if (!is_usable(number)) return false;
        }
    }
    add_usable(devices, first, last);
    return true;
}

outcome devices(parser& p) {
    p.name = "-dev";
    p.options.device_given = true;
    p.options.devices.clear();
    if (!p.has_value()) return misuse;
    while (p.has_value()) {
        if (!add_devices(p.options.devices, p.take())) return misuse;
    }
    return needs(!p.options.devices.empty());
}

outcome tests(parser& p) {
    if (p.left.empty() || p.left[0].starts_with('-')) return misuse;
    const test_edit edit = {p.name == "-T" ? choice::on : choice::off, p.take()};
    p.options.test_edits.push_back(edit);

    test_matrix trial;
    return nictest_select(p.interp, p.options.table, *edit.text, edit.value, trial) == 0 ? taken : refused;
}

outcome no_tests(parser& p) {
    p.options.test_edits.push_back({choice::off, std::nullopt});
    p.options.no_tests = true;
    return taken;
}

outcome iterations(parser& p) { return needs(p.value(p.options.iterations)); }

outcome continue_on_failure(parser& p) {
    p.options.continue_on_failure = true;
    shell::set(p.interp, "::sys", "COF", "1");
    return taken;
}

outcome sysop(parser& p) {
    p.options.mode = run_mode::sysop;
    shell::set(p.interp, "::sys", "SYSOP", "1");
    return taken;
}

outcome no_pci(parser& p) {
    p.options.mode = run_mode::no_pci;
    p.options.stay = true;
    return taken;
}

outcome log(parser& p) {
    if (!p.value(p.options.log_file)) return misuse;
    if (p.options.mode != run_mode::sysop) return taken;

    shell::log_test_time();
    shell::set(p.interp, "::current", "TS_DELIM", ",");
    return taken;
}

outcome output(parser& p) {
    constexpr std::string_view levels[] = {"fatal", "warning", "inform", "verbose"};
    std::string word;
    if (!p.value(word)) {
        say("missing output level: fatal, warning, inform, or verbose\n");
        return refused;
    }
    const int level = find_str_in_table(levels, word);
    if (level < 0) {
        say("got %s, output level should be fatal, warning, inform, or verbose\n", word.c_str());
        return refused;
    }
    msg_set_print_level(print_error + static_cast<uint32_t>(level));
    return taken;
}

outcome images(parser& p) {
    if (!p.value(p.options.image)) return misuse;
    p.value(p.options.second_image);
    return taken;
}

outcome no_id_check(parser& p) {
    p.options.id_check = false;
    return taken;
}

outcome mac_at_prompt(parser& p) {
    ++p.options.mac_sources;
    return taken;
}

outcome mac(parser& p) {
    ++p.options.mac_sources;
    const bool parsed = p.has_value() && batch_parse_mac(p.take(), p.options.mac) == 0;
    return parsed && formats::is_station_mac(p.options.mac) ? taken : bad_mac;
}

outcome mac_file(parser& p) {
    ++p.options.mac_sources;
    return needs(p.value(p.options.mac_file));
}

outcome mac_profile(parser& p) {
    std::string word;
    if (!p.value(word)) return misuse;
    if (uint32_t index; decimal_number(word, index)) {
        p.options.profile_index = index;
    } else {
        p.options.profile_file = word;
    }
    return taken;
}

outcome stride(parser& p) {
    uint32_t& step = p.options.stride.emplace();
    return needs(p.value(step) && step >= 2 && step <= 32 && std::has_single_bit(step));
}

outcome serial_number(parser& p) {
    p.options.serial_format = p.name == "-sn" ? 1 : p.name.back() - '0';
    p.value(p.options.serial_file);
    return taken;
}

outcome devnrev(parser& p) {
    p.options.devnrev = true;
    p.value(p.options.devnrev_file);
    return taken;
}

bool has_otp(Tcl_Interp* interp) { return is_chip_tavik(interp) || is_chip_quillet(interp); }

outcome promote(parser& p) {
    p.options.promote = is_chip_tavik(p.interp);
    return taken;
}

outcome get_otp(parser& p) {
    p.options.get_otp = has_otp(p.interp);
    return taken;
}

outcome promote_otp(parser& p) {
    if (!has_otp(p.interp)) return taken;
    if (p.options.word_count != 6 && p.options.word_count != 8) {
        warn("\nUsage: -promote_otp <crid_val> <srtrid_val> <crtrid_val>\n");
        return refused;
    }
    auto& values = p.options.promote_otp.emplace();
    return needs(std::ranges::all_of(values, [&](uint32_t& value) { return p.value(value); }));
}

// Reads the operation of -fru or -seeprom. It is "lock", "unlock", or one of OTHERS. After an operation of OTHERS,
// reads FILES file names too.
outcome operation(parser& p, words& read, const words& others, size_t files) {
    read.resize(1);
    if (!p.value(read[0])) return misuse;
    if (read[0] == "lock" || read[0] == "unlock") return taken;
    if (!std::ranges::count(others, read[0])) return misuse;

    read.resize(1 + files);
    return needs(std::all_of(read.begin() + 1, read.end(), [&](std::string& name) { return p.value(name); }));
}

outcome batch_check_fru_args(parser& p) { return operation(p, p.options.fru, {"update", "program", "validate"}, 2); }

outcome seeprom(parser& p) { return operation(p, p.options.seeprom, {"program"}, 1); }

outcome provision(parser& p) {
    p.options.provision = true;
    p.options.provision_for_production = !p.left.empty() && p.left[0] == "prod";
    if (p.options.provision_for_production) p.take();
    return taken;
}

outcome cert_tool(parser& p) {
    uint32_t number; // the number of the signing tool, which has no effect
    return needs(p.value(p.options.cert_tool) && (!p.has_value() || p.value(number)));
}

// These three options already took effect when the program started. Here they are only skipped.
outcome no_init(parser&) { return taken; }

outcome bus(parser& p) {
    // The tool chose the adapters when the program started. A -bus without a value had no effect then, so the run would
    // program the adapters of every bus. To prevent that, it is refused here.
    if (p.left.empty()) return misuse;
    if (p.has_value()) p.take();
    return taken;
}

outcome script_words(parser& p) {
    // When the program started, a "-bus" at this place was taken for an argument of the scripts, so it had no effect.
    // It is refused here, because the run would program the adapters of every bus.
    if (p.left.empty() || p.left[0] == "-bus") return misuse;
    while (!p.left.empty() && !p.left[0].starts_with('-')) p.take();
    return taken;
}

outcome version(parser&) { Tcl_Exit(0); } // the version was printed when the program started

outcome help(parser&) {
    batch_usage("");
    return finished;
}

outcome not_supported(parser& p) {
    warn("\nCommand argument %s is not supported by Tdwxmt Lite\n\n", p.name.c_str());
    return refused;
}

struct option {
    std::string_view name;
    outcome (*read)(parser& p);
};

using state = batch_options_t;

// clang-format off
constexpr option table[] = {
    {"-help", help}, {"-ver", version}, {"-log", log}, {"-output", output},
    {"-no_pci", no_pci}, {"-noinit", no_init}, {"-bus", bus}, {"-arg", script_words},
    {"-dev", devices}, {"-c", devices},
    {"-sysop", sysop}, {"-no_swap", flag<&state::no_swap>}, {"-noreset", flag<&state::no_reset>},
    {"-t", tests}, {"-T", tests}, {"-none", no_tests}, {"-I", iterations}, {"-cof", continue_on_failure},
    {"-fnvm", images}, {"-fnvm_pkginstall", file<&state::package>}, {"-noidcheck", no_id_check},
    {"-gen1", flag<&state::gen1>}, {"-blank", flag<&state::blank>},
    {"-mac", mac}, {"-m", mac_at_prompt}, {"-fmac", mac_file},
    {"-autom", flag<&state::auto_mac>}, {"-mac_prof", mac_profile}, {"-stride", stride},
    {"-sn", serial_number}, {"-sn2", serial_number}, {"-sn3", serial_number}, {"-sn4", serial_number},
    {"-vpd", flag<&state::vpd>}, {"-devnrev", devnrev},
    {"-cfgchk", file<&state::cfgchk_file>}, {"-lldp_chk", flag<&state::lldp_check>},
    {"-promote", promote}, {"-promote_otp", promote_otp}, {"-get_otp", get_otp},
    {"-fru", batch_check_fru_args}, {"-seeprom", seeprom},
    {"-pvsn_prg", provision}, {"-cert_tool", cert_tool},
    {"-eng", not_supported}, {"-rc", not_supported}, {"-eval", not_supported}, {"-shell", not_supported},
};
// clang-format on

std::optional<int> read_option(parser& p) {
    p.name = p.take();
    const auto row = std::ranges::find(table, p.name, &option::name);
    if (row == std::end(table)) {
        say("Not a supported option: %s\n", p.name.c_str());
        batch_usage("Warning: You have typed a non-existing option; please check usage.\n");
        return code::bad_option;
    }

    const outcome read = row->read(p);
    if (read == taken) return std::nullopt;
    if (read == misuse || read == bad_mac)
        batch_usage(format("Warning: We had problem processing the option %s; please check usage.\n", p.name.c_str()));
    return read == finished ? 0 : read == bad_mac ? code::mac_input : code::bad_option;
}

// Replaces "@FILE", the first argument in LINE, by the arguments that the file contains.
bool expand_parameter_file(words& line) {
    constexpr size_t longest_name = 4096;
    std::string name = line[1].substr(1), text;
    if (name.empty()) {
        tell(colour::attention, "Please enter parameter file name: ");
        name = read_entry(longest_name).value_or("");
    }
    if (!read_text_file(name, text)) {
        warn("Failed to open file\n ");
        return false;
    }

    const words from_file = parse_text_file_args(text);
    if (from_file.empty()) {
        warn("\nFailed to get number of arguments in file.\n");
        return false;
    }
    // These options choose the adapters, but the adapters were chosen before the file was read. If the options were
    // accepted here, the run would program adapters that they exclude.
    for (const char* const word : {"-bus", "-no_pci", "-noinit"}) {
        if (!std::ranges::count(from_file, word)) continue;
        warn("%s works only on the command line: write it there, after @%s\n", word, name.c_str());
        return false;
    }
    line.insert(line.erase(line.begin() + 1), from_file.begin(), from_file.end());
    return true;
}

}

std::optional<int> production::read_options(Tcl_Interp* interp, std::span<char* const> line, batch_options_t& options) {
    options.line.assign(line.begin(), line.end());
    if (line.size() > 1 && line[1][0] == '@' && !expand_parameter_file(options.line)) return code::bad_option;
    options.word_count = options.line.size() - 2 * static_cast<size_t>(std::ranges::count(options.line, "-bus"));

    add_usable(options.devices, 1, br_devices().size());
    if (std::ranges::count(options.line, "-sysop")) options.table = test_table::sysop;
    test_matrix trial;
    if (!dg_get_no_pci_mode())
        options.no_device = Nictest_init(interp, options.table, trial) != 0 || options.devices.empty();
    msg_set_print_level(print_error);

    for (parser p = {interp, options, std::span(options.line).subspan(1)}; !p.left.empty();) {
        if (const std::optional<int> end = read_option(p)) return end;
    }
    return std::nullopt;
}

bool production::choose_tests(Tcl_Interp* interp, const batch_options_t& options, test_matrix& matrix) {
    if (Nictest_init(interp, options.table, matrix) != 0) return false;
    for (const test_edit& edit : options.test_edits) {
        if (!edit.text) nictest_clear_all(matrix);
        if (edit.text && nictest_select(interp, options.table, *edit.text, edit.value, matrix) != 0) return false;
    }
    return true;
}
