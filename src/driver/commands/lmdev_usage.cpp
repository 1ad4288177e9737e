// The help texts of the command `lmdev`, which shows and changes the settings of the selected device's driver.
#include "driver/commands/lmdev.h"
#include "shell/print.h"

namespace {

struct topic {
    std::string_view option, text;
};

constexpr topic topics[] = {
    {"prod_index", "Usage: lmdev prod_index <chain_type> <RSS index> \n"
                   "# Shows the lm_device producer index of the requested chain type and RSS index.\n"
                   "# Inputs: <chain_type> tx or rx or rcq or sq\n"
                   "#         <RSS index> the requested status block index 0-15\n\n"},
    {"cons_index", "Usage: lmdev cons_index <chain_type> <RSS index> \n"
                   "# Shows the lm_device consumer index of the requested chain type and RSS index.\n"
                   "# Inputs: <chain_type> tx or rx or rcq or sq\n"
                   "#         <RSS index> the requested status block index 0-15\n\n"},
    {"ring_info", "Usage: lmdev ring_info <chain_type> <RSS index> \n"
                  "# Shows the lm_device producer index, consumer index and left bds\n"
                  "# of the requested chain type and RSS index.\n"
                  "# Inputs: <chain_type> tx or rx or rcq or sq\n"
                  "#         <RSS index> the requested status block index 0-15\n"
                  "# Note: In case of sq, RSS index is not relevant\n\n"},
    {"show", "Usage: lmdev show <RSS index> \n"
             "# Shows the lm_device producer index, consumer index and left bds\n"
             "# of all the rings of the requested RSS index.\n"
             "# Inputs: <RSS index> the requested status block index 0-15\n"
             "# Note: In case of sq, RSS index is not relevant\n\n"},
    {"vlan_remove", "Usage: lmdev vlan_remove <0 or 1>\n"
                    "# Set the lm_device enable vlan to 0 or 1.\n"},
    {"set_medium", "Usage: lmdev set_medium <type>\n"
                   "# Set lmdev req_medium type BMAC_LB, EMAC_LB, PHY_LB, EXT_PHY_LB, EXT_PHY, XGXS_LB or HW_DEFAULT \n"
                   "# With \"lmdev hwrm on\" PHY_LB loops at the MAC, and XMAC_LB at the PHY \n"},
    {"set_mtu", "Usage: lmdev set_mtu <576-9216>\n"
                "# Set lmdev mtu (values between 576 - 9216) \n"},
    {"get_mtu", "Usage: lmdev get_mtu\n"
                "# Get the mtu current value \n"},
    {"set_rx_mode",
     "Usage: lmdev set_rx_mode <rx_mode>\n"
     "# Set lmdev rx mode to NONE, UNICAST, MULTICAST, ALL_MULTICAST, BROADCAST, ERROR_PACKET, PROMISC\n"},
    {"set_speed", "Usage: lmdev set_speed <10M, 100M, 1G, 2.5G, 10G, 20G, 25G, 40G, 50G, 100G or AUTONEG>\n"},
    {"set_mac_addrs", "Usage: lmdev set_mac_addrs [list <mac_addr 1> <mac_addr 2> <mac_addr 3> ..]\n"},
    {"link_cnt", "Usage: lmdev get_link_cnt\n"
                 "# Get lmdev link changes counter result \n"},
    {"enable_y2_integ", "Usage: lmdev enable_y2_integ\n"
                        "# Sets lm_device param y2_integ_testing_enabled to 1\n"},
    {"disable_y2_integ", "Usage: lmdev disable_y2_integ\n"
                         "# Clears lm_device param y2_integ_testing_enabled to 0\n"},
    {"enable_y3_integ", "Usage: lmdev enable_y3_integ\n"
                        "# Sets lm_device param y3_integ_testing_enabled to 1\n"},
    {"disable_y3_integ", "Usage: lmdev disable_y3_integ\n"
                         "# Clears lm_device param y3_integ_testing_enabled to 0\n"},
    {"set_cos", "Usage: lmdev set_cos <group 0|1> <cos value>\n"
                "# Sets lm_device param y2_integ_def_cos_setting_0|1 to <cos value>\n"},
    {"set_priority", "Usage: lmdev set_priority <group 0|1> <priority value>\n"
                     "# Sets lm_device param y2_integ_def_priority_setting_0 to <priority value>\n"},
    {"set_dev_mode", "Usage: lmdev set_dev_mode <auto|sf|npar>\n"
                     "# Sets lm_device param device_mode\n"},
    {"set_bd_depth", "Usage: lmdev set_bd_depth <tx> <rx> <cmp> <aggr>\n"
                     "Sets to use a single BD page (0) or page table (1) each type of rings\n"},
    {"init_pm", "Usage: lmdev init_pm\n"},
    {"pause", "Usage: lmdev pause <link|pfc> <tx|rx> [on|off]\n"
              "# Get/Set pause setting\n"
              "# On get, returns on or off.\n"},
    {"dirty", "Usage: lmdev dirty [0|1]\n"
              "# Get/Set dirty state of device, used to determine device ownership\n"
              "# On get, returns 0 or 1 (diag owns it).\n"},
    {"num_desc", "Usage: lmdev set_num_desc <dir> <ring_idx> [<num_desc>]\n"
                 "Get/Set number of desc on the given ring\n"},
    {"num_bd", "Usage: lmdev num_bd <type(tx|rx|agg|cmp)> [<num_bd>]\n"
               "Get/Set Number of BDs on the page. Set Valid only when PTE_DEPTH is 0\n"},
    {"set_bd_pagesize", "Usage: lmdev set_bd_pagesize <type(tx|rx|agg|cmp)> [<page_size>] [<page_cnt>]\n"
                        "Set BD page size and page cnt. Valid only when PTE_DEPTH is 1\n"},
    {"get_bd_info", "Usage: lmdev get_bd <type(tx|rx|agg|cmp)> \n"
                    "Gets BD info such as depth, num_bd, pagesize, pagecnt\n"},
    {"set_act_rec", "Usage: 1. lmdev set_act_rec <type(tx|rx)>  <enable|disable>\n"
                    "# Enable/disable action record features and it only can work before driver load.\n"
                    "Usage: 2. lmdev set_act_rec <type(tx|rx)> <AR FMT> <AR entry index> <rules pair>\n"
                    "# Programs action record entry\n"
                    "# Inputs: <AR FMT> fmt_0 fmt_1 fmt_2 fmt_3 fmt_4 fmt_full fmt_mg  \n"
                    "#         <AR entry index per FMT> depending on configuration\n"
                    "#         <rules pair>  : \"rule_name value\"\n"
                    "#   rules name :  vlan, meter, mirror, drop, hit, type, vnic, decap,\n"
                    "#                 ttl,meter_ptr,tcp_ptr,ip_ptr,encap_ptr,ctr_ptr,\n"
                    "#                 flow_st_ptr,agg_ctr_ptr,rate_ctr_ptr,encap_idx,sp_idx,\n"
                    "#                 bd_act_en,spif_en,mc_cnt. \n"},
    {"set_l2_filter", "Usage: lmdev set_l2_filter <type(tx|rx)>  <TCAM entry index>  <rules pair>\n"
                      "# Programs L2 TCAM entry\n"
                      "# Inputs: <TCAM entry index> depending on configuration\n"
                      "#         <rules pair>  : \"rule_name value\"\n"
                      "#   rules name :  mac,svif,ovid,ivid,t_mac,t_ovid,t_ivid,num_tag,t_num_tag.\n"},
    {"set_veb_filter", "Usage: lmdev set_veb_filter  <TCAM entry index>  <rules pair>\n"
                       "# Programs VEB entry features in TX side\n"
                       "# Inputs: <TCAM entry index> depending on configuration\n"
                       "#         <rules pair>  : \"rule_name value\"\n"
                       "#         rules name :  mac,ovid,ivid,num_tag,dst_bmp.\n"},
    {"build_key", "Usage: lmdev build_key <tx|rx> <EM|TCAM|SP> <KEY_ID> <KEY entry idx> <rules pair>\n"
                  "# Programs build key features in both TX and RX side\n"
                  "# Inputs: <TCAM entry index> depending on configuration\n"
                  "#         <rules pair>  : \"rule_name value\"\n"
                  "#  rules name :  l2_src,l2_dst,l2_etype,l2_ivid,l2_ovid,l2_ctxt,tl2_dst,\n"
                  "#                tl2_ivid,tl2_ovid,tl2_etype,l3_src,l3_dst,l3_ip6src,l3_ip6dst,\n"
                  "#                l3_proto,tl3_src,tl3_dst,tl3_proto,l4_src,l4_dst,tl4_src,\n"
                  "#                tl4_dst,svif,lcos,tunl_type,tunl_flag,tunl_ctxt,tunl_id. \n"},
    {"set_profile", "Usage: lmdev set_profile <tx|rx> <profile_id> <ip_info> <l3l4_hdr_info> <tunl_hdr_info>\n"
                    "# Programs profile features in both TX and RX side\n"},
    {"hwrm", "Usage: lmdev hwrm [on|off|debug|dump] <hist_cnt>\n"
             "# Get/Set hwrm setting or dump hwrm history\n"
             "# On get, returns on or off or debug mode. (i.e. lmdev hwrm)\n"
             "# On set (i.e. lmdev hwrm [on|off|debug])\n"
             "# On history dump (i.e. lmdev hwrm dump <hist_cnt>). Default hist cnt is 1. 0 means all history\n"},
};

}

void tcl_al_lmdev_usage(std::string_view option) {
    for (const topic& topic : topics) {
        if (option.empty() || option == topic.option) shell::print(topic.text);
    }
}
