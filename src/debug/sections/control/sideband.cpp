// Prints the state of the RMII unit, which connects the APE to the board's management controller, and of the UART that
// the APE simulates for the host.
#include "debug/sections/control/sideband.h"

using namespace debug;

namespace {

// clang-format off
constexpr flag rmu_enables[] = {
    {6, "rx "}, {5, "tx "}, {4, "lpbk "}, {3, "txDrv "}, {2, "autoDrv "}, {1, "rstRx "}, {0, "rstTx "}};
constexpr flag arbitration[] = {{7, "xoffDis "}, {6, "autoBy "}, {5, "bypass "}, {4, "start "}, {3, "disable "}};
constexpr flag fifo_events[] = {{4, "lastCntFull "}, {3, "full "}, {2, "empty "}, {1, "hitLWM "}, {0, "underrun "}};
constexpr flag receive_states[] = {
    {9, "flushDone "}, {8, "flushing "}, {7, "inProgress "}, {6, "EOF "}, {5, "underRun "}, {4, "VLAN "},
    {2, "passThru "},  {1, "bad "},      {0, "new "}};

constexpr flag uart_interrupts[] = {{0, " rxDataAvail"}, {1, " THRempty"}, {2, " rxLineSt"}, {3, " modemSt"}};
constexpr const char* uart_causes[] = {
    "modemSt", "THRempty", "rxDataAvail", "rxLineSt", "reserved", "reserved", "reserved", "reserved"};
constexpr const char* parities[] = {"odd", "even", "mark", "space"};
constexpr flag modem_controls[] = {
    {0, "DataTerminalReady "}, {1, "RqstToSend "}, {2, "AuxOut1 "}, {3, "AuxOut2 "}, {4, "Loopback "}};
constexpr flag line_states[] = {
    {0, "dataReady "}, {1, "errOverrun "}, {2, "errParity "},     {3, "errFraming "},
    {4, "breakInt "},  {5, "THRempty "},   {6, "emptyDataHold "}, {7, "errRxFifo "}};
// clang-format on

void show_received_frame(reg status) {
    print("BMC->NC:\n  rxstatus[%08x]@00|pktLen:%d ", status, status(16, 26));
    if (status[14]) print("daHit:%d ", status(27, 30));
    print("%s", status[31] ? "bcast " : status.when(15, "mcast "));
    if (status[3]) print("saHit:%d ", status(10, 13));
    print("%s\n", status.flags(receive_states));
}

std::string address_filter(const registers& rmu, uint32_t first, uint32_t index) {
    const uint32_t at = first + 8 * index;
    return fill("  filt%d[%08x:%08x]@%02x&@%02x:", {index + 1, rmu[at], rmu[at + 4], at, at + 4});
}

void disp_rmu_bmc_nc(const registers& rmu, reg filter_state) {
    constexpr uint32_t filters = 8;

    const reg control = rmu[0x54], packets = rmu[0x58], errors = rmu[0x5C];
    show_received_frame(rmu[0x00]);
    print("    rxCtrl[%08x]@54|HWM:%d xonThres:%d xoffQuanta:%x %s\n", control, control(0, 10), control(11, 15),
          control[23] ? 0x7FFF : control(16, 22) << 8 | 0xFF, control.when(24, "flowCtrl"));
    print("   rxStat1[%08x]@58|rxpkt:%d\n", packets, packets);
    print("   rxStat2[%08x]@5c|macCtrl:%d truncated:%d drop:%d bad:%d\n\n", errors, errors(24, 31), errors(16, 23),
          errors(8, 15), errors(0, 7));
    print("    rxVlan[%08x]@4c|vlan:%d\n", rmu[0x4C], rmu[0x4C](16, 31));
    print("  rxSrcMac[%08x:%08x]@04&@08:\n\n", rmu[0x04], rmu[0x08]);

    print(" srcMacMatch\n");
    for (uint32_t i = 0; i < filters; ++i) print("%s\n", address_filter(rmu, 0x0C, i));
    print(" dstMacMatch\n");
    for (uint32_t i = 0; i < filters; ++i)
        print("%s %x\n", address_filter(rmu, 0xB0, i), filter_state.all >> i & 0x10101);
    print("  cur=%d aging=%06x\n", filter_state(28, 31), filter_state(0, 23));
}

void disp_rmu_info(const registers& rmu, reg filter_state) {
    const reg unit = rmu[0xA0], arbiter = rmu[0xA4], status = rmu[0x70], control = rmu[0x74], packets = rmu[0x80];
    print("RMII MAC Unit(RMU) Info:\n");
    print("   rmuCtrl[%08x]@a0|ifg:%d enable: %s\n", unit, unit(16, 20), unit.flags(rmu_enables));
    print("   arbCtrl[%08x]@a4|pkgId:%d to:%d tknrel:%d arb: %s\n", arbiter, arbiter(0, 2), arbiter(16, 31),
          arbiter(8, 12), arbiter.flags(arbitration));
    print("NC->BMC:\n  txstatus[%08x]@70|#inFifo:%d txFifoEvent: %s\n", status, status(16, 26),
          status.flags(fifo_events));
    print("    txCtrl[%08x]@74|LWM:%d lastByteCnt:%d %s !txFifoMsk: %s\n", control, control(16, 26), control(11, 12),
          control.flags({{10, "xoff "}, {9, "poison "}, {8, "cutTHru", "storeFwd"}}),
          reg{~control.all}.flags(fifo_events));
    print("   txStat1[%08x]@80|txpkt:%d\n", packets, packets);
    disp_rmu_bmc_nc(rmu, filter_state);
    print("\n");
}

void show_uart_registers(const registers& urd) {
    const auto at = [&](uint32_t offset) { return reg{urd[offset](0, 7)}; };
    const reg cause = at(0x1C), line = at(0x20), modem = at(0x2C);
    const auto signal = [&](unsigned n) { return format("%u,%s", modem[4 + n], modem.when(n, "c", "-")); };
    const uint32_t data_bits = line(0, 1) + 5;

    print("        thr[%02x]@08, rbr[%02x]@0c\n", at(0x08), at(0x0C));
    print("        dll[%02x]@10, dlh[%02x]@14\n", at(0x10), at(0x14));
    print("        ier[%02x]@18|en:%s\n", at(0x18), at(0x18).flags(uart_interrupts));
    print("        iir[%02x]@1c|int:%s\n", cause, cause.when(0, "none", uart_causes[cause(1, 3)]));
    print("        lcr[%02x]@20|bit/parity/stop:%d-%s-%s break=%s DLAB=%d\n", line, data_bits,
          line.when(3, parities[line(4, 5)], "no"), line.when(2, data_bits == 5 ? "1.5" : "2", "1"),
          line.when(6, "enable", "disable"), line[7]);
    print("        mcr[%02x]@24|%s\n", at(0x24), at(0x24).flags(modem_controls));
    print("        lsr[%02x]@28|%s\n", at(0x28), at(0x28).flags(line_states));
    print("        msr[%02x]@2c|clrToSend:%s dataSetRdy:%s ringInd:%s carrierDetect:%s\n", modem, signal(0), signal(1),
          signal(2), signal(3));
    print("         sr[%02x]@30|\n", at(0x30));
}

}

