// Prints the state of the blocks through which frames pass between the ports, the processors and the engines.
#include "debug/sections/tables.h"

namespace {

using namespace debug;

constexpr uint32_t port_arbiter = 0x250000, rx_multiport = 0x220000, tx_multiport = 0x1B0000;
constexpr uint32_t port_count = 3; // the last port is the loopback

// One of the inner values of a block. To read it, the tool writes SELECTOR to the block's control register, and then
// reads its debug register. TEXT says how the value is printed. It can use 64 bits: this value is in bits 0 to 31, and
// the value of the probe before it is in bits 32 to 63.
struct probe {
    uint32_t selector;
    line text;
};
constexpr column whole(0, 31), upper(16, 31), lower(0, 15), upper_before(48, 63), lower_before(32, 47);

// clang-format off
constexpr probe arbiter_probes[] = {
    {0, {" sel%d: total rxPktCnt:%04x  txPktCnt:%04x\n", {number, upper, lower}}},
    {1, {" sel%d: %08x\n",                               {number, whole}}},
    {2, {" sel%d: port0 rxPktCnt:%04x  txPktCnt:%04x\n", {number, upper, lower}}},
    {3, {" sel%d: port1 rxPktCnt:%04x  txPktCnt:%04x\n", {number, upper, lower}}},
    {4, {" sel%d: lpbk  rxPktCnt:%04x  txPktCnt:%04x\n", {number, upper, lower}}},
};
constexpr probe rx_probes[] = {
    {0, {" sel0~1:%08x", {whole}}}, {1, {" %08x tang %04x %04x\n", {whole, upper_before, lower_before}}},
    {2, {" sel2~3:%08x", {whole}}}, {3, {" %08x ape  %04x %04x\n", {whole, upper_before, lower_before}}},
    {4, {" sel4~5:%08x", {whole}}}, {5, {" %08x kong %04x %04x\n", {whole, upper_before, lower_before}}},
    {6, {" sel6~7:%08x", {whole}}}, {7, {" %08x dest_dec\n", {whole}}},
    {8, {" sel8:%08x client\n", {whole}}},
};
constexpr probe tx_probes[] = {
    {0x00, {" sel0-:%08x  te_req\n", {whole}}},
    {0x10, {" sel10~1:%08x", {whole}}}, {0x11, {" %08x  proc_fwd\n", {whole}}},
    {0x20, {" sel20:%08x  te_req_cnt\n", {whole}}},
    {0x21, {" sel21:%08x  remove_cnt\n", {whole}}},
    {0x22, {" sel22:%08x  te_req_mgmt_cnt\n", {whole}}},
    {0x23, {" sel23:%08x  tmp_fwd\n", {whole}}},
    {0x30, {" sel3-:%08x  multi_msg_builder\n", {whole}}},
    {0x40, {" sel4-:%08x  multi_port\n", {whole}}},
    {0x80, {" sel80~2:%08x", {whole}}}, {0x81, {" %08x", {whole}}}, {0x82, {" %08x  ape_mgmt_filter\n", {whole}}},
    {0x84, {" sel84~6:%08x", {whole}}}, {0x85, {" %08x", {whole}}}, {0x86, {" %08x  tang_mgmt_filter\n", {whole}}},
    {0x88, {" sel88~a:%08x", {whole}}}, {0x89, {" %08x", {whole}}}, {0x8A, {" %08x  kong_mgmt_filter\n", {whole}}},
    {0x90, {" sel9-:%08x  cmd_credit\n", {whole}}},
};
// clang-format on

// Prints the values of all PROBES of a block. The debug register, which shows these values, comes right after the
// control register.
void show_probes(uint32_t control_address, uint32_t selector_mask, std::span<const probe> probes,
                 const char* head = "") {
    constexpr uint32_t enable = 0x80000000;

    print("[debug status]@%x\n%s", control_address, head);
    borrowed control(view::host, control_address);
    entry seen = {{0, 0}};
    for (const probe& it : probes) {
        control.set((control.before() & ~selector_mask) | it.selector | enable);
        seen = {{fetch(view::host, control_address + 4), seen.words[0]}, it.selector};
        shell::print(it.text.of(seen));
    }
    control.give_back();
}

void dump(uint32_t base, std::initializer_list<registers::run> runs) {
    for (const auto [offset, count] : runs) cdbg_dump_regs(base + offset, view::host, count);
}

std::string buffer_state(reg configuration, reg watermark) {
    return fill("|  %d     %d    %04x(%5d)",
                {configuration[31], configuration[0], watermark(0, 15), watermark(0, 15) * 32});
}

void show_buffers() {
    constexpr const char *ports[] = {"port 0", "port 1", "lpbk  "}, *clients[] = {"APE ", "KONG"};

    const registers r(view::host, rx_multiport + 0x400, 32);
    print("rx multi-port @%08x\n"
          "12k buf|reset enable watermark       16k buf|reset enable watermark\n"
          "-------|----- ------ -----------     -------|----- ------ -----------\n",
          r.base);
    for (uint32_t i = 0; i < port_count; ++i) {
        print(" %s%s     ", ports[i], buffer_state(r[4 * i], r[0x20 + 4 * i]));
        if (i < std::size(clients)) print("%s   %s", clients[i], buffer_state(r[0x40 + 4 * i], r[0x60 + 4 * i]));
        print("\n");
    }
}

// Prints a row of registers that contain buffer sizes, one for each processor and port. The first line has the sizes in
// units of 32 bytes, as the registers contain them, and the second line has them in bytes.
void show_shares(const char* name, const registers& r) {
    std::string units, bytes;
    for (uint32_t processor = 0; processor < 3; ++processor) {
        for (uint32_t port = 0; port < port_count; ++port) {
            const char* const bar = processor > 0 && port == 0 ? "|" : "";
            const reg share = r[0x20 * processor + 4 * port];
            units += fill("%s %04x ", {bar, share});
            bytes += fill("%s%5d ", {bar, share.all * 32});
        }
    }
    print("%s%s\n         %s bytes\n", name, units, bytes);
}

void show_first_buffers() {
    const registers sizes(view::host, rx_multiport, 24);
    print("rx multi-port @%08x\n"
          "          [APE]port0,1,lpbk|[KONG]port0,1,lpbk|[TANG]port0,1,lpbk\n"
          "         ----- ----- ----- |----- ----- ----- |----- ----- -----\n",
          rx_multiport);
    show_shares("buf_size ", sizes);
    show_shares("watermark", {view::host, rx_multiport + 0x60, 24});
}

// Prints how often the APE has detected and cleared a fault of its buffers. If the APE's memory can't be read, these
// two counters are left out, and the section goes on.
void show_buffer_recoveries() {
    using firmware::ape::ncsi_address;
    constexpr uint32_t detected = 0x58, recovered = 0x5C;

    print("  ncsi offset=0x%x\n", ncsi_address);
    dwords data(sizeof(firmware::ape::ncsi_data) / 4);
    if (hwrm_dbg_read_direct(ncsi_address, view::ape, data) == 0)
        print("  cbuf dtct=%d rcvry=%d\n", data[detected / 4], data[recovered / 4]);
}

void show_tx_control() {
    constexpr flag interrupts[] = {{0, " tePktDrop"}, {1, " mgmtPktDrop"}, {2, " tmbDecErr"}, {3, " mgmtNoDest"}};

    const registers r(view::host, tx_multiport, 8);
    print("tx multi-port @%08x\n", r.base);
    print(" ctrl0[%08x]@00|teDown=%d tmpEn=%d\n", r[0], r[0][1], r[0][0]);
    print(" stat0[%08x]@04|msgQEmpty=%d\n", r[4], r[4][0]);
    print(" ctrl1[%08x]@08|portReq,Cd,PktSend,Te=%02x,%02x,%02x,%02x\n", r[8], r[8](0, 7), r[8](8, 15), r[8](16, 23),
          r[8](24, 31));
    print(" ctrl2[%08x]@0c|procEn=%s\n", r[0xC],
          r[0xC].flags({{24, " ape"}, {25, " tang"}, {26, " kong"}, {27, " dbg"}}));
    print(" intst[%08x]@18|int: %s\n", r[0x18], r[0x18].flags(interrupts));
    print(" inmsk[%08x]@1c|mask:%s\n", r[0x1C], r[0x1C].flags(interrupts));
}

void show_tx_ports() {
    constexpr const char* names[] = {" p0 ", " p1 ", "lpbk"};

    const registers r(view::host, tx_multiport, {{0x100, 3}, {0x120, 3}, {0x140, 3}});
    print("[port ctrl]\n");
    for (uint32_t at = 0x100; const char* name : names) {
        print(" %s@%x,%x,%x|tmbCos=%02x discardEn=%d lpbkHdrStrip=%d mtu=%d\n", name, at, at + 0x20, at + 0x40,
              r[at](0, 7), r[at + 0x20][0], r[at + 0x20][1], r[at + 0x40](0, 15));
        at += 4;
    }
}

void show_tx_processors() {
    constexpr const char* names[] = {"ape ", "tang", "kong"};

    const registers r(view::host, tx_multiport, {{0x160, 3}, {0x180, 3}, {0x1A0, 3}});
    print("[ucpu ctrl & stat]\n");
    for (uint32_t at = 0x160; const char* name : names) {
        const reg control = r[at + 0x20], queues = r[at + 0x40];
        print(" %s@%x,%x,%x|defDest=%x fwdMgmtPktStop=%d pathCtrl=%d |rqstQ=%s procQ=%s\n", name, at, at + 0x20,
              at + 0x40, r[at](0, 2), control[0], control[1], queues.when(1, "idle", "busy"),
              queues.when(0, "idle", "busy"));
        at += 4;
    }
}

void show_send_filters() {
    constexpr uint32_t filters = 8;

    const auto cam_at = [](uint32_t offset) {
        return registers(view::host, tx_multiport + offset,
                         {{0, filters}, {0x40, filters}, {0x80, filters}, {0xC0, filters}, {0x100, filters}});
    };
    const registers cams[] = {cam_at(0x200), cam_at(0x340), cam_at(0x480)};
    print("[processor Send Filters] U=untag, V=vlan, D=destMask\n"
          "  i|UV vlan destmac [APE]  D|UV vlan destmac [TANG] D|UV vlan destmac [KONG] D\n"
          "  =|== ==== ============== =|== ==== ============== =|== ==== ============== =\n");
    for (uint32_t at = 0; at < 4 * filters; at += 4) {
        print("  %d", at / 4);
        for (const registers& r : cams) {
            print("|%c%c %04x %04x-%04x-%04x %x", r[at].when(0, "e", "."), r[at].when(1, "e", "."), r[at + 0x40](0, 15),
                  r[at + 0x80](16, 31), r[at + 0x80](0, 15), r[at + 0xC0](0, 15), r[at + 0x100](0, 2));
        }
        print("\n");
    }
}

// Prints a buffer manager. ALL lists its registers, which are printed only if VERBOSE is true.
void show_buffer_manager(const char* side, uint32_t base, std::initializer_list<registers::run> all, bool verbose) {
    print("%s buf manager@%x qMgmtEn=%d\n", side, base, host_reg(base + 4)[0]);
    if (verbose) dump(base, all);
    print("\n");
}

}

