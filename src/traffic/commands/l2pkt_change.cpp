// The options of l2pkt that change packets.
#include "shell/print.h"
#include "traffic/commands/l2pkt.h"
#include <functional>

namespace traffic::l2pkt {

namespace {

using shell::args;

constexpr char neither[] = "Argument is neither a packet or a list of packets\n";
constexpr char skipping[] = "Skipping a non-l2pkt object\n";

// Changes a packet. Returns null, or an error message.
using change = std::function<const char*(packet& record)>;

// Deletes the texts that Tcl keeps for a changed packet and its list. The text of a packet contains the addresses of
// its fragments, and the text of a list contains those of its packets.
void forget_texts(Tcl_Obj* word, Tcl_Obj* item) {
    Tcl_InvalidateStringRep(item);
    Tcl_InvalidateStringRep(word);
}

// Applies a change to each packet. If a packet can't be changed, the others still are, and the command fails at the
// end.
int change_each(Tcl_Interp* interp, Tcl_Obj* const& word, const change& apply) {
    args items;
    if (!items_of(word, items)) return shell::fail(interp, neither);

    std::string remarks;
    int code = TCL_OK;
    for (Tcl_Obj* const item : items) {
        packet* const record = packet_in(item);
        if (!record) {
            remarks += skipping;
        } else if (const char* const refusal = *record ? apply(*record) : "Null L2pkt structure\n") {
            remarks += refusal;
            code = TCL_ERROR;
        } else {
            forget_texts(word, item);
        }
    }
    shell::answer(interp, remarks);
    return code;
}

bool fragment(packet& record, bool contiguous) {
    const packet successor = l2_main_fragment_frame(record, contiguous);
    if (successor) record = successor;
    return successor != nullptr;
}

bool read_lengths(Tcl_Interp* interp, const list_view& list, std::vector<uint32_t>& lengths) {
    for (Tcl_Obj* const element : list.elements()) {
        if (!shell::number(interp, element, lengths.emplace_back(), 0, UINT32_MAX)) return false;
    }
    return list.ok();
}

const char* prepare_push(packet& record, uint32_t pieces) {
    const std::vector<uint32_t> lengths(pieces, (record->length + pieces - 1) / pieces);
    if (!l2_main_set_bd_lengths(*record, lengths)) return "Error in distributing lengths";
    if (!fragment(record, true)) return "Error in fragmenting a pkt";
    return l2_main_set_push(*record) ? nullptr : "Not Tx pkt, pkt >512B, or buffer not contiguous.";
}

const char* write_byte(const l2_packet_t& record, Tcl_Obj* element) {
    const list_view pair(element);
    if (pair.elements().size() != 2) return "one element in given pattern is not in pair";

    uint32_t index, value;
    if (!shell::number(nullptr, pair.elements()[0], index)) return "Can't read the pattern";
    uint8_t* const byte = l2_main_get_byte(record, index);
    if (!byte) return "One element in given pattern is beyond the given pkt size";
    if (!shell::number(nullptr, pair.elements()[1], value, 0, 0xFF))
        return "one element in the pattern gives a wrong hex as byte content";

    *byte = static_cast<uint8_t>(value);
    return nullptr;
}

}

bool items_of(Tcl_Obj* const& word, args& items) {
    items = {&word, 1};
    return is_list_object(word) ? shell::elements(nullptr, word, items) : packet_in(word) != nullptr;
}

int split(Tcl_Interp* interp, args words) {
    std::vector<uint32_t> lengths;
    const bool with_lengths = words.size() > 1 && read_lengths(interp, list_view(words[1]), lengths);
    if (words.size() > 1 && !with_lengths) {
        // If the argument is a single word that isn't a number, it is ignored with a message. If one of several numbers
        // is wrong, the command fails.
        if (is_list_object(words[1]) || lengths.size() > 1) return TCL_ERROR;
        shell::complain("Argument #2 is not a list, ignored\n");
    }
    return change_each(interp, words[0], [&](packet& record) -> const char* {
        if (with_lengths && !l2_main_set_bd_lengths(*record, lengths)) return "Error in distributing lengths\n";
        return fragment(record, false) ? nullptr : "Error in fragmenting a pkt\n";
    });
}

int set_push(Tcl_Interp* interp, args words) {
    uint32_t pieces;
    if (!shell::number(nullptr, words[1], pieces, 1, 15))
        return shell::fail(interp, "2nd arg must be between 1 and 15, inclusive");

    args items;
    if (!items_of(words[0], items)) return shell::fail(interp, neither);
    for (Tcl_Obj* const item : items) {
        if (!record_in(interp, item)) return TCL_ERROR;

        forget_texts(words[0], item);
        if (const char* const refusal = prepare_push(*packet_in(item), pieces)) return shell::fail(interp, refusal);
    }
    return TCL_OK;
}

int segment(Tcl_Interp* interp, args words) {
    uint32_t numbers[3] = {};
    for (size_t i = 1; i < words.size(); ++i) {
        if (!shell::number(nullptr, words[i], numbers[i - 1]))
            return shell::fail(interp, "Error extracting mss value.\n");
    }
    const auto mss = static_cast<uint16_t>(numbers[0]);
    const auto option_words = static_cast<uint8_t>(numbers[1]);
    return change_each(interp, words[0], [&](packet& record) {
        return l2_main_set_lso(*record, mss, option_words, numbers[2] != 0) ? nullptr : "Error in enabling LSO\n";
    });
}

int mark_stacked(Tcl_Interp* interp, args words) {
    uint32_t length;
    if (!shell::number(nullptr, words[1], length))
        return shell::fail(interp, "Error extracting TORIX header length value.\n");
    if (length != torix_length && length != torix2_length)
        return shell::fail(interp, "TORIX header length expected values are 12 or 16.\n");

    return change_each(interp, words[0], [&](packet& record) {
        return l2_main_set_rx_torix_flag(*record, length) ? nullptr : "Error in setting rx TORIX flag\n";
    });
}

// If there is no ring for RPC packets, the command fails at the first packet.
int to_rpc(Tcl_Interp* interp, args words) {
    const std::optional<uint32_t> chain = dg_lmdev_get_rpc_chain_idx();
    if (args items; !chain && items_of(words[0], items)) {
        std::string remarks;
        for (Tcl_Obj* const item : items) {
            if (packet_in(item)) return shell::fail(interp, remarks + "Failed to use dg_lmdev_get_rpc_chain_idx");
            remarks += skipping;
        }
    }
    return change_each(interp, words[0], [&](packet& record) {
        return l2_main_set_pipe(*record, *chain) ? nullptr : "Error in enabling RPC\n";
    });
}

int modify(Tcl_Interp* interp, args words) {
    const l2_packet_t* const record = record_in(interp, words[0], wrong_argument);
    if (!record) return TCL_ERROR;

    const list_view pattern(words[1]);
    const bool is_one_word =
        !is_list_object(words[1]) && shell::view(words[1]).find_first_of(" \t\n") == std::string_view::npos;
    if (is_one_word || spec_in(words[1]) || packet_in(words[1]))
        return shell::fail(interp, "Given pattern is not in list format");
    if (!pattern.ok()) return shell::fail(interp, "Cannot read the given pattern");

    for (Tcl_Obj* const element : pattern.elements()) {
        if (const char* const refusal = write_byte(*record, element)) return shell::fail(interp, refusal);
    }
    return TCL_OK;
}

int release(Tcl_Interp*, args words) {
    args items;
    if (!items_of(words[0], items)) {
        say(no_packets);
        return TCL_ERROR;
    }
    for (size_t i = 0; i < items.size(); ++i) {
        if (packet* const record = packet_in(items[i])) {
            l2_main_free_packet(*record);
        } else {
            say(skipped_item, i);
        }
    }
    return TCL_OK;
}

}
