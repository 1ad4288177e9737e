// Checks the transmit, receive and completion rings, but only as many of them as a Nimbra B has.
#include "debug/sections/health/checks.h"
#include <map>

using namespace debug;

namespace {

// Not only the transmit and the receive engine have a register for each ring, but also other blocks of the chip. These
// are the addresses of the other blocks' registers for ring 0.
constexpr uint32_t tdi_arbiter = 0x101000, tdi_state = 0x103000, tdi_owner = 0x107000;
constexpr uint32_t placement_mode = 0x14C7000, placement_class = 0x14C8000;
constexpr uint32_t doorbell_map = 0x283000;

// Bits of a ring's status.
constexpr unsigned busy = 0, paused = 1, ready = 2, idle = 5, invalid_page = 7, pushing = 9;

// A transmit or receive ring. Each of the two kinds has an engine that fetches the ring's descriptors, and both engines
// have the same registers.
struct descriptor_ring {
    uint32_t engine, number;

    reg at(uint32_t row) const { return nth(engine + row, number); }
    bool enabled() const { return at(0xD000)[0]; }
    reg status() const { return at(0xE000); }
    uint32_t producer() const { return at(0x10000).all; }
    uint32_t consumer() const { return at(0x11000).all; }
    uint32_t completed() const { return at(0x12000).all; }
    reg pause_mapping() const { return at(0x12800); } // only for receive rings
    bool lacks_host_address() const { return at(0xF000).all && !(at(0xB000)[0] && at(0xC000)[0]); }
};
constexpr uint32_t transmit_engine = 0x80000, receive_engine = 0x400000;
// Offsets of registers that the transmit engine and the receive engine both have.
constexpr uint32_t read_error = 0x18, fatal_errors = 0x1C, function_id = 0x2000;

std::string function_name(bool is_virtual, uint32_t number) {
    return format("%s:%u", is_virtual ? "VF" : "PF", number);
}

std::string owner_of_transmit(uint32_t ring) {
    const reg map = nth(tdi_owner, ring);
    return function_name(map[16], map[16] ? map(0, 6) : map(8, 11));
}

std::string owner_of_receive(uint32_t ring) {
    const reg map = nth(receive_engine + function_id, ring);
    return function_name(map[31], map[31] ? map(8, 19) : map(0, 3));
}

std::string doorbell_of(uint32_t ring) {
    const reg map = nth(doorbell_map, ring);
    return fill("DB(%u) %s Logic:%u", {map[19] << 19, function_name(map[18], map(10, 17)), map(0, 9)});
}

// Checks a transmit ring that is enabled. Each ring needs an arbiter of its own, so USERS counts how many of the rings
// that were checked use each arbiter.
void check_enabled_transmit(findings& found, descriptor_ring ring, std::map<uint32_t, uint32_t>& users) {
    const uint32_t t = ring.number;
    const std::string owner = owner_of_transmit(t);
    if (!ring.status()[ready]) {
        found.error("Tx ring %u of %s not ready\n", t, owner);
    } else {
        const uint32_t consumer = ring.consumer();
        if (consumer != ring.producer()) print("Tx ring %u of %s has pending tx pkts\n", t, owner);
        if (consumer != ring.completed()) print("Tx ring %u of %s has incomplete BDs\n", t, owner);
    }

    const uint32_t arbiter = nth(tdi_arbiter, t).all;
    for (uint32_t others = users[arbiter]++; others > 0; --others)
        found.error("Duplicated arbiter %u for Tx ring %u of %s\n", arbiter, t, owner);
    if (ring.lacks_host_address()) found.error("Invalid host addr for Tx ring %u for %s\n", t, owner);
}

void report_push(uint32_t ring) {
    constexpr uint32_t channels = 24, push_control = 0x284000;

    print("Tx ring %u push active\n", ring);
    for (uint32_t channel = 0; channel < channels; ++channel) {
        if (const reg push = nth(push_control, channel); push(0, 8) == ring)
            return print("push chnl %u: %u\n", channel, push);
    }
}

void check_disabled_transmit(findings& found, descriptor_ring ring) {
    const uint32_t t = ring.number;
    const reg status = ring.status();
    if (!status[idle]) {
        found.error("Tx ring %u not idle\n", t);
        if (status[pushing]) report_push(t);
    }
    if (status[busy]) {
        print("\nprod%u\n\ncons%u\n\ncmpl%u\n", ring.producer(), ring.consumer(), ring.completed());
        found.error("Tx ring %u busy\n", t);
    }

    const reg tdi = nth(tdi_state, t);
    if (tdi[2]) found.error("TDI ring %u not idle\n", t);
    if (tdi[1]) found.error("MQTDI ring %u not idle\n", t);
}

void check_back_pressure(findings& found, uint32_t port) {
    constexpr std::pair<uint32_t, uint32_t> selection[] = {{0x04, 15}, {0x08, 0}, {0x0C, 15}, {0x10, 15}, {0x00, 2}};

    const uint32_t debug_mux = 0x1C0200 + 0x10000 * port;
    for (const auto& [offset, value] : selection) store(view::host, debug_mux + offset, value);
    const registers shown(view::host, debug_mux + 0x20, 2);
    if (shown[0][24]) found.error("TXP %u is back preassured by PA %u %u\n", port, shown[0], shown[4]);
}

void report_receive_buffers(descriptor_ring ring, const std::string& owner) {
    constexpr uint32_t ring_select = 0x14C0030, ring_buffers = 0x14C0034;

    const uint32_t r = ring.number, consumer = ring.consumer();
    if (consumer == ring.producer()) {
        print("Rx ring %u of %s has no posted buffer\n", r, owner);
    } else if (selected(ring_select, r, ring_buffers).all == 0) {
        print("No BD buff for Rx ring %u\n", r);
    }
    if (consumer != ring.completed()) print("Rx ring %u of %s has incomplete BDs\n", r, owner);
}

void check_enabled_receive(findings& found, descriptor_ring ring, reg status) {
    const uint32_t r = ring.number;
    const std::string owner = owner_of_receive(r);
    if (!status[ready]) {
        found.error("Rx ring %u of %s not ready\n", r, owner);
    } else if (status[paused]) {
        found.error("Rx ring %u of %s paused\n", r, owner);
    } else {
        report_receive_buffers(ring, owner);
    }
    if (ring.lacks_host_address()) found.error("Invalid host addr for Rx ring %u for %s\n", r, owner);

    const reg mapping = ring.pause_mapping(), expected = nth(placement_class, r);
    if (mapping[0] && expected.all && expected.all != mapping(1, 6))
        found.error("Incorrect BD Pause mapping for Rx ring %u (%u != %u)\n", r, expected, mapping(1, 6));
}

void check_disabled_receive(findings& found, descriptor_ring ring, reg status) {
    if (!status[idle]) found.error("Rx ring %u not idle\n", ring.number);
    if (!status[busy]) return;

    print("prod%u cons%u cmpl%u ", ring.producer(), ring.consumer(), ring.completed());
    found.error("Rx ring %u busy\n", ring.number);
}

void check_receive(findings& found, descriptor_ring ring) {
    // Bits of the ring's mode. STALLS and PAUSES say what happens to a frame if the ring has no buffer for it.
    constexpr unsigned stalls = 1, placing = 2, pauses = 3;

    const uint32_t r = ring.number;
    const reg status = ring.status();
    const bool enabled = ring.enabled();
    if (status[invalid_page]) found.error("Rx ring %u had invalid PTE addr detected", r);
    (enabled ? check_enabled_receive : check_disabled_receive)(found, ring, status);

    const reg mode = nth(placement_mode, r);
    if (mode[stalls]) found.error("Rx ring %u in BD_STALL %s\n", r, mode.when(pauses, "and PAUSE mode!!!!", "mode"));
    if (mode[pauses] && !(mode[placing] && enabled))
        found.error("Rx ring %u in disabled but pause enabled RE_PLC %u BDERBD %u\n", r, mode, enabled);
    if (!mode[pauses] && status[paused] && ring.pause_mapping()[0])
        found.error("Rx ring %u paused but not enabled\n", r);
}

void check_completion(findings& found, uint32_t c) {
    constexpr uint32_t producer = 0x302000, consumer = 0x303000, control = 0x317000, state = 0x318000;
    constexpr uint32_t flush_request = 0x14C0038, flush_ring = 0x14C003C;

    const reg status = nth(state, c);
    if (!nth(control, c)[0]) {
        if (status[busy]) found.error("prod%u cons%u Cmpl ring %u not idle\n", nth(producer, c), nth(consumer, c), c);
        return;
    }
    if (!status[ready]) {
        found.error("Cmpl ring %u of %s not ready\n", c, doorbell_of(c));
    } else if (nth(consumer, c).all != nth(producer, c).all) {
        found.error("Cmpl ring %u of %s has unprocessed completions\n", c, doorbell_of(c));
    }
    if (host_reg(flush_request).all == 1) found.error("Unable to flush Cmpl ring %u\n", host_reg(flush_ring));
}

}

