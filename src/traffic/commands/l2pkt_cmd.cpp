// The command l2pkt: makes packets, sends and receives them, and examines them.
#include "device/current.h"
#include "shell/print.h"
#include "shell/util.h"
#include "traffic/commands/commands.h"
#include "traffic/commands/l2pkt.h"
#include "traffic/frames/checker.h"
#include "traffic/frames/generator.h"

namespace {

using namespace traffic;
using shell::answer_number;
using shell::args;

constexpr char expecting_packet[] = "Expecting an l2pkt object";

int fail_with_minus_one(Tcl_Interp* interp) {
    answer_number(interp, -1);
    return TCL_ERROR;
}

// Lets an option fail, and adds TEXT to the Tcl variable errorInfo. Some options report a wrong argument only there.
int fail_in_error_info(Tcl_Interp* interp, const char* text) {
    const std::string result = Tcl_GetStringResult(interp);
    Tcl_ResetResult(interp);
    Tcl_AddErrorInfo(interp, text);
    return shell::fail(interp, result);
}

l2_spec_t* spec_or_say(Tcl_Obj* word) {
    if (!spec_in(word)) say("Argument is not an L2Spec object.\n");
    return spec_in(word);
}

const l2_packet_t* record_or_say(Tcl_Interp* interp, Tcl_Obj* word) {
    if (!packet_in(word)) say("Argument is not an L2Pkt object.\n");
    return record_in(interp, word);
}

int generate(Tcl_Interp* interp, args words) {
    l2_spec_t* const spec = spec_or_say(words[0]);
    if (!spec) return TCL_ERROR;

    std::vector<packet> run = l2_main_generate_frames(*spec);
    Tcl_Obj* const list = Tcl_NewListObj(static_cast<int>(run.size()), nullptr);
    for (packet& record : run) Tcl_ListObjAppendElement(nullptr, list, tcl_al_new_l2pkt_obj(std::move(record)));
    const int code = words.size() > 1 ? answer_and_set(interp, list, words[1]) : shell::answer(interp, list);
    return run.empty() ? TCL_ERROR : code;
}

int dump(Tcl_Interp* interp, args words) {
    const l2_packet_t* const record = record_in(interp, words[0], l2pkt::wrong_argument);
    if (!record) return TCL_ERROR;

    formats::field_list fields = l2_main_decode_and_dump_pkt(*record);
    l2_main_dump_pkt_attributes(*record, fields);
    return answer_fields(interp, fields, words.size() > 1 ? words[1] : nullptr);
}

// An empty list means that the frame is good. So if a frame can't be checked, the command fails instead.
int check(Tcl_Interp* interp, args words) {
    const l2_spec_t* const spec = spec_or_say(words[0]);
    const l2_packet_t* const record = spec ? record_or_say(interp, words[1]) : nullptr;
    if (!record) return TCL_ERROR;

    const auto differences = l2_main_check_packet(*record, *spec);
    return differences ? answer_fields(interp, *differences) : shell::fail(interp, "The packet can't be checked");
}

int answer_pair(Tcl_Interp* interp, int number, const std::string& text) {
    Tcl_Obj* const pair[] = {Tcl_NewIntObj(number), shell::text(text)};
    return shell::answer(interp, Tcl_NewListObj(2, pair));
}

// Returns the length of what follows the payload: the inner CRC, and in FCoE also the mark of the frame's end.
uint32_t trailer_of(const l2_packet_t& record) {
    if (record.rx.flags & RX_FLAG_FCOE) return formats::header::fcoe_trailer;
    return record.rx.flags & RX_FLAG_ROCE ? formats::header::crc : 0;
}

int check_counting(Tcl_Interp* interp, args words) {
    const l2_packet_t* const record = record_or_say(interp, words[0]);
    if (!record) return TCL_ERROR;

    const uint32_t length = record->length - std::min(record->length, trailer_of(*record));
    uint32_t offset, start, end;
    if (!shell::number(interp, words[1], offset, 0, length) || !shell::number(interp, words[2], start) ||
        !shell::number(interp, words[3], end))
        return TCL_ERROR;

    std::vector<uint8_t> room;
    const formats::bytes data = formats::slice(frame_of(*record, room), offset, length - offset);
    auto expected = static_cast<uint8_t>(start);
    for (size_t i = 0; i < data.size(); ++i) {
        if (data[i] != expected)
            return answer_pair(
                interp, -1,
                format("Data comparion failed at 0x%zx;Data got 0x%x, it should be 0x%x)", i, data[i], expected));
        if (++expected >= end && end != 0) expected = static_cast<uint8_t>(start);
    }
    return answer_pair(interp, expected, "passed");
}

int length(Tcl_Interp* interp, args words) {
    const l2_packet_t* const record = words.size() == 1 ? record_in(interp, words[0]) : nullptr;
    return record ? answer_number(interp, record->length) : fail_with_minus_one(interp);
}

int byte_at(Tcl_Interp* interp, args words) {
    const l2_packet_t* const record = words.size() == 2 ? record_in(interp, words[0]) : nullptr;
    uint32_t index;
    const uint8_t* const byte =
        record && shell::number(nullptr, words[1], index) ? l2_main_get_byte(*record, index) : nullptr;
    return byte ? shell::answer(interp, format("0x%02x", *byte)) : fail_with_minus_one(interp);
}

int compare(Tcl_Interp* interp, args words) {
    return record_in(interp, words[0]) && record_in(interp, words[1]) ? shell::fail(interp, "Not implemented")
                                                                      : TCL_ERROR;
}

int check_crc(Tcl_Interp* interp, args words) {
    const l2_packet_t* const record = record_in(interp, words[0]);
    if (!record) return fail_in_error_info(interp, expecting_packet);

    const std::optional<l2_crc_t> crc = l2_main_check_crc(*record);
    if (!crc) return shell::answer(interp, "N/A");
    return crc->stored == crc->computed ? shell::answer(interp, "OK")
                                        : shell::answer(interp, shell::hex(crc->computed));
}

const char* read_mac(std::string_view text, std::array<uint8_t, 6>& mac) {
    size_t count = 0;
    for (size_t start = 0; start <= text.size(); ++count) {
        if (count == mac.size()) return "Given mac address has more than 6 bytes";

        const size_t end = std::min(text.find(':', start), text.size());
        int byte;
        const std::string digits = "0x" + std::string(text.substr(start, end - start));
        if (Tcl_GetInt(nullptr, digits.c_str(), &byte) != TCL_OK || byte < 0 || byte > 0xFF)
            return "Given mac address has a wrong byte";
        mac[count] = static_cast<uint8_t>(byte);
        start = end + 1;
    }
    return count < mac.size() ? "Given mac address has less than 5 bytes" : nullptr;
}

int magic(Tcl_Interp* interp, args words) {
    constexpr uint32_t least_length = 116;

    std::array<uint8_t, 6> mac;
    if (const char* const refusal = read_mac(shell::view(words[0]), mac)) return shell::fail(interp, refusal);
    uint32_t offset = 0;
    if (words.size() > 1 && !shell::number(nullptr, words[1], offset, 0, longest_frame - least_length))
        return shell::fail(interp, "Can't read the offset of the magic sequence");

    const packet record = l2_main_genmagic(mac, offset);
    return record ? shell::answer(interp, tcl_al_new_l2pkt_obj(record))
                  : shell::fail(interp, "No memory for the packet");
}

using received = decltype(l2_packet_t::rx);

template <auto received::*field> int tell_received(Tcl_Interp* interp, args words) {
    const l2_packet_t* const record = record_in(interp, words[0]);
    if (!record) return TCL_ERROR;
    return record->is_received() ? shell::answer(interp, shell::hex(record->rx.*field))
                                 : shell::fail(interp, "Not a received packet");
}

int hash(Tcl_Interp* interp, args words) {
    if (shell::view(words[0]) == "value") return tell_received<&received::hash>(interp, words.subspan(1));
    if (shell::view(words[0]) == "type") return tell_received<&received::hash_type>(interp, words.subspan(1));
    return shell::fail(interp, "Only support value or type\nEx. l2pkt hash value <obj>\n");
}

int is_rpc(Tcl_Interp* interp, args words) {
    const l2_packet_t* const record = record_in(interp, words[0]);
    if (!record) return fail_in_error_info(interp, expecting_packet);
    return answer_number(interp, record->pipe == l2pkt::dg_lmdev_get_rpc_chain_idx());
}

int is_sent(Tcl_Interp* interp, args words) {
    args items;
    const bool has_items = l2pkt::items_of(words[0], items) && !items.empty();
    const l2_packet_t* const record = record_in(interp, has_items ? items.back() : words[0]);
    if (!record) return fail_in_error_info(interp, "Argument not an packet/packet_list object");
    return record->is_received() ? fail_in_error_info(interp, "Not an Tx packet")
                                 : answer_number(interp, record->tx.status);
}

// Returns the address of the packet's first byte, or 0 if there is none. The options phys_addr and virt_addr return the
// same.
int address(Tcl_Interp* interp, args words) {
    const l2_packet_t* const record = record_in(interp, words[0]);
    const uint8_t* const first = record ? l2_main_get_byte(*record, 0) : nullptr;
    return shell::answer(interp, build_u64_hex_list(first ? traffic::address_of(*record, first) : 0));
}

constexpr char packets[] = "pktList/pktObj", repeated[] = "pktList/pktObj [iterations]";

// clang-format off
constexpr shell::option options[] = {
    {"gen",           generate,                              1, 2, "specObj [pktList]"},
    {"dump",          dump,                                  1, 2, "pktObj [arrayName]"},
    {"check",         check,                                 2, 2, "SpecObj pktObj"},
    {"incrpat_check", check_counting,                        4, 4, "pktObj"},
    {"send",          l2pkt::send,                           1, 2, repeated},
    {"split",         l2pkt::split,                          1, 2, "pktList/pktObj [lengthList]"},
    {"length",        length},
    {"index",         byte_at},
    {"receive",       l2pkt::receive,                        0, 2, "[-discard] [pktToReceive]"},
    {"compare",       compare,                               2, 2, "pktObj1 pktObj2"},
    {"loopback",      l2pkt::loopback},
    {"post",          l2pkt::post,                           1, 2, repeated},
    {"crcchk",        check_crc,                             1, 1, "pktObj"},
    {"modify",        l2pkt::modify,                         2, 2, "pktObj [pattern list]"},
    {"magic",         magic,                                 1, 2, "mac_addr [offset]"},
    {"lso",           l2pkt::segment,                        2, 4, "pktList/pktObj mss [tcpOptWordCnt]"},
    {"hash",          hash,                                  2, 2, "pktObj"},
    {"rpc",           l2pkt::to_rpc,                         1, 1, packets},
    {"isrpc",         is_rpc,                                1, 1, "pktObj"},
    {"istx",          is_sent,                               1, 1, packets},
    {"phys_addr",     address,                               1, 1, "pktObj"},
    {"virt_addr",     address,                               1, 1, "pktObj"},
    {"free",          l2pkt::release,                        1, 1, packets},
    {"torix",         l2pkt::mark_stacked,                   2, 2, "pktList/pktObj torix_hdr_len"},
    {"err_sts",       tell_received<&received::err_sts>,     1, 1, "pktObj"},
    {"rx_ring",       tell_received<&received::ring>,        1, 1, "pktObj"},
    {"agg_num",       tell_received<&received::agg_num>,     1, 1, "pktObj"},
    {"hds_hdr",       tell_received<&received::hds_hdr_len>, 1, 1, "pktObj"},
    {"setpush",       l2pkt::set_push,                       2, 2, "pktObj <1-15>"},
    {},
};
// clang-format on

bool needs_device(const shell::option& chosen) {
    return chosen.run == l2pkt::send || chosen.run == l2pkt::post || chosen.run == l2pkt::receive ||
           chosen.run == l2pkt::loopback;
}

}

int tcl_al_l2pkt_cmd(ClientData, Tcl_Interp* interp, int argc, Tcl_Obj* const argv[]) {
    constexpr char expected[] = "option=(gen|dump|check|incrpat_check|send|split|receive|loopback|crcchk|modify|magic|"
                                "lso|hash|rpc|poll|agg_num|hds_hdr|setpush) arg...";

    const args command(argv, argv + argc);
    const shell::option* const found = find_option(interp, command, options, expected);
    if (!found || (needs_device(*found) && !cmd_has_full_access(interp))) return TCL_ERROR;

    shell::option chosen = *found;
    if (chosen.run == l2pkt::post && shell::view(argv[1]) != "post")
        chosen.run = l2pkt::send; // an abbreviation of "post" does the same as "send"
    return run_option(interp, command, chosen);
}
