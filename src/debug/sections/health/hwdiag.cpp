// `cdbg hwdiag`: runs the health checks in the other files of this folder, and checks whether the chip's engines have
// reported errors. Some checks select what a debug register shows. They don't restore the old selection.
#include "chip/addresses.h"
#include "chip/chip_id.h"
#include "debug/sections/health/checks.h"
#include "host/time.h"

using namespace debug;

namespace {

constexpr uint32_t classes = 20;

// The registers in which the engines report errors.
constexpr uint32_t tdi_errors = 0x10004C, tdc_errors = 0x180020, tmp_errors = 0x1B0018, te_nic_errors = 0x243000C;
constexpr uint32_t rmp_errors = 0x2200C8, bderbd_errors = 0x40001C, re_plc_errors = 0x14C0018;

// Prints the text of each bit that is set in LATCH, and returns how many of these bits are set.
uint32_t print_error_bits(reg latch, std::initializer_list<error_bit> bits) {
    findings found;
    for (const auto [bit, text] : bits) {
        if (latch[bit]) found.error("%s %u\n", text, latch);
    }
    return found.errors;
}

bool grc_is_usable() {
    constexpr uint32_t perst_por_status = 0x040102AC;

    print("test GRC, addr = 0x%x (should be 0x260048 or 0xb1260048)\n", GRC_CHIP_NUM);
    if (host_reg(GRC_CHIP_NUM).all == chip::dead_register)
        print("Blk GRC in %s is returning 0xdeaddead\n", cur_chip_name);

    const uint32_t power = host_reg(perst_por_status).all;
    if (power == chip::dead_register) print("0xdeaddead problem detected\n");
    if (power == 0) print("VAUX mode!!!");
    return power != chip::dead_register && power != 0;
}

void report_grc_timeout() {
    constexpr uint32_t failed_address = 0x260004;

    if (const reg address = host_reg(failed_address); address.all) return print("grc timeout @ 0x%x !!\n", address);
    print("No grc timeout deteted \n");
}

void check_classification(findings& found) {
    constexpr uint32_t re_cfa_config = 0x01000000, te_cfa_config = 0x02000000, enabled = 1;

    if (!host_reg(re_cfa_config)[enabled]) found.error("re cfa disabled !!\n");
    if (!host_reg(te_cfa_config)[enabled]) found.error("te cfa disabled !!\n");
}

// Compares the FIFOs of the receive parser with those of a parser that has no work. In such a parser, all FIFOs are
// empty except the one with the buffers that are ready for use.
void hwdiag_rxp_fifo(findings& found) {
    constexpr uint32_t fifo_full_empty = 0x21410C, idle = 0x03F7E040;
    // clang-format off
    constexpr const char* names[] = {
        "hdr_result_fifo_full",  "data_rx_fifo_full",          "data_align_fifo_full",   "cos_align_fifo_full",
        "pyld_align_fifo_full",  "ts_capture_align_fifo_full", "alloc_fifo_full",        "resv_fifo_full",
        "wol_msg_fifo_full",     "wol_en_fifo_full",           "mgmt_filter_fifo_full",  "mgmt_mesg_fifo_full",
        "free_intf_fifo_full",
        "hdr_result_fifo_empty", "data_rx_fifo_empty",          "data_align_fifo_empty",  "cos_align_fifo_empty",
        "pyld_align_fifo_empty", "ts_capture_align_fifo_empty", "alloc_fifo_empty",       "resv_fifo_empty",
        "wol_msg_fifo_empty",    "wol_en_fifo_empty",           "mgmt_filter_fifo_empty", "mgmt_mesg_fifo_empty",
        "free_intf_fofo_empty",
    };
    // clang-format on

    const reg status = host_reg(fifo_full_empty);
    for (unsigned bit = 0; bit < std::size(names); ++bit) {
        if (status[bit] != reg{idle}[bit])
            found.error("%s%s (%u:%u)\n", status.when(bit, "", "NOT "), names[bit], bit, bit);
    }
}

// Compares how many packets each engine has received with how many it has passed on. During traffic these numbers
// differ, so this is never counted as an error.
void compare_packet_counts(findings&) {
    constexpr debug_port te_mbr = {0x0241000C, 0x02410010}, transmit_dma = {0x180014, 0x180018};

    const reg te = te_mbr.select(0);
    if (te(16, 31) != te(0, 15)) print("TE pkt mistach %u != %u\n", te(16, 31), te(0, 15));

    const reg tdc = transmit_dma.select(1);
    if (tdc(16, 31) != tdc(0, 15)) print("TDC pkt mismatch %u != %u\n", tdc(16, 31), tdc(0, 15));
    if (tdc(0, 15) != te(16, 31)) print("TDC/TE pkt mismatch %u != %u\n", tdc(0, 15), te(16, 31));
}

void report_pauses() {
    constexpr uint32_t queue_blocked = 0x1480E00, reserved_buffers = 0x230B00, rsv_prefetch_config = 0x216D00;
    constexpr debug_port re_dec = {0x1480024, 0x1480028};
    constexpr uint32_t paused_classes = 6;

    for (uint32_t queue = 0; queue < classes; ++queue) {
        if (!nth(queue_blocked, queue).all) continue;
        print("RE_DEC queue %u blocked due to pause\n", queue);
        // This write clears the register. If the queue is still blocked at the next run, the chip has set the register
        // again.
        store(view::host, queue_blocked + 4 * queue, 1);
    }
    if (const reg paused = re_dec.select(paused_classes); paused(0, classes - 1))
        print("pause_cos = { %s }\n", paused.numbers("%u ", classes));

    for (uint32_t cos = 0; cos < classes; ++cos) {
        if (nth(reserved_buffers, cos).all && !nth(rsv_prefetch_config, cos).all)
            print("RXP(rsv_prefetch_config) not set for COS %u\n", cos);
    }
}

void hwdiag_re_dec_errors(findings& found) {
    report_pauses();
    check_latch(found, bderbd_errors,
                {{0, "BDERBD Fatal Error (Completion Timeout)"}, {3, "BDERBD PCI Poison TLP Fatal Error"}});
}

// Checks whether the receive engines have failed to flush their frames. After a failure, the bit that requested the
// flush is still set, or a debug port still shows the state of the flush.
void check_receive_flushes(findings& found) {
    constexpr debug_port re_plc = {0x14C0028, 0x14C002C};
    constexpr uint32_t flush_state = 0xD, tpa_flush = 0x1500010, re_dec_control = 0x1480000, flushing = 1;

    if (host_reg(re_plc.control).all == (re_plc.enable | flush_state) && host_reg(re_plc.status).all)
        found.error("RE_PLC flush failed\n");
    if (host_reg(tpa_flush).all == 1) found.error("TPA flush failed\n");
    if (host_reg(re_dec_control)[flushing]) found.error("RE flush failed\n");
}

// clang-format off
void check_transmit_latches(findings& found) {
    constexpr uint32_t tdc_flush = 0x18001C, cag_flush = 0x30D080;

    check_latch(found, tdi_errors, {
        { 0, "TDI Zero Length BD"},
        { 1, "TDI Zero Length Pkt"},
        { 2, "TDI Unknown Type"},
        { 3, "TDI Excessive Length"},
        { 4, "TDI Hint Short"},
        { 5, "TDI BD Read Error"},
        {10, "TDI ring error"},
        {11, "TDI  MARB scan interface timeout"}});
    check_latch(found, tdc_errors, {
        { 0, "TDC L2 PCI Fatal Error (Completion Timeout)"},
        { 3, "TDC Request Drop without DMA Error"},
        { 4, "TDC TDI Request Drop without DMA Error"},
        { 5, "TDC TDI Request Zero Length Packet Error"},
        { 6, "TDC TDI Request Unknown BD Type Error"},
        { 8, "TDC TDI Request LHINT Too Short"},
        { 9, "TDC RoCE PCI Fatal Error (Completion Timeout)"},
        {10, "TDC PCI Poison TLP Error"}});
    if (const reg flush = host_reg(tdc_flush); flush[30] && nth(cag_flush, flush(0, 11) / 32).all)
        found.error("Check cag flush for cmpl ring %u\n", flush(0, 11));
    check_latch(found, tmp_errors, {{2, "TMP_TMB_DEC_ERR_INT"}});
}

void hwdiag_tdi_errors(findings& found) {
    check_transmit_latches(found);
    check_latch(found, rmp_errors, {
        {1, "RDI pkt length mismatch"},
        {2, "RDI data > dma and dma != 0"},
        {3, "RDI less data than dma length and data not 0"},
        {4, "RDI data length is zero to dma"},
        {5, "RDI  mbuf_skip > mbuf_legnth"},
        {7, "RDI pxp req data write full"}});
    found.errors += print_error_bits(host_reg(re_plc_errors), {
        {2, "RE_PLC len error"},
        {3, "RE_PLC unknown BD error"},
        {5, "RE_PLC insufficient BD error"},
        {8, "RE_PLC BD read error"},
        {6, "RE_PLC TPA insufficient BD error"}});
    check_latch(found, te_nic_errors, {
        {0, "TE_NIC LSO Type Error"},
        {1, "TE_NIC LSO Header Size Error"},
        {2, "TE_NIC LSO IPID Error"},
        {3, "TE_NIC LSO Header Insert Error"},
        {4, "TE_NIC Bad Format Error"}});
    check_receive_flushes(found);
}
// clang-format on

void check_pending_writes(findings& found) {
    constexpr debug_port pxp = {0x251C, 0x2520};
    constexpr uint32_t internal_requests = 0x12, none_waits = 0xC0047000;
    constexpr std::pair<uint32_t, const char*> selections[] = {
        {0x0C, "Pending write request from rodod"},
        {0x0D, "RODOD PWD queue info"},
        {internal_requests, "PTX indicates there is an internal request and sufficient PD isn't available"},
        {0x16, "PXP indicates that it has PD credits. So just not enough for the request at hand"},
    };
    if (pxp.select(internal_requests).all == none_waits) return;

    ++found.errors;
    for (const auto& [selection, meaning] : selections) {
        const reg shown = pxp.select(selection);
        print("%s %08x: (0x%08x)\n", meaning, host_reg(pxp.control), shown);
    }
}

void hwdiag_doorbell(findings& found) {
    constexpr uint32_t err_stat_0 = 0x280004, err_stat_2 = 0x28000C;

    if (const reg errors = host_reg(err_stat_0); errors.all) found.error("Doorbell err0: %u\n", errors);
    if (const reg errors = host_reg(err_stat_2); errors.all) found.error("Doorbell err2: %u\n", errors);
    check_pending_writes(found);

    print("Based on mbuf_leak_detect_wdlp.tcl for Wdl+ version 0.03 updated 03.02.2018\n");
    if (host_reg(tdc_errors)[0]) print("TDC PCI fatal error detected!\n");
    hwdiag_mbuf_leaks(found);
}

constexpr void (*checks[])(findings&) = {
    check_classification, hwdiag_pcie_pf_state, hwdiag_rxp_fifo,      compare_packet_counts,
    hwdiag_tx_rings,      hwdiag_rx_rings,      hwdiag_re_dec_errors, hwdiag_cmpl_rings,
    hwdiag_tdi_errors,    hwdiag_tx_mbuf,       hwdiag_doorbell,
};

}

void debug::check_latch(findings& found, uint32_t address, std::initializer_list<error_bit> bits) {
    const reg latch = host_reg(address);
    print_error_bits(latch, bits);
    if (latch.all) ++found.errors;
}

reg debug::selected(uint32_t selector, uint32_t value, uint32_t data) {
    store(view::host, selector, value);
    return host_reg(data);
}

uint32_t hwdiag_run() {
    if (!grc_is_usable()) return chip::dead_register;
    report_grc_timeout();

    constexpr uint32_t settling_ms = 10; // the chip may not have handled the driver's last doorbells yet
    os_if_mdelay(settling_ms);
    findings found;
    for (const auto check : checks) check(found);
    shell::print(found.errors ? format("Total %u errors\n", found.errors) : "No obvious failures detected\n");
    return found.errors;
}
