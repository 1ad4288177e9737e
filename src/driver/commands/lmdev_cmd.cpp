// The command `lmdev`: the table of its options, the options for the link and the device, and those that only other
// families of adapters support.
#include "device/current.h"
#include "driver/commands/lmdev.h"
#include "driver/config.h"
#include "port/bring_up.h"
#include "port/macro.h"
#include "shell/print.h"
#include <cstdio>

namespace {

using namespace driver;
using shell::args;

constexpr const char* media[] = {"BMAC_LB", "EMAC_LB", "PHY_LB",  "HW_DEFAULT",     "EXT_PHY_LB", "EXT_LB",
                                 "XGXS_LB", "UMAC_LB", "XMAC_LB", "SECOND_EXT_PHY", "PA_LB",      nullptr};
constexpr const char* speeds[] = {"10M", "100M", "1G",  "2.5G", "10G",     "20G",
                                  "25G", "40G",  "50G", "100G", "AUTONEG", nullptr};
constexpr const char* rx_modes[] = {"NONE",      "UNICAST",      "MULTICAST", "ALL_MULTICAST",
                                    "BROADCAST", "ERROR_PACKET", "PROMISC",   nullptr};
constexpr const char* hwrm_modes[] = {"off", "on", "debug", "dump", nullptr};
constexpr const char* pause_kinds[] = {"pfc", "link", nullptr};
constexpr const char* directions[] = {"rx", "tx", nullptr};
constexpr const char* states[] = {"off", "on", nullptr};

constexpr char speed_words[] = "set_speed <10M, 100M, 1G, 2.5G, 10G, 20G, 25G, 40G, 50G, 100G or AUTONEG>";

// Looks for WORD in the list NAMES, and sets PLACE to its index in this list. Returns false if the list doesn't contain
// WORD. In that case the command's result is an error message that ends with the text EXPECTED.
bool choose(Tcl_Interp* interp, Tcl_Obj* word, const char* const* names, uint32_t& place, const std::string& expected) {
    if (const char* const* const name = shell::find_row(interp, word, names)) {
        place = static_cast<uint32_t>(name - names);
        return true;
    }
    add_expected(interp, expected.c_str());
    return false;
}

int set_medium(Tcl_Interp* interp, args words) {
    uint32_t medium;
    if (!choose(interp, words[0], media, medium,
                "set_medium <BMAC_LB, EMAC_LB, PHY_LB, EXT_PHY_LB, SECOND_EXT_PHY, EXT_LB, XGXS_LB, UMAC_LB, XMAC_LB, "
                "PA_LB or HW_DEFAULT>"))
        return TCL_ERROR;

    msg_printf(no_colour, print_inform, "Setting medium type to %d\n", medium);
    return apply(interp, "Failed to use dg_lmdev_set_req_medium",
                 [&](lm_device& device) { return um_set_req_medium(device, medium); });
}

int set_speed(Tcl_Interp* interp, args words) {
    uint32_t speed;
    if (!choose(interp, words[0], speeds, speed, speed_words)) return TCL_ERROR;

    msg_printf(no_colour, print_inform, "Setting speed to %d\n", speed);
    return apply(interp, "Failed to use dg_lmdev_set_speed",
                 [&](lm_device& device) { return um_set_speed(device, speed); });
}

int link_cnt(Tcl_Interp* interp, args) {
    return apply(interp, "Failed to use dg_read_lmdev_link_cnt",
                 [&](lm_device& device) { return shell::answer(interp, shell::hex(device.link.changes)); });
}

int get_phy_core_cfg(Tcl_Interp* interp, args) {
    return apply(interp, "Failed to use dg_read_lmdev_phy_core_cfg", [&](lm_device& device) {
        return shell::answer(interp, shell::hex(um_get_lmdev_phy_core_cfg(device)));
    });
}

int flow_control(Tcl_Interp* interp, args words) {
    if (words.size() < 2 || words.size() > 3) return show_usage("pause");

    const char *const kind_word = Tcl_GetString(words[0]), *const way_word = Tcl_GetString(words[1]);
    uint32_t kind_place, way_place, state;
    if (!choose(interp, words[0], pause_kinds, kind_place, "pause link|pfc") ||
        !choose(interp, words[1], directions, way_place, format("pause %s dir: tx|rx", kind_word)))
        return TCL_ERROR;

    const auto kind = static_cast<port::pause_kind>(kind_place);
    const auto way = static_cast<port::direction>(way_place);
    if (words.size() == 2) {
        return apply_to_chip(interp, "Call to dg_lmdev_get_pause failed", [&](lm_device& device) {
            bool on;
            return lm_get_pause(device, kind, way, on) == 0 ? shell::answer(interp, states[on]) : -1;
        });
    }
    if (!choose(interp, words[2], states, state, format("pause %s %s on|off", kind_word, way_word))) return TCL_ERROR;
    return apply_to_chip(interp, "Call to dg_lmdev_set_pause failed",
                         [&](lm_device& device) { return lm_set_pause(device, kind, way, state); });
}

int init_pm(Tcl_Interp* interp, args) {
    return apply_to_chip(interp, "Call to dg_lmdev_init_pm failed", [](lm_device& device) {
        if (device.is_vf) {
            say("The port belongs to the device itself. Select the device, not its virtual function.\n");
            return -1;
        }
        um_hw_pm_reset(device);
        return 0;
    });
}

int dirty(Tcl_Interp* interp, args words) {
    if (words.size() > 1) return show_usage("dirty");
    if (words.empty()) {
        return apply(interp, "Call to dg_lmdev_get_ownership failed", [&](lm_device& device) {
            return shell::answer(interp, port::macro_of(device).ownership ? "1" : "0");
        });
    }

    uint32_t ownership;
    if (!shell::number(nullptr, words[0], ownership)) return shell::fail_args(interp, "dirty [0|1]");
    return change(interp, "Call to dg_lmdev_set_ownership failed",
                  [&](lm_device& device) { lm_set_ownership(device, ownership); });
}

int list_dev_modes(Tcl_Interp* interp) {
    std::string names;
    for (const char* const name : device_modes) {
        msg_printf(no_colour, print_inform, "concat'ing %s\n", name);
        names += (names.empty() ? "" : ", ") + std::string(name);
    }
    return shell::fail_args(interp, format("set_dev_mode <%s>", names.c_str()).c_str());
}

int set_dev_mode(Tcl_Interp* interp, args words) {
    if (words.size() != 1) return list_dev_modes(interp);

    const char* const mode = Tcl_GetString(words[0]);
    msg_printf(no_colour, print_inform, "Setting device mode to %s\n", mode);
    return apply(interp, format("%s is an invalid choice.", mode),
                 [&](lm_device& device) { return um_set_dev_mode(device, mode); });
}

int set_intr(Tcl_Interp* interp, args words) {
    uint32_t mode;
    if (!within(interp, words[0], mode, 0, 2, "set_intr <0, 1 or 2>")) return TCL_ERROR;
    return apply_to_chip(interp, "Failed to use dg_lmdev_set_intr",
                         [&](lm_device& device) { return um_set_intr(device, static_cast<uint8_t>(mode)); });
}

int hwrm(Tcl_Interp* interp, args words) {
    constexpr uint32_t debug = 2, dump = 3;
    if (words.size() > 3) return show_usage("hwrm");
    if (words.empty()) {
        return apply(interp, "Call to dg_lmdev_get_hwrm failed",
                     [&](lm_device&) { return shell::answer(interp, hwrm_modes[std::min(hwrm_get_mode(), debug)]); });
    }

    uint32_t mode, count = 1;
    if (!choose(interp, words[0], hwrm_modes, mode, "hwrm on|off|debug|dump")) return TCL_ERROR;
    if (words.size() == 2 && !shell::number(interp, words[1], count)) return TCL_ERROR;
    if (mode == dump) {
        return change(interp, "Call to dg_lmdev_dump_hwrm_hist failed",
                      [&](lm_device& device) { hwrm_dump_history(device, static_cast<int>(count)); });
    }

    const int code = apply(interp, "Call to dg_lmdev_set_hwrm failed",
                           [&](lm_device& device) { return hwrm_set_mode(device, mode); });
    shell::set(interp, "::current", "HWRM", hwrm_get_mode() != 0 ? "1" : "0");
    return code;
}

int help(Tcl_Interp*, args) {
    tcl_al_lmdev_usage();
    return TCL_OK;
}

// This family of adapters doesn't support the options from here on. Their arguments are checked all the same.

int lacking(Tcl_Interp* interp, const char* operation) {
    return shell::fail(interp, format("Failed to use %s", operation));
}

int read_index(Tcl_Interp* interp, args words, const char* operation) {
    uint32_t rss_index;
    return shell::number(interp, words.back(), rss_index) ? lacking(interp, operation) : TCL_ERROR;
}

int prod_index(Tcl_Interp* interp, args words) { return read_index(interp, words, "dg_read_lmdev_prod_idx"); }
int cons_index(Tcl_Interp* interp, args words) { return read_index(interp, words, "dg_read_lmdev_cons_idx"); }
int leading_idx(Tcl_Interp* interp, args) { return lacking(interp, "dg_read_lmdev_leading_idx"); }

int show(Tcl_Interp* interp, args words) {
    uint32_t rss_index;
    if (!shell::number(interp, words[0], rss_index)) return TCL_ERROR;
    return shell::fail(
        interp,
        format("Lm device show (RSS index %d)\n\nRing info on tx:\n\nFailed to use dg_read_lmdev_prod_idx", rss_index));
}

int set_mac_addrs(Tcl_Interp* interp, args words) {
    args addresses;
    if (!shell::elements(nullptr, words[0], addresses) || addresses.empty())
        return shell::fail(interp, "Bad mac addresses list or with zero length\n");

    msg_printf(no_colour, print_inform, "User entered %zu MAC addresses\n", addresses.size());
    std::vector<chip::mac_address> macs;
    for (Tcl_Obj* const address : addresses) {
        auto& [a, b, c, d, e, f] = macs.emplace_back();
        if (std::sscanf(Tcl_GetString(address), "%hhx:%hhx:%hhx:%hhx:%hhx:%hhx", &a, &b, &c, &d, &e, &f) != 6)
            return shell::fail(interp, "Bad mac address format. Should be xx:xx:xx:xx:xx:xx\n");
    }
    msg_printf(no_colour, print_inform,
               "tcl_al_lmdev_set_mac_addresses: mac_addrs_count=%zu\n"
               "tcl_al_lmdev_set_mac_addresses: mac_addr_buf_ptr=%p\n"
               "mac address buffer starts with: 0x%x 0x%x 0x%x\n",
               macs.size(), static_cast<void*>(macs.data()), macs[0][0], macs[0][1], macs[0][2]);
    return lacking(interp, "dg_lmdev_set_mac_addrs");
}

int set_rx_mode(Tcl_Interp* interp, args words) {
    uint32_t mode;
    if (!choose(interp, words[0], rx_modes, mode,
                "set_rx_mode <NONE, UNICAST, MULTICAST, ALL_MULTICAST, BROADCAST, ERROR_PACKET, PROMISC>"))
        return TCL_ERROR;

    msg_printf(no_colour, print_inform, "Setting rx mode to %d\n", mode);
    return lacking(interp, "dg_set_lmdev_rx_mode");
}

int set_priority(Tcl_Interp* interp, args words) {
    uint32_t group, priority;
    if (!within(interp, words[0], group, 0, 1, "set_priority <0 or 1>") ||
        !within(interp, words[1], priority, 0, 7, format("set_priority %s <0 - 7>", Tcl_GetString(words[0]))))
        return TCL_ERROR;

    msg_printf(no_colour, print_inform, "Setting priority %d to %d\n", group, priority);
    return lacking(interp, "dg_lmdev_set_priority");
}

template <int generation, bool on> int integration_test(Tcl_Interp* interp, args) {
    msg_printf(no_colour, print_inform, "Setting y%d_integ_testing_enabled_flag to %d\n", generation, on);
    return lacking(interp, format("dg_lmdev_%s_y%d_integ_testing", on ? "enable" : "clear", generation).c_str());
}

int set_cos_mode(Tcl_Interp*, args) { return TCL_ERROR; }

// clang-format off
constexpr shell::option options[] = {
    {"prod_index",       prod_index,       2, 2, "prod_index <chain_type> <RSS index>"},
    {"cons_index",       cons_index,       2, 2, "cons_index <chain_type> <RSS index>"},
    // it fails as prod_index does
    {"ring_info",        prod_index,       2, 2, "ring_info <chain_type> <RSS index>"},
    {"set_ring",         set_ring,         2, 2, "set_ring <chain_type> <cnum_of_ring>"},
    {"get_ring",         get_ring,         1, 1, "get_ring <chain_type> "},
    {"grp_ring",         grp_ring,         2, 3, "grp_ring <Tx Ring List> <Rx Ring List> <COMP Ring Index>"},
    {"show_grp_ring",    show_grp_ring,    0, 1, "show_grp_ring <CMP Index>"},
    {"show",             show,             1, 1, "show <RSS index>"},
    {"vlan_remove",      vlan_remove,      1, 1, "vlan_remove <0 or 1>"},
    {"set_tpa",          set_tpa,          1, 2, "set_tpa  <0 or 1> <gro | nongro>"},
    {"set_medium",       set_medium,       1, 1, "set_medium <BMAC_LB, EMAC_LB, PHY_LB, EXT_PHY_LB, SECOND_EXT_PHY, "
                                                 "EXT_PHY, XGXS_LB, UMAC_LB, XMAC_LB, PA_LB or HW_DEFAULT>"},
    {"set_speed",        set_speed,        1, 1, speed_words},
    {"set_mtu",          set_mtu,          2, 2, "set_mtu <MTU size 576-9216> <client index 0-4>"},
    {"get_mtu",          get_mtu,          1, 1, "get_mtu <client index 0-4>"},
    {"set_mac_addrs",    set_mac_addrs,    1, 1, "set_mac_addrs <list of mac addresses>"},
    {"set_rx_mode",      set_rx_mode,      1, 1, "set_rx_mode <RX mode: NONE, UNICAST, MULTICAST, ALL_MULTICAST, "
                                                 "BROADCAST, ERROR_PACKET, PROMISC>"},
    {"leading_idx",      leading_idx},
    {"link_cnt",         link_cnt},
    {"enable_y2_integ",  integration_test<2, true>,  0, 0, "enable_y2_integ No argument expected"},
    {"disable_y2_integ", integration_test<2, false>, 0, 0, "disable_y2_integ No argument expected"},
    {"enable_y3_integ",  integration_test<3, true>,  0, 0, "enable_y3_integ No argument expected"},
    {"disable_y3_integ", integration_test<3, false>, 0, 0, "disable_y3_integ No argument expected"},
    {"set_cos",          set_cos,          3, 3, "set_cos <vnic_cos_cfg > <default_cos> <ctxt_index>"},
    {"set_priority",     set_priority,     2, 2, "set_priority <group 0 or 1> <priority value>"},
    {"set_cos_mode",     set_cos_mode},
    {"set_rss",          set_rss,          4, 4, "set_rss < increase|random|{40bytes data} > <ctxt_index> "
                                                 "<tuple_index> <tuple_value>"},
    {"set_intr",         set_intr,         1, 1, "set_intr <0 disable 1 msix 2 inta"},
    {"set_plc",          set_plc,          1, 2, "set_plc <normal | jumbo | hds>  <data_offset>"},
    {"set_agg",          set_agg,          1, 2, "set_agg <len>  <size>"},
    {"set_rx",           set_rx,           3, 3, "set_rx len  <ring idx> <size>   |  desc_cnt  <ring idx>  <number>"},
    {"set_lb",           set_lb,           2, 3, set_lb_words},
    {"set_dev_mode",     set_dev_mode},
    {"set_act_rec",      set_act_rec,      0, 30, "Max support 32 options"},
    {"set_l2_filter",    set_l2_filter},
    {"set_veb_filter",   set_veb_filter},
    {"build_key",        build_key},
    {"set_rx_pad",       set_rx_pad,       2, 2, "set_rx_pad  <sop | eop> <0 or 1> "},
    {"init_pm",          init_pm},
    {"set_bd_depth",     set_bd_depth,     4, 4, "set_bd_depth tx<0|1>, rx<0|1>, cmp<0|1>, aggr<0|1>"},
    {"pause",            flow_control},
    {"stop_post",        stop_post,        1, 1, "stop_post  <0 or 1>"},
    {"post_buf",         post_buf,         1, 1, "post_buf  <SW ring index>"},
    {"num_desc",         num_desc,         2, 3, "num_desc <tx|rx> <ring id> [<num desc>]\n"},
    {"num_bd",           num_bd,           1, 2, "num_bd <tx|rx|cmp|agg> [<num bd>]\n"},
    {"set_bd_pagesize",  set_bd_pagesize,  2, 2, "set_bd_pagesize <tx|rx|cmp|aggr> [<page_size>] "},
    {"get_bd_info",      get_bd_info,      1, 1, "get_bd_info <tx|rx|cmp|aggr> "},
    {"enable_bd_cos_pause", enable_bd_cos_pause, 1, 1, "enable_bd_cos_pause  <0 or 1>"},
    {"set_profile",      set_profile},
    {"hwrm",             hwrm},
    {"get_phy_core_cfg", get_phy_core_cfg},
    {"set_mbuf",         set_mbuf,         2, 2, "set_mbuf <tx|rx> <mbuf_mode>"},
    {"set_eem_filter",   set_eem_filter,   3, 5, "Only support <tx | rx >  <enable|disable>  <flow counts>  "
                                                 "<key size> <eem resc(0|1)>"},
    {"set_cfa_nat",      set_cfa_nat,      5, 5, "Only support <tx | rx >  <index> <ipv4|ipv6>  <ip> <tcp port>  "
                                                 "<index>"},
    {"dirty",            dirty},
    {"help",             help},
    {},
};
// clang-format on

constexpr char all_options[] =
    "lmdev option=(prod_index| cons_index| ring_info | set_ring | get_ring | grp_ring | show_grp_ring | show | "
    "vlan_remove | set_tpa | set_medium | set_speed | set_mtu | get_mtu | set_rx_mode | set_mac_addrs| leading_idx | "
    "link_cnt | enable_y2_integ | disable_y2_integ | enable_y3_integ | disable_y3_integ| set_cos | set_priority| "
    "set_rss | set_intr | set_plc | set_agg | set_rx | set_lb | set_dev_mode | set_act_rec |set_l2_filter | "
    "set_veb_filter | build_key | set_rx_pad | init_pm | set_bd_depth | pause | stop_post | post_buf | num_desc | "
    "num_bd | set_bd_pagesize | get_bd_info |enable_bd_cos_pause | set_profile | hwrm | get_phy_core_cfg | set_mbuf | "
    "set_eem_filter | set_cfa_nat | dirty | help) arg...";

}

int tcl_al_lmdev_cmd(ClientData, Tcl_Interp* interp, int argc, Tcl_Obj* const argv[]) {
    if (argc > 1 && !cmd_has_full_access(interp)) return TCL_ERROR;
    return shell::dispatch(interp, shell::arguments(argc, argv), options, all_options);
}

int driver::show_usage(std::string_view option) {
    tcl_al_lmdev_usage(option);
    return TCL_ERROR;
}

bool driver::parse_direction(Tcl_Interp* interp, Tcl_Obj* word, chip::ring_kind& kind) {
    const std::string_view name = shell::view(word);
    kind = name == "tx" ? chip::tx_ring : chip::rx_ring;
    if (name == "tx" || name == "rx") return true;

    shell::fail(interp, format("Failed parsing string: %s\nValid optons are < tx | rx >\n", Tcl_GetString(word)));
    return false;
}
