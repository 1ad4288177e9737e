// Prints the state of the transmit arbiter (TDI), which decides which ring may send next. The arbiter has three stages.
// Rings lead to the nodes of stage S3, these nodes lead to the ports (S2), and the ports lead to the last stage (S1).
// The stages have rate limiters and weighted fair queues.
#include "debug/sections/lines.h"
#include "shell/display.h"

namespace {

using namespace debug;

constexpr uint32_t base = 0x100000, demux_sel = 0x100064, arb_input = 0x101000, cmp_map = 0x108000;
constexpr uint32_t rr_rl_mode = 0x109000, cntl_s2_port0_max_rl = 0x10AD48;
constexpr uint32_t rings = 340, ports = 2;

// The registers through which the tool reads the limiters or the queues of one stage. They have no addresses of their
// own, so the tool selects one entry and one of its fields, and then reads the field.
struct window {
    uint32_t base;
    bool of_queues = false;
};
constexpr window ring_rl = {0x10B400}, s2_rl = {0x10B410}, s3_rl_max = {0x10B430}, s3_rl_min = {0x10B440};
constexpr window s2_wfq = {0x10B420, true}, s3_wfq = {0x10B450, true}, s1_wfq = {0x10B460, true};

// The nodes of stage S3 form groups. All nodes are numbered in one row: the first node of a group follows the last node
// of the group before it. Groups 6 and 7 have no nodes.
struct group {
    uint32_t number, size, inputs, min_rl_mode, max_rl_mode, burst_mode;
};
// clang-format off
constexpr group groups[] = {
    {0, 78,  2, 0x10A000, 0x10A200, 0x10A400},
    {1, 32,  4, 0x10A600, 0x10A700, 0x10A800},
    {2, 16,  8, 0x10A900, 0x10A980, 0x10AA00},
    {3, 16, 16, 0x10AA80, 0x10AAC0, 0x10AB00},
    {4,  1, 16, 0x10AB80, 0x10AC00, 0x10AC80},
    {5,  1, 16, 0x10AD00, 0x10AD08, 0x10AD10},
};
// clang-format on

enum limiter_state : uint32_t { off, active, blocked };

limiter_state state_in(uint32_t mode) { return static_cast<limiter_state>(mode & 3); }

const char* letter_of(uint32_t mode) {
    constexpr const char* letters[] = {".", "A", "X", ""};
    return letters[mode & 3];
}

// Writes INDEX and CONTROL to the two registers at FIRST. Returns the 64-bit value that the next two registers then
// show.
uint64_t cdbg_read_window(uint32_t first, uint32_t index, uint32_t control) {
    store(view::host, first, index);
    store(view::host, first + 4, control);
    return fetch_as<uint64_t>(view::host, first + 8);
}

void cdbg_tdi_show_entry(const std::string& label, window from, uint32_t index) {
    enum field : uint32_t { credit, weight, enable, preset = 4, most, usage };

    std::string text = label;
    uint64_t share = 0;
    try {
        for (const field it : {credit, weight, enable, preset, most, usage}) {
            if (it == usage && from.of_queues) break;

            const uint64_t value = cdbg_read_window(from.base, index, it);
            text += fill(it == usage ? "%x.%x " : "%x.%08x ", {value >> 32, value});
            if (it == weight) share = value;
        }
    } catch (const failure&) {
        shell::print(text);
        throw;
    }
    print("%s%d\n", text, share);
}

// Prints the arbiter's control registers. Returns whether two ports are in use.
bool show_control() {
    print("!! for Nb only, need to enhance for ZV, KQ!!\nTx Data Initiator@%08x\n", base);
    const registers r(view::host, base, 10);
    print(" cntl0[%08x]@0000|%s\n", r[0], r[0].when(0, "TDI_EN"));
    print(" cntl6[%08x]@001c|RLupperBound:%d\n", r[0x1C], r[0x1C]);
    print(" cntl7[%08x]@0020|RLdefaultCost:%d\n", r[0x20], r[0x20]);
    print(" cntl8[%08x]@0024|RLrefillTmr:%d\n", r[0x24], r[0x24]);
    const reg demux = registers(view::host, demux_sel, 2)[0];
    print(" demux[%08x]@0064|%dport\n", demux, demux[0] + 1);
    return demux[0];
}

std::string mapping_items(const dwords& targets) {
    std::string text;
    for (uint32_t ring = 0, items = 0; ring < rings; ++ring)
        if (ring == 0 || targets[ring]) text += fill("[%3d:%3d]%s", {ring, targets[ring], ++items % 8 ? "" : "\n"});
    return text;
}

void show_mapping(const char* target, uint32_t address, bool verbose) {
    print("\nTxRing->%s mapping@%08x\n", target, address);
    const dwords targets = fetch(view::host, address, rings);
    print("%s\n", verbose ? disp_32bit_array(targets, 0) : mapping_items(targets));
}

// The functions below print the short form of the listing, with a line for each limiter that is on.

void list_limiter(const std::string& name, uint32_t mode, window from, uint32_t index) {
    if (state_in(mode) == active) cdbg_tdi_show_entry(name + " ", from, index);
    if (state_in(mode) == blocked) print("%sX\n", name);
}

void list_node_limiters(const char* title, uint32_t group::*modes, window from) {
    print("%s \n", title);
    for (uint32_t node = 0; const group& g : groups) {
        for (uint32_t i = 0; const uint32_t mode : fetch(view::host, g.*modes, g.size)) {
            list_limiter(format("%03u(g%u.%02u)", node, g.number, i++), mode, from, node);
            ++node;
        }
    }
    print("\n");
}

void list_limiters() {
    print("TRmax[340] \n");
    for (uint32_t ring = 0; const uint32_t mode : fetch(view::host, rr_rl_mode, rings)) {
        list_limiter(format(state_in(mode) == active ? "%03u" : "%u", ring), mode, ring_rl, ring);
        ++ring;
    }
    print("\n");
    list_node_limiters("S3min[144]", &group::min_rl_mode, s3_rl_min);
    list_node_limiters("S3max[144]", &group::max_rl_mode, s3_rl_max);

    print("S3burst[144] ");
    for (const group& g : groups) {
        const dwords modes = fetch(view::host, g.burst_mode, g.size);
        for (uint32_t i = 0; i < g.size; ++i)
            if (modes[i] & 1) print("g%d.%d ", g.number, i);
    }
    print("\n\nS2max[2] \n");
    const dwords modes = fetch(view::host, cntl_s2_port0_max_rl, ports);
    for (uint32_t port = 0; port < ports; ++port) list_limiter(format("p%u", port), modes[port], s2_rl, port);
    print("\n");
}

// The functions below print the long form of the listing: first a letter for each limiter, then all entries.

std::string letters(std::span<const uint32_t> modes, uint32_t mask = 3) {
    std::string text;
    for (size_t i = 0; i < modes.size(); ++i) text.append(i % 8 ? "" : " ").append(letter_of(modes[i] & mask));
    return text;
}

void map_nodes(const char* title, uint32_t group::*modes, uint32_t mask = 3) {
    print("%s ", title);
    for (const group& g : groups)
        print("\n    g%d[%02d]|%s", g.number, g.size, letters(fetch(view::host, g.*modes, g.size), mask));
    print("\n");
}

void map_limiters() {
    print("TRmax[340] ");
    const dwords of_rings = fetch(view::host, rr_rl_mode, rings);
    for (uint32_t first = 0; first < rings; first += 64)
        print("\n    %03d|%s", first, letters(std::span(of_rings).subspan(first, std::min(64u, rings - first))));
    print("\n");
    map_nodes("S3min[144]", &group::min_rl_mode);
    map_nodes("S3max[144]", &group::max_rl_mode);
    map_nodes("S3burst[144]", &group::burst_mode, 1);

    print("S2max[2] ");
    const dwords of_ports = fetch(view::host, cntl_s2_port0_max_rl, ports);
    print(" p0%s p1%s\n", letter_of(of_ports[0]), letter_of(of_ports[1]));
}

using labels = std::vector<std::string>; // one for each entry behind a window

labels numbered(const char* label, uint32_t count) {
    labels all;
    while (all.size() < count) all.push_back(fill(label, {all.size()}));
    return all;
}

labels of_nodes() {
    labels all;
    for (const group& g : groups)
        for (uint32_t i = 0; i < g.size; ++i) all.push_back(fill("   %03d(%d.%02d)", {all.size(), g.number, i}));
    return all;
}

labels of_node_inputs() {
    labels all;
    for (const group& g : groups) {
        for (uint32_t i = 0; i < g.size * g.inputs; ++i)
            all.push_back(fill("%03d(%d.%02d.%02d)", {all.size(), g.number, i / g.inputs, i % g.inputs}));
    }
    return all;
}

// Returns the port to which a node of stage S3 leads. Group 4 belongs to port 0, and group 5 to port 1. In all other
// groups, the second half of the nodes belongs to port 1 if two ports are in use. All other nodes belong to port 0.
uint32_t port_of(const group& g, uint32_t node, bool two_ports) {
    return g.number >= 4 ? g.number - 4 : two_ports && node >= g.size / 2;
}

labels of_port_inputs(bool two_ports) {
    labels all;
    for (uint32_t port = 0; port < ports; ++port) {
        for (const group& g : groups) {
            for (uint32_t i = 0; i < g.size; ++i) {
                if (port_of(g, i, two_ports) == port)
                    all.push_back(fill("%03d(%d.%02d p%d)", {all.size(), g.number, i, port}));
            }
        }
    }
    return all;
}

void show_entries(const char* title, const char* numbering, window from, const labels& rows) {
    print("%s: credit     weight     enable     default    max%s\n", title, from.of_queues ? "" : "        usage");
    print("%s: ---------- ---------- ---------- ---------- ----------%s\n", numbering,
          from.of_queues ? "" : " ----------");
    for (uint32_t index = 0; index < rows.size(); ++index) cdbg_tdi_show_entry(rows[index] + ": ", from, index);
    print("\n");
}

void show_all_entries(bool two_ports) {
    show_entries("      RLmax ", "      TxRing", ring_rl, numbered("         %03d", rings));
    show_entries("   S3RLmin  ", "    # /g.i  ", s3_rl_min, of_nodes());
    show_entries("   S3RLmax  ", "    # /g.i  ", s3_rl_max, of_nodes());
    show_entries("   s3wfq    ", " # /g.i.n   ", s3_wfq, of_node_inputs());
    show_entries("   S2RLmax  ", "    port#   ", s2_rl, numbered("    %d       ", ports));
    show_entries("   s2wfq    ", " # /g.i p#  ", s2_wfq, of_port_inputs(two_ports));
    show_entries("   s1wfq    ", "    port#   ", s1_wfq, numbered("    %d       ", ports));
}

}

void cdbg_show_tdi(section_flags flags) {
    const bool two_ports = show_control();
    show_mapping("S3 arb in", arb_input, flags.verbose);
    show_mapping("CmpRing", cmp_map, flags.verbose);
    print("\nRate Limiters   .)off,A)ctive,X)block\n");
    if (flags.verbose) {
        map_limiters();
        show_all_entries(two_ports);
    } else {
        list_limiters();
    }
    print("\n");
}
