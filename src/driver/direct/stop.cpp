// Stops a PCI function that was started without the firmware. This fails only if a queue doesn't become empty. If
// another part of the chip takes too long, the tool only writes this to the trace.
#include "driver/direct.h"
#include "driver/direct/steps.h"
#include "driver/steering.h"
#include "host/time.h"
#include "port/bring_up.h"

namespace {

using namespace direct;

constexpr uint8_t own_queue = 0xFF;
constexpr reg cag_target_flush{0x30D000}, rdi_flush{0x27002C};

struct flag {
    reg where;
    uint32_t bit;
};

bool rises(lm_device& device, flag f) { return chip::poll(device, f.where.address, f.bit, f.bit, patience); }
bool falls(lm_device& device, flag f) { return chip::poll(device, f.where.address, f.bit, 0, patience); }
bool empties(lm_device& device, reg queue) { return falls(device, {queue, ~0u}); }

// Waits until each of FLAGS has been set at least once, but for no longer than about 0.1 seconds. Returns a mask with a
// bit for each flag that was set in this time.
uint32_t await_each(lm_device& device, std::span<const flag> flags) {
    const uint32_t all = (1u << flags.size()) - 1;
    uint32_t seen = 0;
    for (uint32_t looks = 0; looks <= patience.polls; ++looks) {
        for (size_t i = 0; i < flags.size(); ++i) {
            if (read(device, flags[i].where) & flags[i].bit) seen |= 1u << i;
        }
        if (seen == all) break;
        os_if_udelay(patience.us);
    }
    return seen;
}

void report(lm_device& device, host::trace_point code, const char* what, reg where) {
    chip::trace(device, code, "%s reg(0x%X) = 0x%x.\n", what, where.address, read(device, where));
}

flag flushed(uint32_t completion) { return {reg{0x30D080}[completion / 32], 1u << completion % 32}; }
void acknowledge(lm_device& device, flag f) { write(device, f.where, f.bit); }

bool flush_transmit_queue(lm_device& device, uint32_t queue) {
    constexpr reg control{0x100048}, interrupts{0x10004C}, clear_interrupts{0x100054};
    constexpr uint32_t begin = 1, go_on = 2, flush_interrupt = 0x40, txp_flush = 0x10;
    const uint32_t which = (1u << (16 + device.port_num)) + (queue << 8);
    write(device, control, which + begin);
    if (!rises(device, {control, go_on})) {
        chip::trace(device, trace_error, "TDI flush_cntldidn't complete - queue id %x\n", queue);
        return false;
    }
    write(device, control, which + go_on);
    if (read(device, interrupts) & flush_interrupt) write(device, clear_interrupts, flush_interrupt);

    const flag done = {of_txp(device.port_num, txp_flush), 1};
    if (!rises(device, done)) {
        chip::trace(device, trace_error, "TX Queue FLUSH didn't complete - queue id %x\n", queue);
        return false;
    }
    acknowledge(device, done);
    return true;
}

bool flush_receive_queue(lm_device& device, uint32_t queue) {
    constexpr flag running = {{0x216B84}, 1}, decoded = {{0x1480004}, 1};
    constexpr reg operation{0x216B88};
    write(device, {{operation, queue << 8}, {running.where, running.bit}});
    if (!falls(device, running)) {
        report(device, trace_error, "RXP flush didn't complete. -", running.where);
        return false;
    }
    if (!rises(device, decoded)) {
        report(device, trace_error, "RE_DEC didn't complete. -", decoded.where);
        return false;
    }
    acknowledge(device, decoded);
    return true;
}

void lm_disable_tx_ring(lm_device& device, const ring& r) {
    constexpr reg tdc_flush{0x18001C}, tdc_clear_interrupts{0x180028}, queue_status{0x11D000};
    clear_bits(device, db_tx_ring_map[r.id], doorbell_valid);
    clear_bits(device, tbd.control(r.id), ring_engine::enabled);
    if (!falls(device, {tbd.status(r.id), ring_engine::busy}))
        chip::trace(device, trace_error, "RXTBD ring is still busy!\n");

    write(device, tdi_ring_control[r.id], 0);
    if (!falls(device, {tdi_ring_control[r.id], 4}))
        report(device, trace_error, "TDI ring is still busy!", tdi_ring_control[r.id]);

    const flag done = flushed(r.completion);
    write(device, tdc_flush, r.completion + 0x40000000);
    if (!rises(device, done)) report(device, trace_error, "CAG didn't complete -", done.where);
    if (lm_reg_rd(device, 0) != 0) write(device, tdc_clear_interrupts, 4);
    acknowledge(device, done);

    set_bits(device, tbd.control(r.id), ring_engine::reset);
    write(device, queue_status[r.id], 1);
    if (!empties(device, queue_status[r.id])) chip::trace(device, trace_error, "MQTDI didn't complete\n");
}

void flush_placement(lm_device& device, uint32_t completion) {
    constexpr reg start{0x14C0038}, which{0x14C003C};
    const flag done = flushed(completion);
    acknowledge(device, done);
    write(device, {{which, completion}, {start, 1}});
    if (!rises(device, done)) report(device, trace_warning, "BDERBD ring is still busy. -", done.where);
    acknowledge(device, done);
}

void lm_disable_rx_ring(lm_device& device, const ring& r) {
    constexpr reg queue_status{0x14D5000};
    write(device, db_rx_ring_map[r.id], 0);
    clear_bits(device, rbd.control(r.id), ring_engine::enabled);
    if (!falls(device, {rbd.status(r.id), ring_engine::busy}))
        report(device, trace_warning, "BDERBD ring is still busy. -", rbd.status(r.id));
    if (r.completion != chip::no_ring) flush_placement(device, r.completion);

    write(device, {{rbd.control(r.id), ring_engine::reset},
                   {queue_status[r.id], 1},
                   {plc_ring_control[r.id], 16},
                   {rbd.control(r.id), 0}});
    if (!empties(device, queue_status[r.id])) chip::trace(device, trace_error, "MQREBD didn't complete\n");
    write(device, plc_ring_control[r.id], 0);
}

// Waits until the chip has finished the frames of a receive or aggregation ring. Returns false if the completion engine
// or the receive DMA doesn't finish in time.
bool flush_receive_engine(lm_device& device, const ring& r) {
    constexpr flag aggregating = {{0x1500010}, 1}, done[] = {{cag_target_flush, 1}, {rdi_flush, 1}};
    constexpr reg decoder_control{0x1480000};
    clear_bits(device, tpa_vnic_config[r.id], tpa_on);
    write(device, aggregating.where, aggregating.bit);
    if (!falls(device, aggregating)) report(device, trace_warning, "RE_TPA didn't complete. -", aggregating.where);

    write(device, {{cag_target_flush, 1}, {rdi_flush, 1}});
    set_bits(device, decoder_control, 2);
    return await_each(device, done) == 3;
}

void lm_flush_re(lm_device& device) {
    for (const auto kind : {chip::rx_ring, chip::agg_ring}) {
        bool done = true; // the result of the last ring's flush; those before it don't count
        for (const ring& r : rings_of(device, kind)) done = flush_receive_engine(device, r);
        if (done) continue;
        chip::trace(device, trace_error, "CAG | RDI didn't complete. - cag_reg(0x%X) = 0x%x; rdi(0x%x)=0x%x.\n",
                    cag_target_flush.address, read(device, cag_target_flush), rdi_flush.address,
                    read(device, rdi_flush));
    }
    write(device, {{cag_target_flush, 1}, {rdi_flush, 1}});
}

void lm_flush_cag(lm_device& device, const ring& r) {
    const reg control = cag.control(r.id), status = cag.status(r.id);
    const uint32_t stopped = read(device, control) & ~ring_engine::enabled;
    write(device, control, stopped);
    if (!falls(device, {status, ring_engine::busy}))
        chip::trace(device, trace_warning, "CAG_10_ring is still busy. 0x%x=0x%x.\n", status.address,
                    read(device, status));
    write(device, {{control, stopped | ring_engine::reset}, {control, stopped}});
}

void disable_rings(lm_device& device) {
    for (const ring& r : rings_of(device, chip::tx_ring)) lm_disable_tx_ring(device, r);
    lm_del_l2_ctxt_tcam_records(device);
    lm_flush_re(device);

    const std::vector<ring> receiving = buffer_rings(device);
    for (const ring& r : receiving) lm_disable_rx_ring(device, r);
    // Without receive rings that have ids, the PCI function has no VNIC either.
    if (!receiving.empty()) lm_set_vnic_lookup(device, device.vnic_id, {});

    for (const auto kind : {chip::tx_cmp, chip::rx_cmp}) {
        for (const ring& r : rings_of(device, kind)) lm_flush_cag(device, r);
    }
}

}

