// Prints the state of the two-wire buses: the SMBus controllers of the APE processor, and the I2C controllers of the
// APE and the RodOD processor.
#include "debug/sections/control/sideband.h"

using namespace debug;

namespace {

// clang-format off
constexpr const char* smbus_slave_states[] = {"OK", "res_1", "res_2", "res_3", "res_4", ">TOmin", "res_6", "mstrAbort"};
constexpr flag smbus_modes[] = {
    {31, "reset "},     {30, "enabled "}, {29, "bitbang "}, {28, "addr0 "}, {27, "promiscous "},
    {28, "tmStmpCnt "}, { 9, "arp_en1 "}, { 8, "arp_en0 "}, { 7, "hw_arp "}};
constexpr flag smbus_command[] = {{31, "startBsy "}, {30, "abort "}, {8, "pec"}};
constexpr flag master_events[] = {
    {31, "rxFifoFull "}, {30, "rxThresHit "}, {29, "rxEvent "}, {28, "startBsy0 "}, {27, "txUndrun "}};
constexpr flag slave_events[] = {
    {26, "rxFifoFull "}, {25, "rxThresHit "}, {24, "rxEvent "}, {23, "startBsy0 "}, {22, "txUndrun "},
    {21, "rdEvent "},    {20, "arpEvent "}};

constexpr flag i2c_command[] = {
    {15, "busArb "}, {12, "go "}, {11, "abort "}, {10, "read ", "write "}, {9, "stop "}, {8, "start "}, {5, "sftRst "}};
constexpr flag i2c_result[] = {{6, "bIdle "}, {4, "bBusy "}, {3, "bLost "}, {2, "halt "}, {1, "nak "}, {0, "done "}};
constexpr flag i2c_interrupts[] = {
    {15, "busLost "}, {14, "busBusy "}, {13, "fifoFull "}, {12, "halt "}, {11, "nack "}, {10, "done "}};
constexpr const char* i2c_slave_states[] = {
    "idle", "addrDecB0", "addrB0Ack", "addrDecB1", "addrB1Ack", "txData", "rxData", "txAck", "rxAck"};
constexpr flag write_fifo[] = {{11, "wmark "}, {10, "empty "}, {9, "full "}};
constexpr flag writing[]    = {{8, "done "}, {7, "abort "}, {6, "inProg "}};
constexpr flag reading[]    = {{12, "clkStretch "}, {5, "done "}, {4, "wrap "}, {3, "abort "}, {2, "inProg "}};
constexpr flag read_ram[]   = {{1, "loadErr "}, {0, "inProg "}};
// clang-format on

// Prints which processor uses the two pairs of pins that the APE and the RodOD share.
void show_multiplexer() {
    constexpr uint32_t smb_i2c_mux_sel = 0x04010328;
    const reg select = host_reg(smb_i2c_mux_sel);
    print("---i2cMuxSel[%0x]@4010328|1st:%s 2nd:%s\n", select, select.when(0, "rodod_1", "ape_0"),
          select.when(1, "rodod_2", "ape_1"));
}

void show_smbus_settings(const registers& bus) {
    const reg config = bus[0x00], times = bus[0x04], addresses = bus[0x08], pins = bus[0x14];
    print("    config[%08x]@00|mstrRetryCnt:%d %s\n", config, config(16, 19), config.flags(smbus_modes));
    print("  time_cfg[%08x]@04|%sslvStretch rndm:%dms periodic:%dus idle:%dus\n", times, times.when(31, "400khz "),
          times(24, 30), times(16, 23), times(8, 15));
    print("  addr_cfg[%08x]@08|", addresses);
    for (const unsigned slot : {3u, 2u, 1u, 0u}) {
        if (addresses[8 * slot + 7]) print("addr%d:%x ", slot, addresses(8 * slot, 8 * slot + 6) << 1);
    }
    print("\n mstr_fifo[%08x]@0c|rxPktCnt:%d rxFifoThreshold:%d\n", bus[0x0C], bus[0x0C](16, 22), bus[0x0C](8, 14));
    print("  slv_fifo[%08x]@10|rxPktCnt:%d rxFifoThreshold:%d\n", bus[0x10], bus[0x10](16, 22), bus[0x10](8, 14));
    print("  bit_bang[%08x]@14|CLK:%d DATA:%d\n", pins, pins[31], pins[29]);
}

void show_smbus_events(const char* name, const registers& bus, uint32_t offset) {
    print("  %s[%08x]@%x|mstr:%s\n", name, bus[offset], offset, bus[offset].flags(master_events));
    print("                       |slv: %s\n", bus[offset].flags(slave_events));
}

void show_smbus_activity(const registers& bus) {
    const reg master = bus[0x30], slave = bus[0x34];
    print("  mstr_cmd[%08x]@30|%s rdByteCnt:%d st:%s %s\n", master, smbus_protocols[master(9, 12)], master(0, 7),
          smbus_master_states[master(25, 27)], master.flags(smbus_command));
    print("   slv_cmd[%08x]@34|st:%s %s\n", slave, smbus_slave_states[slave(23, 25)], slave.flags(smbus_command));
    show_smbus_events("event_en", bus, 0x38);
    show_smbus_events("event_st", bus, 0x3C);
    print("  mstr_wrt[%08x]@40|\n   slv_wrt[%08x]@48|\n", bus[0x40], bus[0x48]);
}

void show_device_id(const registers& bus, uint32_t n) {
    const uint32_t at = 0x90 + 0x10 * n;
    const reg vendor = bus[at], device = bus[at + 4], subsystem = bus[at + 8], own = bus[at + 12];
    print("   udid%d_3[%08x]@%x|capab:x%x ver:x%x vendor ID:x%x\n", n, vendor, at, vendor(24, 31), vendor(16, 23),
          vendor(0, 15));
    print("   udid%d_2[%08x]@%x|dev ID:x%x intf:x%x\n", n, device, at + 4, device(16, 31), device(0, 15));
    print("   udid%d_1[%08x]@%x|subsys vendor ID:x%x subsys dev ID:x%x\n", n, subsystem, at + 8, subsystem(16, 31),
          subsystem(0, 15));
    print("   udid%d_0[%08x]@%x|vendor spec ID:x%x\n", n, own, at + 12, own);
}

void show_address_resolution(const registers& bus) {
    const reg enabled{bus[0x00](8, 9)}, state = bus[0x80];
    if (!enabled.all) return;

    print("    arp_st[%08x]@80|%s\n", state, state.flags({{1, "AR0 "}, {0, "AV0 "}, {5, "AR1 "}, {4, "AV1 "}}));
    if (enabled[0]) show_device_id(bus, 0);
    if (enabled[1]) show_device_id(bus, 1);
}

void show_i2c_master(const registers& bus) {
    const reg command = bus[0x80], counts = bus[0x84], pins = bus[0xF8], top = bus[0xFC];
    print("  ctrl0[%08x]@80|scale:%04x %s|%s\n", command, command(16, 31), command.flags(i2c_command),
          command.flags(i2c_result));
    print("  ctrl1[%08x]@84|timeLmt:%02x ackCnt:%d ackWait:%d int:%d addrCnt:%d dataCnt:%d %s\n", counts,
          counts(24, 31), counts(20, 23), counts[19], counts[17], counts(8, 10), counts(0, 4),
          counts.when(16, "addrOnly"));
    print("   top1[%08x]@f8|scl=%d sda=%d\n", pins, pins[31], pins[30]);
    print("   top0[%08x]@fc|%s%s %sintMsk:%s\n", top, top[1] ? top.when(9, "slave:on,int", "slave:on") : "",
          top[0] ? top.when(8, "master:on,int", "master:on") : "", top.flags({{31, "filtBypass "}, {30, "fullFilt "}}),
          top.flags(i2c_interrupts));
}

void show_reading(reg events) {
    print("                     rd(%s)rdram(%s)\n", events.flags(reading), events.flags(read_ram));
}

void show_i2c_slave(const registers& bus) {
    const reg address = bus[0x0C], misc = bus[0x18], ranges = bus[0x24], status = bus[0x64], mask = bus[0x68];
    const uint32_t state = status(21, 24);
    print("\nI2C slave ad[%03x]@0c|addr=%02x\n", address, address(0, 6) * 2);
    print("   misc[%08x]@18|%swmark:%d,%s %s\n", misc,
          misc.flags({{31, "rdRamRdy "}, {29, "clkStretch "}, {22, "!vCh "}}), misc(15, 19), misc.when(20, "on", "off"),
          misc.flags({{5, "!slvDet "}, {0, "sftRst "}}));
    print("rramrg0[%08x]@24|rg0[%03d..%03d] rg1[%03d..%03d]\n", ranges, ranges(0, 7), ranges(8, 15), ranges(16, 23),
          ranges(24, 31));
    print(" status[%08x]@64|wrfifo(%d %s)wr(%s) fsm-%s%s\n", status, status(16, 20), status.flags(write_fifo),
          status.flags(writing), state < std::size(i2c_slave_states) ? "" : "other_", name_at(i2c_slave_states, state));
    show_reading(status);
    print(" intMsk[%08x]@68|wrfifo(%s)wr(%s) int:%s\n", mask, mask.flags(write_fifo), mask.flags(writing),
          mask.when(31, "on", "off"));
    show_reading(mask);
    print("    sda[%08x]@1c|\n    scl[%08x]@74|\n", bus[0x1C], bus[0x74]);
    print("    dbg[%08x]@6c|\n  rmctl[%08x]@70|\n", bus[0x6C], bus[0x70]);
}

}

void cdbg_show_smbus(uint32_t controller, section_flags) {
    show_multiplexer();
    if (!knows_sideband()) return;

    const registers bus(view::ape, 0x60240100 + 0x100 * controller, {{0x00, 17}, {0x48, 1}, {0x80, 12}});
    print("[SMbus %d]@%x\n", controller, bus.base);
    show_smbus_settings(bus);
    show_smbus_activity(bus);
    show_address_resolution(bus);
    print("\n");
}

void cdbg_show_i2c(view owner, uint32_t controller, section_flags) {
    show_multiplexer();

    const uint32_t base = (owner == view::ape ? 0x60240900 : 0xB0000100) + 0x100 * controller;
    const registers bus(owner, base, {{0x0C, 1}, {0x18, 4}, {0x64, 5}, {0x80, 2}, {0xF8, 2}});
    print("[I2C master %s:%d]@%x\n", label(owner), controller, base);
    show_i2c_master(bus);
    show_i2c_slave(bus);
    print("\n");
}
