// The options of l2pkt that use the selected device.
#include "chip/instance/rings.h"
#include "device/access.h"
#include "device/device.h"
#include "shell/print.h"
#include "traffic/commands/l2pkt.h"
#include "traffic/proto.h"
#include "traffic/service.h"

using shell::args;
using traffic::packet;

namespace {

int dg_send_packet(std::span<const packet> records) {
    constexpr int no_device = -1, invalid = -4, pending = -5;

    lm_device* const device = device::selected();
    if (!device) return no_device;
    if (records.empty()) {
        say("Number of packets must be more that 0\n");
        return invalid;
    }
    for (const packet& record : records) {
        const int status = um_proto_send(*device, record);
        if (status != 0 && status != pending) return status;
    }
    return 0;
}

int dg_post_packet(std::span<const packet> records) {
    const int status = dg_send_packet(records);
    if (status != 0) say("dg_send_packet failure at psot_packet\n");
    return status;
}

// Takes a received packet. Returns a copy of the packet if KEEP is true, otherwise the frame's length. Returns null if
// no packet has come.
Tcl_Obj* dg_receive_packet(bool keep) {
    lm_device* const device = device::selected();
    const packet record = device ? um_proto_receive(*device) : nullptr;
    if (!record) return nullptr;

    Tcl_Obj* const result =
        keep ? tcl_al_new_l2pkt_obj(l2_main_duplicate_packet(*record)) : Tcl_NewWideIntObj(record->length);
    um_proto_return_packet(*device, *record);
    return result;
}

// Selects the transmit ring that the Tcl array ::current names, or the first ring if the array names none.
void choose_current_ring(Tcl_Interp* interp) {
    if (!device::selected()) return;

    uint32_t ring = 0;
    if (Tcl_Obj* const number = Tcl_GetVar2Ex(interp, "current", "TX_RING_ID", TCL_GLOBAL_ONLY))
        shell::number(nullptr, number, ring);
    const char* const type = Tcl_GetVar2(interp, "current", "TX_RING_TYPE", TCL_GLOBAL_ONLY);
    lm_hwrm_set_tx_ring_type(type ? type : "FIX", ring);
}

// Collects the packets to send. A received packet is copied, and the copy is sent.
bool collect(Tcl_Interp* interp, Tcl_Obj* const& word, std::vector<packet>& records) {
    using namespace traffic;
    constexpr uint32_t longest_unsegmented = 9216;

    args items;
    if (!l2pkt::items_of(word, items)) {
        say(l2pkt::no_packets);
        return false;
    }
    records.reserve(items.size());
    for (size_t i = 0; i < items.size(); ++i) {
        if (!packet_in(items[i])) {
            say(l2pkt::skipped_item, i);
            continue;
        }
        const l2_packet_t* const record = record_in(interp, items[i]);
        if (!record) return false;

        records.push_back(record->is_received() ? l2_main_convert_rx_to_tx(*record) : *packet_in(items[i]));
        const bool too_long =
            items[i] != word && record->length > longest_unsegmented && !(record->tx.flags & TX_FLAG_TCP_LSO);
        if (too_long || !records.back()) {
            shell::fail(interp,
                        too_long ? "Frame too large, need LSO." : "No memory for a copy of the received packet");
            return false;
        }
    }
    return true;
}

int transfer(Tcl_Interp* interp, args words, int (*hand_over)(std::span<const packet>)) {
    int iterations = 1;
    if (words.size() > 1 && Tcl_GetIntFromObj(interp, words[1], &iterations) != TCL_OK) {
        Tcl_AppendResult(interp, "Can't get the number of itterations.", nullptr);
        return TCL_ERROR;
    }
    choose_current_ring(interp);

    std::vector<packet> records;
    if (iterations > 0 && !collect(interp, words[0], records)) return TCL_ERROR;
    for (int i = 0; i < iterations; ++i) {
        if (const int status = hand_over(records)) {
            say("Error on dg_send_packet() return toe_status %d\n", status);
            return TCL_ERROR;
        }
    }
    return device::answers() ? TCL_OK : shell::fail(interp, "The adapter doesn't answer");
}

}

namespace traffic::l2pkt {

int send(Tcl_Interp* interp, args words) { return transfer(interp, words, dg_post_packet); }

int post(Tcl_Interp* interp, args words) { return transfer(interp, words, dg_send_packet); }

int receive(Tcl_Interp* interp, args words) {
    const bool discard = !words.empty() && shell::view(words[0]) == "-discard";
    if (discard) words = words.subspan(1);

    int count = 1;
    if (words.size() > 1 || (words.size() == 1 && Tcl_GetIntFromObj(nullptr, words[0], &count) != TCL_OK)) {
        if (!discard) return shell::fail_args(interp, "l2pkt receive [-discard] [pktToReceive]");
        say("expected pktToReceive as a number\n");
        return TCL_ERROR;
    }

    Tcl_Obj* const list = Tcl_NewListObj(0, nullptr);
    for (int i = 0; i < count; ++i) {
        Tcl_Obj* const received = dg_receive_packet(!discard);
        if (!received) break;
        Tcl_ListObjAppendElement(nullptr, list, received);
    }
    return shell::answer(interp, list);
}

// The argument "enable" has no effect, because the packet protocol is on whenever the driver is running.
int loopback(Tcl_Interp* interp, args words) {
    const std::string selected = shell::get(interp, "::current", "DEV");
    lm_device* const device = device::selected();
    if (selected.empty() || selected == "0" || !device) {
        say("No device is currently selected! Select one first.\n");
        return TCL_ERROR;
    }
    const bool polled = std::ranges::any_of(words, [](Tcl_Obj* word) { return shell::view(word) == "poll"; });
    um_intr_enable(*device, !polled);
    if (polled) um_poll(*device);
    return TCL_OK;
}

}