void cdbg_show_port_macro(section_flags flags) {
    print("port macro @%x\n", port_arbiter);
    show_probes(port_arbiter + 0x18, 0xFFFF, std::span(arbiter_probes).first(first_generation() ? 2 : 5));
    if (flags.verbose) dump(port_arbiter, {{0, 64}, {0x2000, first_generation() ? 31u : 14u}});
    print("\n");
}

void cdbg_show_rx_multiport(section_flags flags) {
    first_generation() ? show_first_buffers() : show_buffers();
    show_probes(rx_multiport + 0xC0, 0xFFFF, std::span(rx_probes).first(first_generation() ? 6 : 9),
                "                          pkCnt in  out dropCur full sendFsm hdrFifo:full,empty\n");
    if (flags.verbose) {
        first_generation() ? dump(rx_multiport, {{0, 48}, {0x148, 70}})
                           : dump(rx_multiport, {{0, 48}, {0x148, 51}, {0x400, 26}});
    }
    show_buffer_recoveries();
    print("\n");
}

void cdbg_show_tx_multiport(section_flags flags) {
    show_tx_control();
    show_tx_ports();
    show_tx_processors();
    show_send_filters();
    show_probes(tx_multiport + 0x10, 0xFF, tx_probes);
    if (flags.verbose) dump(tx_multiport, {{0, first_generation() ? 9u : 14u}, {0x100, 64}, {0x3C00, 15}});
    print("\n");
}

