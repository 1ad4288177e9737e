// Declares the options of the command l2pkt that are implemented in files of their own. Each function receives the
// arguments that follow the option's name.
#pragma once
#include "traffic/commands/objects.h"

namespace traffic::l2pkt {

using handler = int(Tcl_Interp* interp, shell::args words);

handler send, post, receive, loopback;                                   // these use the selected device
handler split, set_push, segment, mark_stacked, to_rpc, modify, release; // these change packets

inline constexpr char no_packets[] = "The object is not a packet or a list of packets.\n";
inline constexpr char skipped_item[] = "Item #%zu of the list is not an l2pkt object, skipping.\n";
inline constexpr char wrong_argument[] = "Arg is not an L2pkt object";

// Returns nothing, because no adapter of this family has a ring for RPC packets.
inline std::optional<uint32_t> dg_lmdev_get_rpc_chain_idx() { return {}; }

// WORD is a list or a single packet. ITEMS receives the list's items, which may include values that aren't packets, or
// the single packet. Returns false if WORD is neither.
bool items_of(Tcl_Obj* const& word, shell::args& items);

}
