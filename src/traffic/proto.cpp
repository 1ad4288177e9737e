#include "traffic/proto.h"
#include "device/env.h"
#include "host/host.h"
#include "traffic/service.h"
#include "traffic/state.h"
#include <utility>

namespace {

using device::aborted, device::failure;

um_proto_t& proto_of(lm_device& device) { return traffic::state_of(device).proto; }

bool is_enabled(const lm_device& device) { return device.state == drv_state::running; }

int um_return_packet(lm_device& device, const l2_packet_t& record) {
    if (device.state != drv_state::running) return aborted;

    um_return_rx_packet(device, record);
    return 0;
}

// Prepares a received packet for being sent back. It keeps its VLAN tag, and it is sent from the buffers in which it
// was received. These buffers don't hold the packet's CRC.
void um_proto_fix_rx_flags(l2_packet_t& record) {
    record.tx.flags = 0;
    if (record.rx.flags & RX_FLAG_VLAN_TAG) record.tx.flags |= TX_FLAG_INSERT_VLAN;
    record.tx.vlan_tpid = static_cast<uint16_t>(record.rx.metadata >> 16);
    if (record.rx.flags & RX_FLAG_FRAG_LIST) record.tx.flags |= TX_FLAG_FRAG_LIST;
    record.pipe = 0;
}

}

uint32_t um_get_next_tseq(lm_device& device, uint32_t pipe) { return proto_of(device).pipes[pipe].next++; }
uint32_t um_pick_next_tseq(lm_device& device, uint32_t pipe) { return proto_of(device).pipes[pipe].next; }
uint32_t um_pick_last_posted_tseq(lm_device& device, uint32_t pipe) { return proto_of(device).pipes[pipe].last_posted; }

int um_proto_send(lm_device& device, const traffic::packet& record) {
    if (!is_enabled(device)) {
        chip::trace(device, trace_error, "um_proto_send: Send failed. No driver is running\n");
        return failure;
    }
    if (record->pipe >= MAX_TX_PIPE) return failure;
    if (proto_of(device).host_loopback || traffic::state_of(device).blast.memory) {
        chip::trace(device, trace_error, "um_proto_send: Send failed. %s mode on\n",
                    proto_of(device).host_loopback ? "Host loopback" : "Burst");
        return failure;
    }

    const host::critical_section no_interrupts;
    record->tx.tseq = um_get_next_tseq(device, record->pipe);
    const uint8_t before = std::exchange(record->tx.status, 0);
    const int status = um_send_packet(device, record);
    if (status != 0) record->tx.status = before; // no completion will follow that could restore it
    return status;
}

traffic::packet um_proto_receive(lm_device& device) {
    const host::critical_section no_interrupts;
    auto& queue = proto_of(device).received;
    if (!is_enabled(device) || queue.empty()) return nullptr;

    traffic::packet oldest = std::move(queue.front());
    queue.pop_front();
    return oldest;
}

int um_proto_return_packet(lm_device& device, const l2_packet_t& record) {
    const host::critical_section no_interrupts;
    return is_enabled(device) ? um_return_packet(device, record) : failure;
}

// The record, not the current mode, tells whether the packet was received or sent, because the mode may have changed
// while the packet was in flight.
void um_proto_complete_tx_packet(lm_device& device, l2_packet_t& record) {
    if (record.is_received()) {
        um_return_packet(device, record);
        return;
    }
    uint32_t& last_posted = proto_of(device).pipes[record.pipe].last_posted;
    last_posted = std::max(last_posted, record.tx.tseq);
    record.tx.status = 1;
}

void proto_indicate_rx_packet(lm_device& device, const traffic::packet& record) {
    um_proto_t& proto = proto_of(device);
    if (!proto.host_loopback) {
        proto.received.push_back(record);
        return;
    }
    um_proto_fix_rx_flags(*record);
    // If the packet can't be sent, its buffers go back to the ring immediately, because no completion will return them.
    if (um_send_packet(device, record) != 0) um_return_packet(device, *record);
}