void cdbg_show_tx_port(section_flags flags, int port) {
    for (uint32_t index = 0; index < port_count; ++index) {
        if (!is_asked(port, index)) continue;

        const uint32_t base = 0x1C0000 + 0x10000 * index;
        print("---- tx port%d @%x  TxpEn:%d\n", index, base, host_reg(base)[0]);
        if (flags.verbose) dump(base, {{0, 5}, {0x80, 16}, {0x100, 3}, {0x200, 22}, {0x400, 28}});
    }
    print("\n");
}

void cdbg_show_te_mbr_ring(section_flags flags) {
    // The Quillet has rings, but not this table.
    const uint32_t rings = cur_chip_cfg_id == chip_cfg::quillet ? 0 : chip_sizes().clients;
    const memory headers = {view::host, 0x2411000, rings};
    print("[TE MBR Ring Inter Header]*%d @%08x\n  Id  lcos  mdata  spif  svif\n====  ====  =====  ====  ====\n",
          headers.entries, headers.address);
    headers.each([&](const entry& e) {
        print(" %3x    %x    %3x     %x    %2x\n", e.number, e(29, 31), e(16, 28), e(14, 15),
              e(0, is_skarrow() ? 11 : 7));
        if (flags.verbose) print("  %08x:%08x\n", e.address, e.words[0]);
    });
    print("\n");
}

// clang-format off
void cdbg_show_bmrbm(section_flags flags) {
    if (cdbg_in_vaux) return print("BMRBM not active in Vaux!!\n");
    show_buffer_manager("rx", 0x230000,
                        {{0, 2}, {0x100, 20}, {0x300, 20}, {0x500, 20}, {0x700, 20}, {0x900, 20}, {0xB00, 20},
                         {0xD00, 20}, {0xF00, 12}, {0x1000, 20}, {0x11F0, 20}, {0x1600, 9}}, flags.verbose);
}

void cdbg_show_bmtbm(section_flags flags) {
    if (cdbg_in_vaux) return print("BMTBM not active in Vaux!!\n");
    show_buffer_manager("tx", 0x190000,
                        {{0, 2}, {0x100, 21}, {0x300, 21}, {0x500, 21}, {0x700, 21}, {0x900, 21}, {0xB00, 21},
                         {0xF00, 12}, {0x11F0, 20}, {0x1600, 9}}, flags.verbose);
}
// clang-format on