int lm_flush_tx_ring(lm_device& device, uint8_t queue) {
    for (const ring& r : rings_of(device, chip::tx_ring)) {
        if (queue == own_queue) return flush_transmit_queue(device, read(device, tdi_ring_queue[r.id])) ? 0 : 1;
        if (!flush_transmit_queue(device, queue)) return 1;
    }
    return 0;
}

int lm_flush_rx_ring(lm_device& device, uint8_t queue) {
    constexpr reg ring_queue{0x14C8000};
    for (const auto kind : {chip::rx_ring, chip::agg_ring}) {
        const bool as_given = kind == chip::rx_ring && queue != own_queue;
        for (const ring& r : rings_of(device, kind)) {
            if (!flush_receive_queue(device, as_given ? queue : read(device, ring_queue[r.id]))) return 1;
            if (queue == own_queue) return 0;
        }
    }
    return 0;
}

int lm_flush_tgt(lm_device& device) {
    constexpr reg request{0x2058}, grc_status{0x260030};
    constexpr flag reports[] = {{grc_status, 2}, {tbd_status, 4}, {rbd_status, 4}, {cag_target_flush, 2}};
    constexpr const char* names[] = {"GRC", "BDETBD", "BDERBD", "BDERBD"};
    for (size_t i = 0; i < std::size(reports); ++i) {
        const uint32_t value = read(device, reports[i].where);
        if (!(value & reports[i].bit)) continue;
        chip::trace(device, trace_error, "%s is still flush status: 0x%x=0x%x\n", names[i], reports[i].where.address,
                    value);
        return 1;
    }

    write(device, request, 1);
    const uint32_t seen = await_each(device, reports);
    if (seen != 0xF) chip::trace(device, trace_error, "PXP target flush failed. val= 0x%x\n", seen | 0x10);
    write(device, {{grc_status, 0}, {tbd_status, 4}, {rbd_status, 4}, {cag_target_flush, 2}, {request, 0}});
    return 0;
}

int driver::stop_blocks(lm_device& device) {
    if (!device.is_vf) lm_hw_pm_stop(device); // the port belongs to the parent
    const bool drained = lm_flush_tx_ring(device, own_queue) == 0 && lm_flush_rx_ring(device, own_queue) == 0;
    if (drained) disable_rings(device);
    switch_off_rings(device); // also the completion rings for aggregation, which were left out above
    return drained ? 0 : 1;
}
