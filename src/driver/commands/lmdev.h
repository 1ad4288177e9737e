// The command `lmdev`: the settings of the selected device's driver. Its options are spread over several files, which
// share this header.
#pragma once
#include "driver/commands/options.h"

Tcl_ObjCmdProc tcl_al_lmdev_cmd;

// Prints the help of one option, or of all options if OPTION is empty.
void tcl_al_lmdev_usage(std::string_view option = {});

namespace driver {

// Prints the help of OPTION, or of all options if OPTION is empty. Always returns TCL_ERROR.
int show_usage(std::string_view option);

// Reads the argument "tx" or "rx". Returns false, and sets an error message as the result, if it is neither.
bool parse_direction(Tcl_Interp* interp, Tcl_Obj* word, chip::ring_kind& kind);

using lmdev_option = int(Tcl_Interp* interp, shell::args words);

// lmdev_rings.cpp
lmdev_option set_ring, get_ring, grp_ring, show_grp_ring;
lmdev_option set_bd_depth, num_bd, set_bd_pagesize, get_bd_info, num_desc;

// lmdev_receive.cpp
lmdev_option set_mtu, get_mtu, vlan_remove, set_tpa, set_plc, set_agg, set_rx, set_rx_pad, stop_post, set_mbuf;
lmdev_option post_buf, set_rss, set_lb, set_cos, enable_bd_cos_pause;
inline constexpr char set_lb_words[] = "set_lb < increase|random|{42bytes data} > <index>";

// lmdev_filters.cpp
lmdev_option set_act_rec, set_l2_filter, set_veb_filter, build_key, set_profile, set_eem_filter, set_cfa_nat;

}
