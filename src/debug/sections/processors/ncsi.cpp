// Prints the state of the APE's NC-SI service. By NC-SI, the board's management controller uses the adapter's ports.
// The service has one package, and in it a channel for each port.
#include "debug/sections/lines.h"

using namespace debug;
using firmware::ape::ncsi_channel;
using firmware::ape::ncsi_data;
using firmware::ape::ncsi_traffic;

namespace {

// clang-format off
constexpr const char* link_speeds[] = {
    "link_down", "10hd", "10Fd", "100hd", "100t4", "100fd", "1000hd", "1000fd",
    "10g",       "20g",  "25g",  "40g",   "50g",   "100g",  "2.5g",   "n/a"};
// clang-format on

void disp_ncsi_package(const ncsi_data& data) {
    const reg flags{data.flags}, more{data.more_flags};
    print("\n ==  package: ID=%d rset=%d #ofPorts=%d", data.package >> 5, data.package_resets, data.channel_count);
    print("\n    %08x| hwarb:%d fcdis:%d ready:%d ctrl_seen:%d\n", flags, flags[1], flags[0], flags[4], flags[9]);
    print("              use[Rmii:%d Smbus:%d PciVdm:%d] smbP%d %dkhz bmcAddr=%02x ncAddr=%02x %s\n", flags[8],
          flags[10], flags[7], flags[6], flags[11] ? 400 : 100, data.bmc_address, data.nc_address,
          flags.flags({{16, "!lnkFlap "}, {17, "Aux1G "}}));
    print("              sel[Rmii:%d Smbus:%d PciVdm:%d] deselPending:%d\n", flags[24], flags[25], flags[26], flags[2]);
    print("    %08x| rde:%d dci:%d npCfg:%d\n", more, more[4], more[30], more[31]);
}

void show_debug_data(const ncsi_data& data) {
    print("\n ==  Debug data\n");
    print("    ResetCnt=%u CmdProcState=0x%x\n", data.resets, data.command_state);
    print("    cmd sizeErr=%u\n", data.size_errors);
    print("    Ing ptFifoBlocked=%u\n", data.ingress_blocked);
    print("    Egr bad=%u ptInvalSa=%u ptNoRsrc=%u\n", data.bad_egress, data.invalid_sources, data.no_resources);
}

void show_settings(uint32_t number, const ncsi_channel& c) {
    const reg state{c.state}, link{c.link_status}, paths{c.paths};
    print("\n == Channel%d: McId=%x bfilt=%x mfilt=%x vlan=%x pxe=%x dropfil=%x\n", number, c.controller_id,
          c.broadcast_filter, c.multicast_filter, c.vlan_mode, c.pxe_state, c.drop_filter);
    print("               aenRmii=%x aenSmbus=%x aenPci=%x\n", c.aen_rmii, c.aen_smbus, c.aen_pci);
    print("              %s: setting=%x-%x status=%x-%x,%x rsetCnt=%d slink=%x\n", link_speeds[link(1, 4)],
          c.link_setting[0], c.link_setting[1], link, c.more_link_status[0], c.more_link_status[1], c.resets,
          c.system_link);
    print("    %08x| N2B:%d B2N:%d H2B:%d B2H:%d\n", paths, paths[0], paths[1], paths[2], paths[3]);
    print("    %08x| enabled:%d ready:%d txpt:%d init:%d mmode:%d bmode:%d vmod:%d\n", state, state[0], state[2],
          state[1], state[3], state[4], state[5], state[8]);
    print("              %s driver:%d Host-BMC:%d Network-BMC:%d %sdbg=%x\n", link.when(20, "serdes", "baseT"),
          state[14], state[10], !state[11], state.when(15, "pDead "), c.debug);
}

std::string mac_filter(const ncsi_channel& c, uint32_t slot) {
    const reg high{c.mac_filters[slot][0]}, low{c.mac_filters[slot][1]};
    if (!high.all) return format("    mac%x:                     ", slot);
    return format("    mac%x:(%04x) %04x-%04x-%04x", slot, high(16, 31), high(0, 15), low(16, 31), low(0, 15));
}

void show_filters(const ncsi_channel& c) {
    for (uint32_t slot = 0; slot < 4; ++slot) print("%s%s\n", mac_filter(c, slot), mac_filter(c, slot + 4));

    const auto vlan = [](bool valid, uint32_t id) { return valid ? format("%04x", id) : "    "; };
    print("    vlan: %s    s-vlan: %s\n", vlan(c.vlan_valid, c.vlan), vlan(reg{c.state}[7], c.service_vlan));
}

void show_counters(const ncsi_channel& c, const ncsi_traffic& t) {
    print("  ctrlStat: rx=%d dropped=%d typeErr=%d csumErr=%d allRx=%d tx=%d aen=%d\n", c.control.received,
          c.control.dropped, c.control.type_errors, c.control.checksum_errors, c.control.all_received, c.control.sent,
          c.control.aens);
    print("   egrStat: pkts=%llu dropped=%u chStErr=%u runt=%u jabber=%u\n",
          uint64_t{c.egress.packets_high} << 32 | c.egress.packets_low, c.egress.dropped, c.egress.state_errors,
          c.egress.runts, c.egress.jabbers);
    print("            b2nPkts=%llu b2nBytes=%llu b2hPkts=%llu b2hBytes=%llu\n", t.b2n.packets, t.b2n.bytes,
          t.b2h.packets, t.b2h.bytes);
    print("  ingrStat: pkts=%u dropped=%u chStErr=%u ibytes=%u ebytes=%u\n", c.ingress_packets, c.ingress_dropped,
          c.ingress_state_errors, c.ingress_bytes, c.egress_bytes);
    print("            n2bPkts=%llu n2bBytes=%llu h2bPkts=%llu h2bBytes=%llu\n", t.n2b.packets, t.n2b.bytes,
          t.h2b.packets, t.h2b.bytes);
    print("  miscStat: IfHC=%u dbgCnt1=%u dbgCnt2=%u\n", c.if_hc, c.debug_counts[0], c.debug_counts[1]);
}

void disp_ncsi_channel(const ncsi_data& data, uint32_t number) {
    show_settings(number, data.channels[number]);
    show_filters(data.channels[number]);
    show_counters(data.channels[number], data.traffic[number]);
}

}

void disp_ncsi_persistent_data(const ncsi_data& data) {
    if (data.signature != data.valid) return print("No NCSI persistent data.\n");

    print("NCSI persistent data:  firmware built %s %s\n", text_of(data.build_date), text_of(data.build_time));
    disp_ncsi_package(data);
    show_debug_data(data);
    for (uint32_t number = 0; number < data.channel_count && number < std::size(data.channels); ++number)
        disp_ncsi_channel(data, number);
    print("\n");
}
