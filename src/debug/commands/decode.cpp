// `rodod decode` and `primate decode`: find the firmware's structures, starting from its header, and print them member
// by member.
#include "chip/addresses.h"
#include "debug/commands/rodod.h"
#include "debug/memory/access.h"
#include "debug/structures/printer.h"
#include "debug/text.h"
#include "formats/firmware/anchors.h"
#include "formats/firmware/device.h"
#include "formats/firmware/header.h"
#include "formats/firmware/hosts.h"
#include "formats/firmware/management.h"
#include "formats/firmware/objects.h"
#include "formats/firmware/tasks.h"
#include "shell/print.h"

namespace {

using namespace firmware;
using debug::print_structure;
using debug::rodod::fetch;
using debug::rodod::fetch_as;
using debug::rodod::fetch_bytes;
using shell::args;

constexpr uint32_t vf_count = 128;

bool show(const layout& type, uint32_t address, int depth) {
    return print_structure(type, fetch_bytes(address, type.size), depth);
}

uint32_t header_address() { return fetch(rodod_anchor) + rodod_shmem_view_offset(); }

uint32_t device_address() {
    return fetch(header_address() + cfw_shmem["bc_global_data_offset"].offset) + rodod_shmem_view_offset();
}

// Returns the address to which a pointer in the firmware's header leads, or 0 if the pointer is null.
uint32_t pointed(formats::bytes header, const member& pointer) {
    const uint32_t address = get(header, pointer);
    return address ? address + rodod_shmem_view_offset() : 0;
}

void show_health(formats::bytes header) {
    constexpr uint32_t fast_boot = 1 << 5, most_tenths_between_beats = 20;

    if (debug::fetch(debug::view::host, control_register) & control_halt) {
        say("Rodod Halted!!! ");
    } else if (debug::fetch(debug::view::host, firmware::state_register) & fast_boot) {
        say("Rodod running in fastboot mode!!! ");
    }
    const uint32_t now = debug::rodod::now(), heartbeat = get(header, cfw_shmem["fw_heartbeat"]);
    say("Last Rodod reset: %s\n", rodod_fmt_uptime(now, get(header, cfw_shmem["last_rodod_rst"])).c_str());
    if (now - heartbeat > most_tenths_between_beats)
        say("Rodod FW has stopped %s!!!!\n", rodod_fmt_uptime(now, heartbeat).c_str());
}

void show_size_difference(uint32_t size) {
    if (size > cfw_shmem.size)
        say("RODOD contains %d bytes more shmem info\nUpgrade tdwxmt to newer version decode unused fields\n",
            size - cfw_shmem.size);
    if (size < cfw_shmem.size) say("tdwxmt expects %d bytes in shmem\n", cfw_shmem.size - size);
}

void show_unknown_members(uint32_t header, uint32_t size) {
    constexpr uint32_t most_shown = 16 * 4;
    for (uint32_t offset = cfw_shmem.size; offset + 4 <= std::min(size, cfw_shmem.size + most_shown); offset += 4)
        say("unused(0x%x)] = 0x%08x\n", offset, fetch(header + offset));
}

void show_running_task(uint32_t place) {
    constexpr int without_holes = 99;
    if (const uint32_t task = place ? fetch(place) : 0) show(nu_tcb, task, without_holes);
}

void follow_ring(nu_ring ring) {
    constexpr uint32_t most_followed = 19;
    if (ring.count < 1 || ring.count > most_followed || !ring.first) return;

    uint32_t node = ring.first;
    for (uint32_t step = 0; step < ring.count && node; step++) {
        node = fetch(node + cs_node["next"].offset);
        say("->%x", node);
    }
    if (node != ring.first) say("->corrupted linked list");
}

// Prints the lists of the firmware's objects, such as its tasks. If DEPTH is 2, only the lists' heads are printed. If
// it is 3, each list's length and the ring of tasks are printed too. With any other DEPTH, every ring is printed.
void show_object_lists(uint32_t address, int depth) {
    const auto heads = fetch_bytes(address, nu_list.size);
    print_structure(nu_list, heads, depth - 1);
    if (get(heads, nu_list["signature"]) != nu_list.signature() || depth == 2) return;

    for (const member& list : nu_list.members.subspan(1)) {
        const uint32_t head = get(heads, list);
        if (!head) continue;

        const auto ring = fetch_as<nu_ring>(head);
        say("%s %x cnt = %d\n\t(%x)", list.name, head, ring.count, ring.first);
        if (depth != 3 || &list == &nu_list["task_list"]) follow_ring(ring);
        say("\n");
    }
}

void show_management(uint32_t address, int depth) {
    constexpr const member& ports = mgmt_shmem["port_data"];
    const auto shared = fetch_bytes(address, mgmt_shmem.size);
    print_structure(mgmt_shmem, shared, depth);
    for (uint32_t port = 0; port < ports.holds.count; port++)
        if (const uint32_t record = get(shared, ports, port)) show(mgmt_port_info, record, depth - 1);
}

void rodod_decode_shmem(uint32_t, int depth) {
    constexpr int depth_of_management = 10;

    const uint32_t address = header_address();
    const bool is_protected = fetch(rodod_anchor) == chip::dead_register || fetch(address) == chip::dead_register;
    if (is_protected) throw debug::failure{"Rodod scratchpad not accessible. Check protection"};
    if (fetch(address) != cfw_shmem.signature()) throw debug::failure{"No shmem buffer found in scratch-pad."};

    const auto header = fetch_bytes(address, cfw_shmem.size);
    show_size_difference(get(header, cfw_shmem["size"]));
    show_health(header);
    print_structure(cfw_shmem, header, depth);
    show_unknown_members(address, get(header, cfw_shmem["size"]));
    show_running_task(pointed(header, cfw_shmem["cur_tcb_ptr"]));

    const uint32_t lists = pointed(header, cfw_shmem["nulist_ptr"]),
                   management = pointed(header, cfw_shmem["mgmt_shmem_ptr"]);
    if (lists && depth != 1) show_object_lists(lists, depth);
    if (management && depth > depth_of_management) show_management(management, depth - depth_of_management);
}

// Prints a log of the firmware. The log is a ring of records, and the oldest record is printed first.
void show_log(formats::bytes logs, const char* title, const member& records, const member& next) {
    const uint32_t count = records.holds.count, current = get(logs, next), oldest = current < count ? current : 0;
    say("%s history log <cur: %d>\n", title, current);
    for (uint32_t row = 0; row < count; row++)
        debug::print_row(*records.holds.type, element(logs, records, (oldest + row) % count), row, 0);
}

void rodod_decode_device(uint32_t, int depth) {
    const auto device = fetch_bytes(device_address(), hw_device_info.size);
    print_structure(hw_device_info, device, depth);

    if (const uint32_t address = get(device, hw_device_info["dbg_data"])) {
        const auto logs = fetch_bytes(address, history_logs.size);
        show_log(logs, "Async event", history_logs["events"], history_logs["next_event"]);
        show_log(logs, "Non-fatal err", history_logs["errors"], history_logs["next_error"]);
        show_log(logs, "Nvm write", history_logs["writes"], history_logs["next_write"]);
    }
    const uint32_t functions = get(device, hw_device_info["vf_data"]);
    for (uint32_t vf = 0; functions && depth > 1 && vf < vf_count; vf++)
        if (show(vf_info, functions + vf * vf_info.size, depth - 1)) say("for vf_data[%d]\n", vf);
}

// Checks only that the statistics exist and can be read. It prints no counters, because the tool doesn't know their
// layout here. Use the command `stats` to see them.
void check_statistics(const char* direction, uint32_t pointer, uint32_t size) {
    const uint32_t address = fetch(pointer);
    if (!address) return say("No %s port stats available\n", direction);
    fetch_bytes(address, size); // throws if they can't be read
}

uint32_t port_address(uint32_t port) { return device_address() + hw_device_info["port_data"].at(port); }

void rodod_decode_port_stats(uint32_t port, int) {
    constexpr uint32_t sent_size = 408, received_size = 528;

    const uint32_t record = port_address(port);
    check_statistics("Tx", record + port_info["tx_stats_ptr"].offset, sent_size);
    check_statistics("Rx", record + port_info["rx_stats_ptr"].offset, received_size);
}

void rodod_decode_port(uint32_t port, int depth) {
    constexpr int depth_of_statistics = 1000;
    show(port_info, port_address(port), depth);
    if (depth >= depth_of_statistics) rodod_decode_port_stats(port, depth);
}

void rodod_decode_pf(uint32_t pf, int depth) {
    show(pf_info, device_address() + hw_device_info["pf_data"].at(pf), depth);
}

void rodod_decode_vf(uint32_t vf, int depth) {
    show(vf_info, fetch(device_address() + hw_device_info["vf_data"].offset) + vf * vf_info.size, depth);
}

void rodod_decode_mhb(uint32_t, int depth) {
    if (const uint32_t address = fetch(device_address() + hw_device_info["mhb_data_ptr"].offset))
        show(mhb_device_info, address, depth);
}

void decode_srt(uint32_t, int depth) {
    if (const uint32_t address = debug::fetch(debug::view::primate, srt_anchor))
        print_structure(srt_host_shmem, debug::fetch_bytes(debug::view::primate, address, srt_host_shmem.size), depth);
}

// A kind of structure that `decode` can print. If COUNT isn't 0, the firmware has COUNT structures of this kind, and
// the user gives the number of one. The last argument is the depth, which says how many levels of inner structures are
// printed.
struct subject {
    const char* name;
    void (*decode)(uint32_t index, int depth);
    uint32_t count = 0;
    uint32_t usual_depth = 0;
};

constexpr uint32_t port_count = hw_device_info["port_data"].holds.count;
constexpr subject subjects[] = {
    {"shmem", rodod_decode_shmem, 0, 1},
    {"device", rodod_decode_device},
    {"port", rodod_decode_port, port_count},
    {"pf", rodod_decode_pf, hw_device_info["pf_data"].holds.count},
    {"vf", rodod_decode_vf, vf_count},
    {"stat", rodod_decode_port_stats, port_count},
    {"mhb", rodod_decode_mhb},
    {"srt", decode_srt},
    {},
};

}

int rodod_decode_cmd(Tcl_Interp* interp, args words) {
    const bool has_srt = !debug::is_nimbra() && !debug::is_skarrow();
    const char* const choices =
        has_srt ? "shmem|device|port|pf|vf|stat|mhb|srt <arg...>" : "shmem|device|port|pf|vf|stat|mhb <arg...>";
    if (words.empty()) return shell::fail_args(interp, format("decode option=%s", choices).c_str());

    const subject* const chosen = shell::find_row(nullptr, words[0], subjects);
    if (!chosen || (chosen->decode == decode_srt && !(has_srt && chip_is_primate_family())))
        return shell::refuse(format("Usage: rodod decode %s\n", choices));

    uint32_t index = 0, depth = chosen->usual_depth;
    const size_t depth_word = chosen->count ? 2 : 1;
    if (chosen->count && words.size() > 1 && !shell::number(interp, words[1], index)) return TCL_ERROR;
    if (chosen->count && index >= chosen->count) return TCL_ERROR;
    if (words.size() > depth_word && !shell::number(interp, words[depth_word], depth)) return TCL_ERROR;

    chosen->decode(index, std::max(static_cast<int>(depth), -1)); // a depth far below -1 would overflow
    return TCL_OK;
}
