#include "debug/commands.h"
#include "debug/sections/sections.h"
#include "debug/text.h"
#include "device/access.h"
#include "device/device.h"
#include "shell/print.h"
#include <charconv>

const char tcl_al_cdbg_usage[] =
    "Show ucpu related info\n\n"
    "Usage: cdbg [<cpu>]\t\t\t#shorthand for \"status\"\n"
    "       cdbg status [<cpu>]\t\t#show ucpu status\n"
    "       cdbg pfs\t\t\t\t#show physical/partition func info\n"
    "       cdbg temp { show [hist] | read | stats [on|off|clear] | inject [on|off|<temp0,temp1,...>] | query }\n"
    "        #Temperature commands\n"
    "        #<tempN>: fake temperature of sensor N, ignored if zero.\n"
    "       cdbg nulist [-v] [<cpu>]\t\t#show Nuclues objects\n"
    "       cdbg pfmac <base mac>\t\t#show/setup NPAR PF MAC addrs\n"
    "       cdbg dflag <flags>\t\t#show/set dlog, mlog logging flags\n"
    "       cdbg decode sh|port|pf <num>\t#show shared mem structs\n"
    "       cdbg mgmtmac [<id>] { dflag <value> | stats [ clear ] }\n"
    "        #Mgmt MAC commands\n"
    "       cdbg [cpu] reg read <addr> [<num_regs>]\n"
    "       cdbg [cpu] reg write <addr> <data>\n"
    "        #cpu register command\n"
    "       cdbg hwdiag\t\t#run HW diagnostics\n"
    "       cdbg all [-v] [<cpu>]\t\t#run thru all show commands\n"
    "       cdbg oob [-v] [<cpu>]\t\t#run thru all show commands except CFA\n"
    "Note: optional <cpu> can be rodod, tang, ape, kong, bono, srt.\n";

