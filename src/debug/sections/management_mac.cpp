// `cdbg mgmtmac`: shows and changes the debug flags and counters of the management MACs, which only the firmware uses.
#include "debug/anchors.h"
#include "debug/commands/watchpoints.h"
#include "debug/sections/sections.h"
#include "debug/structures/printer.h"
#include "debug/text.h"
#include "formats/firmware/management.h"
#include "shell/print.h"

namespace {

using namespace firmware;
using debug::every;
using debug::view;
using shell::args;
using shell::refuse;

constexpr int mac_count = 2;

struct mac {
    int id;
    uint32_t address;

    // Returns a copy of the firmware's data on this MAC. It is empty if the data can't be read, or isn't valid.
    std::vector<uint8_t> block() const {
        std::array<uint32_t, mgmt_mac_shmem.size / 4> dwords;
        if (hwrm_dbg_read_direct(address, view::primate, dwords) != 0 || dwords[0] != mgmt_mac_shmem.signature())
            return {};
        const formats::bytes bytes = formats::bytes_of(dwords);
        return {bytes.begin(), bytes.end()};
    }
    bool write(const member& field, std::span<const uint32_t> dwords) const {
        return !block().empty() && hwrm_dbg_write_direct(address + field.offset, view::primate, dwords) == 0;
    }
};

std::optional<std::vector<mac>> find_macs(int wanted) {
    std::array<uint32_t, 4> addresses;
    if (cdbg_mgmtmac_shmem_addrs(addresses) != 0) return {};

    std::vector<mac> found;
    for (int id = 0; id < mac_count; id++)
        if (const uint32_t address = addresses[static_cast<size_t>(id)]; address && (wanted == id || wanted == every))
            found.push_back({id, address});
    return found;
}

std::vector<mac> macs(int wanted) { return find_macs(wanted).value_or(std::vector<mac>()); }

void cdbg_mgmtmac_get_dflag(int wanted) {
    const auto found = find_macs(wanted);
    if (!found) return;

    cdbg_print_title("*", "mgmtmac dflag");
    for (const mac& it : *found) {
        if (const auto block = it.block(); block.empty()) {
            say("mgmtmac%d: failed to get dbg_flags\n", it.id);
        } else {
            say("mgmtmac%d: dbg_flags=%08x\n", it.id, get(block, mgmt_mac_shmem["dbg_flags"]));
        }
    }
}

void cdbg_mgmtmac_set_dflag(int wanted, uint32_t value) {
    constexpr const member& flags = mgmt_mac_shmem["dbg_flags"];
    for (const mac& it : macs(wanted)) {
        if (it.write(flags, {&value, 1}) && debug::has_taken(view::primate, it.address + flags.offset, value)) {
            say("Set mgmtmac%d dbg_flags to 0x%08x\n", it.id, value);
        } else {
            say("Failed to set mgmtmac%d dbg_flags\n", it.id);
        }
    }
}

void cdbg_mgmtmac_print_stats(formats::bytes counters) {
    for (const member& counter : mgmt_mac_stats.members)
        if (counter.shown != form::hole) say("%20s: %16lu\n", counter.name, value_of(bytes_of(counters, counter)));
}

void cdbg_mgmtmac_stats(int wanted) {
    for (const mac& it : macs(wanted)) {
        const auto block = it.block();
        if (block.empty()) {
            say("Failed to get mgmtmac%d stats\n", it.id);
            continue;
        }
        say("\r***** Mgmt MAC%d *****\n", it.id);
        cdbg_mgmtmac_print_stats(bytes_of(block, mgmt_mac_shmem["stats"]));
        say("\n");
    }
}

void cdbg_mgmtmac_clear_stats(int wanted, bool quiet = false) {
    if (!fw_watchpoint_supported()) return say("GRC is not writable, unlock to enable clearing stats\n");

    constexpr std::array<uint32_t, mgmt_mac_stats.size / 4> zeros{};
    for (const mac& it : macs(wanted)) {
        const bool cleared = it.write(mgmt_mac_shmem["stats"], zeros);
        if (!quiet) say(cleared ? "Cleared mgmtmac%d statistics\n" : "Failed to clear mgmtmac%d stats\n", it.id);
    }
}

int help(int, args) {
    say("cdbg mgmtmac [<id>] { dflag <value> | stats [ clear ] }\n #Mgmt MAC commands\n");
    return TCL_OK;
}

int debug_flags(int id, args words) {
    uint32_t value = 0;
    if (!words.empty() && !shell::number(nullptr, words[0], value)) return refuse("Invalid dflag value\n");
    words.empty() ? cdbg_mgmtmac_get_dflag(id) : cdbg_mgmtmac_set_dflag(id, value);
    return TCL_OK;
}

int counters(int id, args words) {
    if (!words.empty() && shell::view(words[0]) != "clear") return refuse("Invalid stats option\n");
    words.empty() ? cdbg_mgmtmac_stats(id) : cdbg_mgmtmac_clear_stats(id);
    return TCL_OK;
}

struct option {
    const char* name;
    int (*run)(int id, args words);
};
constexpr option options[] = {{"help", help}, {"dflag", debug_flags}, {"stats", counters}, {}};

}

void cdbg_mgmtmac_shmem(int id) {
    for (const mac& it : macs(id)) {
        const auto block = it.block();
        if (block.empty()) {
            say("Failed to get mgmtmac%d shmem\n", it.id);
            continue;
        }
        cdbg_print_title("*", format("mgmtmac%d shmem", it.id).c_str());
        debug::print_structure(mgmt_mac_shmem, block, 1);
    }
}

int cdbg_mgmtmac(args words, debug::section_flags) {
    if (!chip_is_primate_family()) return refuse("No mgmtmac on this hardware\n");

    int id = every;
    if (uint32_t given = 0; !words.empty() && shell::number(nullptr, words[0], given)) {
        if (given >= mac_count) return refuse(format("Invalid mac id %d, valid range [0-%d]\n", given, mac_count - 1));
        id = static_cast<int>(given);
        words = words.subspan(1);
    }
    if (words.empty()) {
        cdbg_mgmtmac_shmem(id);
        return TCL_OK;
    }
    const option* const chosen = shell::find_row(nullptr, words[0], options);
    return chosen ? chosen->run(id, words.subspan(1))
                  : refuse(format("Invalid argument %s\n", Tcl_GetString(words[0])));
}
