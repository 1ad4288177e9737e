#include "traffic/spec/words.h"
#include <algorithm>

using traffic::word;

namespace {

// Don't change the order: if a text contains several of these names, the first one in this list is taken.
// clang-format off
constexpr const char* l2_value_names[] = {
    "false", "true", "random", "fixed", "increment", "specified", "unspecified", "hardware", "software", "hard-soft",
    "soft-soft", "ethernetII-VLAN", "ethernetII", "802.3raw-VLAN", "802.3raw", "802.3llc", "802.3snap-VLAN",
    "802.3snap", "torix2", "torix", "vntag", "unicast", "multicast", "broadcast", "none", "unknown", "auto", "0x00",
    "0xff", "aa55", "55aa", "n/a", "tx", "rx", "insertVlanTag", "ipXsumOffld", "l4XsumOffld", "noCrcGen", "coalesceNow",
    "doTcpLso", "validFragList", "validVlanTag", "validIpXsum", "isTcpSegment", "validL4Xsum", "validCrc", "incTcpSeq",
    "ip", "ipv6", "rarp", "arp", "flow", "udp", "tcp", "hop-by-hop", "ipHdr", "routing", "fragment", "itr", "resource",
    "security", "authentication", "icmp", "none", "dstOptions", "dstOptions16", "dstOptions48", "gre", "nvgre", "vxlan",
    "nge", "nop", "mss", "ws", "ts", "sack", "all", "validTunIpXsum", "validTunL4Xsum", "isUdpDatagram", "isJumboPlc",
    "isHdsPlc", "isGROJumboPlc", "isGROHdsPlc", "ethernetII-2VLAN", "802.3snap-2VLAN", "fragment1", "fragment2",
    "802.1Qbb PFC", "mpls_u", "mpls_m", "mpls_2u", "mpls_2m", "TsStamp", "FCoE", "RoCE", "FCoE_vlan", "FCoE_2vlan",
    "bth", "isFCoEDatagram", "isRoCEDatagram", "FCoE_vft", "l2gre", "RoCEv2", "ptp", "QCN", "invalid value",
};
// clang-format on
static_assert(std::size(l2_value_names) == static_cast<size_t>(word::invalid) + 1);

word first_name(auto fits) {
    return static_cast<word>(std::find_if(l2_value_names, std::end(l2_value_names) - 1, fits) - l2_value_names);
}

}

const char* traffic::name_of(word code) { return l2_value_names[static_cast<size_t>(code)]; }

word l2_main_find_value_name(std::string_view text) {
    return first_name([&](const char* name) { return text.find(name) != text.npos; });
}

word l2_main_match_value_name(std::string_view text) {
    return first_name([&](const char* name) { return text == name; });
}
