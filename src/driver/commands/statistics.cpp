#include "driver/commands/statistics.h"
#include "device/device.h"
#include "port/statistics.h"

namespace {

// clang-format off
constexpr const char* l2_driver_names[] = {
    "ver_num", "RxIPv4FragCount", "RxIpCsErrorCount", "RxTcpCsErrorCount", "RxLlcSnapCount", "RxPhyErrorCount",
    "RxIpv6ExtCount", "TxNoL2Bd", "TxNoSqWqe", "TxL2AssemblyBufUse"};

constexpr const char* l4_driver_names[] = {
    "ver_num", "CurrentlyIpv4Established", "OutIpv4Resets", "OutIpv4Fin", "InIpv4Reset", "InIpv4Fin",
    "CurrentlyIpv6Established", "OutIpv6Resets", "OutIpv6Fin", "InIpv6Reset", "InIpv6Fin",
    "RxIndicateReturnPendingCnt", "RxIndicateReturnDoneCnt", "RxActiveGenBufCnt", "TxNoL4Bd", "TxL4AssemblyBufUse"};

constexpr const char* l2_chip_names[] = {
    "ver_num", "IfHCInOctets", "IfHCInBadOctets", "IfHCOutOctets", "IfHCOutBadOctets", "IfHCOutPkts", "IfHCInPkts",
    "IfHCInUcastPkts", "IfHCInMulticastPkts", "IfHCInBroadcastPkts", "IfHCOutUcastPkts", "IfHCOutMulticastPkts",
    "IfHCOutBroadcastPkts", "IfHCInUcastOctets", "IfHCInMulticastOctets", "IfHCInBroadcastOctets",
    "IfHCOutUcastOctets", "IfHCOutMulticastOctets", "IfHCOutBroadcastOctets", "IfHCOutDiscards",
    "IfHCInFalseCarrierErrors", "Dot3StatsInternalMacTransmitErrors", "Dot3StatsCarrierSenseErrors",
    "Dot3StatsFCSErrors", "Dot3StatsAlignmentErrors", "Dot3StatsSingleCollisionFrames",
    "Dot3StatsMultipleCollisionFrames", "Dot3StatsDeferredTransmissions", "Dot3StatsExcessiveCollisions",
    "Dot3StatsLateCollisions", "EtherStatsCollisions", "EtherStatsFragments", "EtherStatsJabbers",
    "EtherStatsUndersizePkts", "EtherStatsOverrsizePkts", "EtherStatsPktsTx64Octets",
    "EtherStatsPktsTx65Octetsto127Octets", "EtherStatsPktsTx128Octetsto255Octets",
    "EtherStatsPktsTx256Octetsto511Octets", "EtherStatsPktsTx512Octetsto1023Octets",
    "EtherStatsPktsTx1024Octetsto1522Octets", "EtherStatsPktsTxOver1522Octets", "XonPauseFramesReceived",
    "XoffPauseFramesReceived", "OutXonSent", "OutXoffSent", "FlowControlDone", "MacControlFramesReceived",
    "XoffStateEntered", "IfInFramesL2FilterDiscards", "IfInTTL0Discards", "IfInxxOverflowDiscards",
    "IfInMBUFDiscards", "IfInErrors", "IfInErrorsOctets", "IfInNoBrbBuffer", "Nig_brb_packet", "Nig_brb_truncate",
    "Nig_flow_ctrl_discard", "Nig_flow_ctrl_octets", "Nig_flow_ctrl_packet", "Nig_mng_discard", "Nig_mng_octet_inp",
    "Nig_mng_octet_out", "Nig_mng_packet_inp", "Nig_mng_packet_out", "Nig_pbf_octets", "Nig_pbf_packet",
    "Nig_safc_inp"};

constexpr const char* l4_chip_names[] = {
    "ver_num", "NoTxCqes", "InTCP4Segments", "OutTCP4Segments", "RetransmittedTCP4Segments", "InTCP4Errors",
    "InIP4Receives", "InIP4HeaderErrors", "InIP4Discards", "InIP4Delivers", "InIP4Octets", "OutIP4Octets",
    "InIP4TruncatedPackets", "InTCP6Segments", "OutTCP6Segments", "RetransmittedTCP6Segments", "InTCP6Errors",
    "InIP6Receives", "InIP6HeaderErrors", "InIP6Discards", "InIP6Delivers", "InIP6Octets", "OutIP6Octets",
    "InIP6TruncatedPackets"};
// clang-format on

struct driver_stats_object_t {
    const char* prefix;
    std::span<const char* const> names;
    std::span<const uint64_t> values; // empty if they couldn't be read
};

// Writes the counters to the two arrays. Returns false, with Tcl's error message, if a name can't be an array.
bool publish(Tcl_Interp* interp, Tcl_Obj* upper, Tcl_Obj* lower, const driver_stats_object_t& kind) {
    const auto half = [&](size_t i, int shift) {
        return kind.values.empty() ? shell::text("uninitialized statistics attribute")
                                   : shell::hex(kind.values[i] >> shift & 0xFFFFFFFF);
    };
    for (size_t i = 0; i < kind.names.size(); ++i) {
        const std::string name = std::string(kind.prefix) + kind.names[i];
        if (!Tcl_SetVar2Ex(interp, Tcl_GetString(lower), name.c_str(), half(i, 0), TCL_LEAVE_ERR_MSG) ||
            !Tcl_SetVar2Ex(interp, Tcl_GetString(upper), name.c_str(), half(i, 32), TCL_LEAVE_ERR_MSG))
            return false;
    }
    return true;
}

}

int driver_get_stats(Tcl_Interp* interp, Tcl_Obj* upper, Tcl_Obj* lower) {
    lm_device* const device = device::selected();
    std::array<uint64_t, std::size(l2_chip_names)> of_chip;
    std::array<uint64_t, std::size(l2_driver_names)> of_driver;
    driver_stats_object_t l2_chip = {"l2_chip_stats_", l2_chip_names}, l2_driver = {"l2_drv_stats_", l2_driver_names};
    if (device) {
        l2_chip.values = of_chip = lm_get_stats(*device);
        l2_driver.values = of_driver = lm_get_port_stats(*device);
    }

    const driver_stats_object_t kinds[] = {
        l2_chip, {"l4_chip_stats_", l4_chip_names}, l2_driver, {"l4_drv_stats_", l4_driver_names}};
    for (const driver_stats_object_t& kind : kinds) {
        if (!publish(interp, upper, lower, kind)) return 1;
    }
    shell::fail(interp, device ? "This chip has no layer 4 counters. The arrays with the layer 2 counters are filled"
                               : "No device is selected");
    return 1;
}