namespace {

using debug::bit;
using debug::engine;
using debug::section_flags;
using debug::view;
using shell::args;

// The arguments of a call of `cdbg`, after they were parsed.
struct call {
    Tcl_Interp* interp;
    uint32_t named = 0; // a bit for each processor that the call names
    bool verbose = false;
    args rest;
};

struct option {
    const char* name;
    int (*run)(const call& words);
    bool processors_follow = false;
};

section_flags flags_of(const call& words) {
    constexpr uint32_t all_but_srt = 0xBF;

    uint32_t processors = words.named ? words.named : all_but_srt;
    if (chip_is_primate_family()) {
        processors = (processors & bit(view::srt)) | bit(view::primate);
    } else if (cur_chip_rev == 1 || debug::in_second_group()) {
        processors &= ~bit(view::tang);
    }
    return {processors, words.verbose};
}

// Whether the chip runs on auxiliary power only. If the host reaches the chip over PCI, it has main power. A chip of
// the Tavik group always counts as having main power.
bool runs_on_auxiliary_power() {
    constexpr uint32_t vmain_por_status = 0x040102A0;
    return dg_get_no_pci_mode() && !debug::in_tavik_group() && !(debug::fetch(view::host, vmain_por_status) & 1);
}

template <void (*show)(section_flags)> int section(const call& words) {
    show(flags_of(words));
    return TCL_OK;
}

// Runs an option that parses its own arguments. If a read or write fails, some of these options only print a message.
// So the adapter is checked at the end: if it no longer responds, the command fails.
template <int (*run)(args, section_flags)> int with_words(const call& words) {
    const int status = run(words.rest, flags_of(words));
    if (!device::answers()) throw debug::failure{"The adapter doesn't answer"};
    return status;
}

int both_engines(const call& words, const std::string& title, void (*show)(engine, section_flags)) {
    cdbg_print_title("*", (title + " RE").c_str());
    show(engine::re, flags_of(words));
    cdbg_print_title("*", (title + " TE").c_str());
    show(engine::te, flags_of(words));
    return TCL_OK;
}

int show_veb(const call& words) {
    cdbg_print_title("*", "cfaveb: CFA VEB");
    cdbg_show_cfa_veb_tcam(flags_of(words), debug::every);
    return TCL_OK;
}

void show_profiler(engine block, section_flags flags) { cdbg_show_cfa_profiler(block, flags, debug::every); }

int show_lists(const call& words) {
    uint32_t without_lists = bit(view::tang) | bit(view::kong) | bit(view::bono);
    if (!chip_is_primate_family()) without_lists |= bit(view::ape);
    if (words.named & without_lists) return shell::refuse("  >nulist supported on rodod, Dazorez and APE only.\n");
    return section<cdbg_nulist>(words);
}

// Parses the six bytes of a MAC address, two hexadecimal digits each. They begin STEP characters apart. If STEP is 3,
// there must be colons between them.
bool parse_address(std::string_view text, size_t step, std::array<uint8_t, 6>& address) {
    for (size_t i = 0; i < address.size(); ++i) {
        const char* const pair = &text[i * step];
        if (std::from_chars(pair, pair + 2, address[i], 16).ptr != pair + 2) return false;
        if (step == 3 && i > 0 && pair[-1] != ':') return false;
    }
    return true;
}

int function_addresses(const call& words) {
    std::optional<std::array<uint8_t, 6>> base;
    if (!words.rest.empty()) {
        const std::string text(shell::view(words.rest[0]));
        const bool colons = text.size() == 17;
        if (!colons && text.size() != 12)
            return shell::refuse("  >pfmac requires base MAC address in xx:xx:xx:xx:xx:xx format\n");
        if (!parse_address(text, colons ? 3 : 2, base.emplace())) {
            return shell::refuse(format("  >pfmac expects %s format, but detected an invalid MAC address string: %s\n",
                                        colons ? "xx:xx:xx:xx:xx:xx" : "12-hex char", text.c_str()));
        }
    }
    cdbg_pfmac(base);
    return TCL_OK;
}

int log_flags(const call& words) {
    uint32_t value = 0;
    if (!words.rest.empty() && !shell::number(words.interp, words.rest[0], value)) return TCL_ERROR;
    cdbg_dflag(value);
    return TCL_OK;
}

int check_health(const call& words) {
    shell::run(words.interp, {"_hwdbg::unlock_grcp"}); // if this fails, the check will show it
    Tcl_ResetResult(words.interp);
    hwdiag_run();
    return TCL_OK;
}

// clang-format off
constexpr option options[] = {
    {"status",    section<cdbg_show_status>, true},
    {"pfs",       section<cdbg_pfs>},
    {"temp",      with_words<cdbg_temp>},
    {"nulist",    show_lists, true},
    {"decode",    with_words<cdbg_decode>},
    {"pfmac",     function_addresses},
    {"cfastat",   [](const call& words) { return both_engines(words, "CFA State", cdbg_show_cfa_state); }},
    {"cfadbg",    [](const call& words) { return both_engines(words, "CFA Debug", cdbg_show_cfa_debug); }},
    {"cfaclrhit", [](const call& words) { return both_engines(words, "CFA Clear Action Hit", cdbg_cfa_clear_hit); }},
    {"cfaact",    [](const call& words) { return both_engines(words, "CFA Action", cdbg_show_cfa_actions); }},
    {"cfaprof",   [](const call& words) { return both_engines(words, "CFA L2 Context", show_profiler); }},
    {"cfalkup",   [](const call& words) { return both_engines(words, "CFA Lookup", cdbg_show_cfa_lookup); }},
    {"cfaencap",  [](const call& words) { return both_engines(words, "CFA Encap", cdbg_show_cfa_encap); }},
    {"cfaveb",    show_veb},
    {"dflag",     log_flags},
    {"mgmtmac",   with_words<cdbg_mgmtmac>},
    {"reg",       with_words<cdbg_reg>},
    {"hwdiag",    check_health},
    {"oob",       section<debug::show_out_of_band>, true},
    {"all",       section<debug::show_all>, true},
    {},
};
// clang-format on

// Parses "[processor] [option [-v] [processors]]", and leaves the option's own arguments in PARSED. Returns the option,
// or `status` if none is given. If the option is unknown, returns `status` after a processor's name, otherwise null.
const option* parse(args words, call& parsed) {
    const option* const status = &options[0];
    parsed.named = cdbg_parse_cpu(words);
    if (parsed.named) words = words.subspan(1);
    if (words.empty()) return status;

    const option* const chosen = shell::find_row(parsed.named ? nullptr : parsed.interp, words[0], options);
    if (!chosen) return parsed.named ? status : nullptr;

    parsed.verbose = words.size() > 1 && shell::view(words[1]) == "-v";
    parsed.rest = words.subspan(parsed.verbose ? 2 : 1);
    if (chosen->processors_follow && !parsed.named) parsed.named = cdbg_parse_cpu(parsed.rest);
    return chosen;
}

}

uint32_t cdbg_parse_cpu(args words) {
    uint32_t mask = 0;
    for (Tcl_Obj* const word : words) {
        int index = 0;
        if (Tcl_GetIndexFromObj(nullptr, word, debug::processor_names, "<cpu>", TCL_EXACT, &index) != TCL_OK) break;
        mask |= 1u << index;
    }
    return mask;
}

int tcl_al_cdbg_cmd(ClientData, Tcl_Interp* interp, int argc, Tcl_Obj* const argv[]) {
    call parsed = {interp};
    const option* const chosen = parse(shell::arguments(argc, argv), parsed);
    if (!chosen) return TCL_ERROR;

    return debug::on_chip(interp, [&] {
        cdbg_interp = interp;
        cdbg_in_vaux = runs_on_auxiliary_power();
        return chosen->run(parsed);
    });
}
