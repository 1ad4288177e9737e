// The options of l2pkt that have files of their own. Each gets the words behind its name.
#pragma once
#include "traffic/commands/objects.h"

namespace traffic::l2pkt {

using handler = int(Tcl_Interp* interp, shell::args words);

handler send, post, receive, loopback;                                   // on the current device
handler split, set_push, segment, mark_stacked, to_rpc, modify, release; // change packets

inline constexpr char no_packets[] = "The object is not a packet or a list of packets.\n";
inline constexpr char skipped_item[] = "Item #%zu of the list is not an l2pkt object, skipping.\n";
inline constexpr char wrong_argument[] = "Arg is not an L2pkt object";

// No adapter of this family has a chain for RPC packets.
inline std::optional<uint32_t> dg_lmdev_get_rpc_chain_idx() { return {}; }

// Of a word that is one packet or a list object: its items, packets or not.
bool items_of(Tcl_Obj* const& word, shell::args& items);

}
