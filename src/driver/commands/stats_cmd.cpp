// The command `stats`: the counters of flows and of the MACs.
#include "device/access.h"
#include "device/current.h"
#include "device/device.h"
#include "driver/commands/options.h"
#include "driver/commands/statistics.h"
#include "port/statistics.h"
#include "shell/print.h"
#include <algorithm>
#include <cinttypes>

namespace {

using shell::args;

enum group : uint8_t { general, pfc, events, errors = 9, all_groups = 255 };
constexpr uint16_t none = 0xFFFF;

struct mac_counter {
    const char* name;
    uint16_t received, sent;
    uint8_t group;
};

// clang-format off
constexpr mac_counter mac_counters[] = {
    {"64 Byte Frame Counter",                         0,   64, general},
    {"65 to 127 Byte Frame Counter",                  1,   65, general},
    {"128 to 255 Byte Frame Counter",                 2,   66, general},
    {"256 to 511 Byte Frame Counter",                 3,   67, general},
    {"512 to 1023 Byte Frame Counter",                4,   68, general},
    {"1024 to 1518 Byte Frame Counter",               5,   69, general},
    {"1519 to 1522 Byte Good VLAN Frame Counter",     6,   70, general},
    {"1519 to 2047 Byte Frame Counter",               7,   71, general},
    {"2048 to 4095 Byte Frame Counter",               8,   72, general},
    {"4096 to 9216 Byte Frame Counter",               9,   73, general},
    {"9217 to 16383 Byte Frame Counter",             10,   74, general},
    {"frame/packet Counter",                         11,   76, general},
    {"Unicast Frame Counter",                        12,   77, general},
    {"Multicast Frame Counter",                      13,   78, general},
    {"Broadcast Frame Counter",                      14,   79, general},
    {"FCS Error Frame Counter",                      15,   83, errors},
    {"Control Frame Counter",                        16,   84, general},
    {"PAUSE Frame Counter",                          17,   80, general},
    {"PFC (Per-Priority Pause) Frame Counter",       18,   81, pfc},
    {"Unsupported Opcode Frame Counter",             19, none, events},
    {"Unsupported DA for PAUSE/PFC Frame Counter",   20, none, events},
    {"Wrong SA Frame Counter",                       21, none, errors},
    {"Alignment Error Frame Counter",                22, none, errors},
    {"Length Out of Range Frame Counter",            23, none, errors},
    {"Code Error Frame Counter",                     24, none, errors},
    {"False Carrier Counter",                        25, none, errors},
    {"Oversized Frame Counter",                      26,   85, errors},
    {"Jabber Frame Counter",                         27,   82, errors},
    {"MTU Check Error Frame Counter",                28, none, errors},
    {"Matched CRC Frame Counter",                    29, none, general},
    {"Promiscuous Frame Counter",                    30, none, general},
    {"VLAN Tag Frame Counter",                       31,   94, general},
    {"Double VLAN Tag Frame Counter",                32,   95, general},
    {"Truncated Frame Counter due to RXFIFO full",   33, none, events},
    {"Good Packet Counter",                          34,   75, general},
    {"PFC Frame Priority 0 XON to XOFF",             35, none, pfc},
    {"PFC Frame Priority 1 XON to XOFF",             36, none, pfc},
    {"PFC Frame Priority 2 XON to XOFF",             37, none, pfc},
    {"PFC Frame Priority 3 XON to XOFF",             38, none, pfc},
    {"PFC Frame Priority 4 XON to XOFF",             39, none, pfc},
    {"PFC Frame Priority 5 XON to XOFF",             40, none, pfc},
    {"PFC Frame Priority 6 XON to XOFF",             41, none, pfc},
    {"PFC Frame Priority 7 XON to XOFF",             42, none, pfc},
    {"PFC Frame Priority 0",                         43,   98, pfc},
    {"PFC Frame Priority 1",                         44,   99, pfc},
    {"PFC Frame Priority 2",                         45,  100, pfc},
    {"PFC Frame Priority 3",                         46,  101, pfc},
    {"PFC Frame Priority 4",                         47,  102, pfc},
    {"PFC Frame Priority 5",                         48,  103, pfc},
    {"PFC Frame Priority 6",                         49,  104, pfc},
    {"PFC Frame Priority 7",                         50,  105, pfc},
    {"SCH CRC Error",                                51, none, errors},
    {"Undersize Frame Counter",                      52, none, errors},
    {"Fragment Counter",                             53,   92, general},
    {"EEE LPI Event Counter",                        54,  106, events},
    {"EEE LPI Duration Counter",                     55,  107, events},
    {"Physical Type LLFC message counter",           56, none, events},
    {"Logical Type LLFC message Counter",            57,  108, events},
    {"Type LLFC message with CRC error Counter",     58, none, errors},
    {"HCFC message counter",                         59,  109, events},
    {"HCFC message with CRC Error counter",          60, none, errors},
    {"Byte Counter",                                 61,  111, general},
    {"Runt Byte Counter",                            62, none, general},
    {"RUNT Frame Counter",                           63,   96, general},
    {"Single Deferral Frame Counter",              none,   86, errors},
    {"Multiple Deferral Frame Counter",            none,   87, errors},
    {"Single Collision Frame Counter",             none,   88, errors},
    {"Multiple Collision Frame Counter",           none,   89, errors},
    {"Late Collision Frame Counter",               none,   90, errors},
    {"Excessive Collision Frame Counter",          none,   91, errors},
    {"Error (set by system) Counter",              none,   93, errors},
    {"FIFO Underrun Counter",                      none,   97, errors},
};
// clang-format on

constexpr char flow_words[] = "stats enable|disable|get <flow_id>";
constexpr char mac_words[] = "stats mac|mac_clear <port id> <grp_id>";

int collect(Tcl_Interp* interp, bool on) {
    if (!cmd_has_full_access(interp)) return TCL_ERROR;
    if (lm_device* const device = device::selected()) lm_set_stats_enable(*device, on);
    return TCL_OK;
}

int enable(Tcl_Interp* interp, args) { return collect(interp, true); }
int disable(Tcl_Interp* interp, args) { return collect(interp, false); }

bool parse_flow(Tcl_Interp* interp, Tcl_Obj* word, uint32_t& flow) {
    return driver::within(interp, word, flow, 0, chip::most_flows - 1, format("%s <0 - 16383>", Tcl_GetString(word)));
}

std::string long_form(uint32_t flow, const chip::flow_counts& counts) {
    return format("STAT FLOW ID: %d \n\tTX Byte Count: %lu \n\tTX Packet Count: %lu \n\tRX Byte Count: %lu \n\tRX "
                  "Packet Count: %lu \n",
                  flow, counts.tx_bytes, counts.tx_packets, counts.rx_bytes, counts.rx_packets);
}

std::string short_form(uint32_t flow, const chip::flow_counts& counts) {
    return format("{ %d %lu %lu %lu %lu }\n", flow, counts.tx_bytes, counts.tx_packets, counts.rx_bytes,
                  counts.rx_packets);
}

int tcl_al_flow_stat_get(Tcl_Interp* interp, Tcl_Obj* word, decltype(long_form)* form_of_one) {
    const bool all = shell::view(word) == "all";
    uint32_t flow = 0;
    if (!cmd_has_full_access(interp) || (!all && !parse_flow(interp, word, flow))) return TCL_ERROR;

    return driver::apply(interp, "Failed to use dg_stat_get_flow", [&](lm_device& device) {
        const auto& flows = device.stats.flows;
        if (!all)
            return shell::answer(interp,
                                 form_of_one(flow, flows.contains(flow) ? flows.at(flow) : chip::flow_counts{}));

        std::string text;
        for (const auto& [id, counts] : flows) {
            if (counts != chip::flow_counts{}) text += long_form(id, counts);
        }
        return shell::answer(interp, text);
    });
}

int get(Tcl_Interp* interp, args words) { return tcl_al_flow_stat_get(interp, words[0], long_form); }
int get_short(Tcl_Interp* interp, args words) { return tcl_al_flow_stat_get(interp, words[0], short_form); }

int tcl_al_flow_stat_clear(Tcl_Interp* interp, args words) {
    const bool all = shell::view(words[0]) == "all";
    uint32_t flow = 0;
    if (!cmd_has_full_access(interp) || (!all && !parse_flow(interp, words[0], flow))) return TCL_ERROR;

    return driver::change(interp, "Failed to use dg_stat_clear_flow", [&](lm_device& device) {
        std::erase_if(device.stats.flows, [&](const auto& entry) { return all || entry.first == flow; });
    });
}

struct mac_choice {
    uint8_t port, group;
};

bool parse_mac(Tcl_Interp* interp, args words, mac_choice& choice) {
    uint32_t port, group = all_groups;
    if (!shell::number(interp, words[0], port, 0, 255)) return false;
    if (words.size() == 2 && !shell::number(interp, words[1], group, 0, 255)) return false;
    choice = {static_cast<uint8_t>(port), static_cast<uint8_t>(group)};
    return true;
}

int tcl_al_mac_stat(Tcl_Interp* interp, args words) {
    mac_choice choice;
    if (!parse_mac(interp, words, choice)) return TCL_ERROR;

    bool answers = true; // a MAC that hasn't responded once isn't read again, because each read would wait as long
    const auto column = [&](uint16_t counter) {
        uint64_t value = 0;
        if (counter != none && answers) answers = dg_get_mac_stat(choice.port, counter, value) == 0;
        if ((value & mac_counter_bits) == mac_counter_bits) answers = answers && device::answers();
        return counter != none && answers ? format("%12" PRIu64, value & mac_counter_bits) : "         n/a";
    };
    std::string text = "------   MAC    statistics -----------------------     RX    -------   TX\n";
    for (const mac_counter& row : mac_counters) {
        if (choice.group != all_groups && choice.group != row.group) continue;
        const std::string received = column(row.received), sent = column(row.sent);
        text += format("  %-42s: %s  %s%s\n", row.name, received.c_str(), sent.c_str(), row.sent == none ? "  " : "");
    }
    shell::print(text);
    return TCL_OK;
}

// Clears the counters of all groups, whatever group is named.
int clear_mac(Tcl_Interp* interp, args words) {
    mac_choice choice;
    if (!parse_mac(interp, words, choice)) return TCL_ERROR;

    const auto clear = [&](uint16_t counter) {
        return counter == none || dg_clear_mac_stat(choice.port, counter) == 0;
    };
    const auto clear_row = [&](const mac_counter& row) { return clear(row.received) && clear(row.sent); };
    if (std::ranges::all_of(mac_counters, clear_row) && device::answers()) return TCL_OK;
    return shell::fail(interp, format("Failed to clear the MAC counters of port %d", choice.port));
}

// clang-format off
constexpr shell::option options[] = {
    {"enable",    enable,                 0, 0, "stats enable"},
    {"disable",   disable,                0, 0, "stats disable"},
    {"get",       get,                    1, 1, flow_words},
    {"get_s",     get_short,              1, 1, flow_words},
    {"mac",       tcl_al_mac_stat,        1, 2, mac_words},
    {"mac_clear", clear_mac,              1, 2, mac_words},
    {"clear",     tcl_al_flow_stat_clear, 1, 1, "stats clear <flow_id>|all"},
    {},
};
// clang-format on

}

int tcl_al_stats_cmd(ClientData, Tcl_Interp* interp, int argc, Tcl_Obj* const argv[]) {
    return shell::dispatch(interp, shell::arguments(argc, argv), options, flow_words);
}