bool debug::knows_sideband() {
    if (is_nimbra() || is_skarrow()) return true;

    say_unsupported_chip();
    return false;
}

void cdbg_show_rmu(section_flags) {
    constexpr uint32_t filter_state = firmware::ape::ncsi_address + 0x3C;
    if (!knows_sideband()) return;

    const registers rmu(view::ape, 0x60240600, {{0x00, 20}, {0x54, 3}, {0x70, 2}, {0x80, 1}, {0xA0, 20}});
    disp_rmu_info(rmu, {fetch(view::ape, filter_state)});
}

void cdbg_show_urd(section_flags flags) {
    constexpr uint32_t base = 0x60240300, ape_mode = 0x60200000, pf_addr = 0x602000D0;

    const reg mode{fetch(view::ape, ape_mode)}, function{fetch(view::ape, pf_addr)};
    const reg decode = host_reg(ape_uart_func_decode);
    print("UART Redirection(URD)@%08x\n", base);
    print("  ape_mode[%08x]@60200000|URD=%s,%s\n", mode, mode.when(17, "enable", "disable"),
          mode.when(8, "connect", "disconnect"));
    print("   pf_addr[%08x]@602000d0|func#%d\n", function, function(0, 3));
    print("pxp_decode[%08x]@00002050|func#%d %s\n\n", decode, decode(0, 3), decode.when(4, "enable", "disable"));

    const registers urd(view::ape, base, 17);
    const reg out = urd[0x00], in = urd[0x04], config = urd[0x34], resets = urd[0x40];
    print("   dq[%08x]@00|cnt=%02d data=%s\n", out, out(10, 20), out[8] ? format("%02x", out(0, 7)) : "--");
    print("  enq[%08x]@04|cnt=%02d %s\n", in, in(10, 20), in.flags({{8, "full "}, {9, "empty"}}));
    show_uart_registers(urd);
    print("  cfg[%08x]@34|fullThreshold tx=%d rx=%d\n", config, config(4, 8), config(12, 16));
    print(" flrs[%08x]@40|inFlr=%d Dst=%d DstChg=%d grcReset=%d\n", resets, resets[3], resets[2], resets[1], resets[0]);
    if (flags.verbose) urd.dump_paragraph();
    print("\n");
}