void hwdiag_tx_rings(findings& found) {
    constexpr uint32_t rings = 340, ports = 3;

    std::map<uint32_t, uint32_t> arbiter_users;
    for (descriptor_ring ring{transmit_engine, 0}; ring.number < rings; ++ring.number) {
        if (ring.enabled()) {
            check_enabled_transmit(found, ring, arbiter_users);
        } else {
            check_disabled_transmit(found, ring);
        }
    }
    for (uint32_t port = 0; port < ports; ++port) check_back_pressure(found, port);

    if (const reg failed = host_reg(transmit_engine + read_error); failed[0])
        found.error("read cmpl err detected on Tx ring %u\n", failed(1, 10));
    check_latch(found, transmit_engine + fatal_errors,
                {{0, "BDETBD Fatal Error (Completion Timeout)"}, {3, "DETBD PCI Poison TLP Fatal Error"}});
}

void hwdiag_rx_rings(findings& found) {
    constexpr uint32_t rings = 484;

    for (uint32_t number = 0; number < rings; ++number) check_receive(found, {receive_engine, number});
    if (const reg failed = host_reg(receive_engine + read_error); failed[0])
        found.error("Read cmpl err detected on Rx ring %u\n", failed(1, 10));
}

void hwdiag_cmpl_rings(findings& found) {
    constexpr uint32_t rings = 604, bitmap = (rings + 31) / 32;
    constexpr uint32_t ring_overflow = 0x300080, incorrect_programming = 0x300100, read_failure = 0x300180;

    const registers overflown(view::host, ring_overflow, bitmap), misaligned(view::host, incorrect_programming, bitmap),
        unreadable(view::host, read_failure, bitmap);
    for (uint32_t c = 0; c < rings; ++c) {
        check_completion(found, c);
        if (overflown.has_bit(c)) found.error("Cmpl ring %u overflow\n", c);
        if (misaligned.has_bit(c))
            found.error("Cmpl ring %u incorrectly programmed (i.e. host addr not 16B aligned)\n", c);
        if (unreadable.has_bit(c)) found.error("Cmpl ring %u has fatal error upon PTE requests PCI memory read\n", c);
    }
    for (uint32_t c = 0; c < rings; c += 32) {
        if (unreadable.has_bit(c)) found.error("PTE mem read err for cmpl 0x%x (%x) of %s\n", c, c, doorbell_of(c));
    }
}
