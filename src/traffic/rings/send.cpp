// Sends a packet record: chooses the ring, takes a free descriptor, and translates the record's flags into requests to
// the chip.
#include "chip/instance/rings.h"
#include "device/env.h"
#include "formats/frames/segmentation.h"
#include "formats/text.h"
#include "traffic/rings/completions.h"
#include "traffic/rings/transmit.h"
#include "traffic/service.h"
#include "traffic/state.h"

using namespace traffic;

namespace {

using device::aborted, device::failure, device::invalid_parameters, device::no_resources;
using extension = tx_bd_extension;

constexpr uint32_t can_segment = 0x40, can_sum = 0x180015; // in ofld_cap

struct request {
    uint32_t flag;
    uint16_t lflag;
};
// clang-format off
constexpr request sums[] = {
    {TX_FLAG_IP_XSUM,     extension::ip_checksum},        {TX_FLAG_L4_XSUM,  extension::l4_checksum},
    {TX_FLAG_TUN_IP_XSUM, extension::tunnel_ip_checksum}, {TX_FLAG_FCOE_CRC, extension::fcoe_crc},
    {TX_FLAG_ROCE_CRC,    extension::roce_crc},
};
constexpr request others[] = {
    {TX_FLAG_NO_CRC_GEN,  extension::own_crc},            {TX_FLAG_TIME_STAMP, extension::time_stamp},
    {TX_FLAG_LSO_VARIANT, extension::segment_variant},
};
// clang-format on

void add_requests(std::span<const request> table, uint32_t flags, extension& to) {
    for (const auto& [flag, lflag] : table) {
        if (flags & flag) to.lflags |= lflag;
    }
}

// Prepares a frame that the chip is to cut into TCP segments. If the frame can't be cut, prints a message and returns
// false.
bool tx_init_lso(lm_device& device, const l2_packet_t& record, lm_tx_info_t& info) {
    std::vector<uint8_t> room;
    const formats::segment_headers headers = formats::find_segment_headers(frame_of(record, room));
    const uint32_t mss = record.tx.tcp_mss & extension::mss_mask;
    const char* const fault = !(device.settings.ofld_cap & can_segment)
                                  ? "Not sent: this device can't segment packets.\n"
                              : mss == 0 ? "Not sent: the segment size (MSS) must be greater than 0.\n"
                                         : headers.fault;
    if (fault) {
        debug_break(device, fault);
        return false;
    }

    info.extension.hdr_sz = static_cast<uint16_t>(headers.length / 2);
    info.extension.mss = mss;
    info.extension.lflags |= extension::segment | extension::l4_checksum | extension::segment_tunnel;
    if (!headers.ipv6) info.extension.lflags |= extension::ip_checksum;
    if (!headers.ipv6 || headers.in_ipv4_tunnel) info.extension.lflags |= extension::tunnel_ip_checksum;
    if (headers.in_tunnel) info.spare_entries = 2;
    return true;
}

bool translate_flags(lm_device& device, const l2_packet_t& record, lm_tx_info_t& info) {
    const chip::settings& settings = device.settings;
    const uint32_t flags = record.tx.flags;
    info.insert_tag = flags & TX_FLAG_INSERT_VLAN && (settings.vlan_ctrl[0] || settings.vlan_ctrl[1]);
    info.encapsulate = flags & TX_FLAG_TUN_ENCAP;
    info.coalesce_now = flags & TX_FLAG_COALESCE;
    info.push = flags & TX_FLAG_PUSH;
    add_requests(others, flags, info.extension);
    if (flags & TX_FLAG_TCP_LSO) return tx_init_lso(device, record, info);

    if (settings.ofld_cap & can_sum) add_requests(sums, flags, info.extension);
    return true;
}

lm_frag_list_t um_dump_sgl(lm_packet_t& descriptor, const l2_packet_t& record) {
    descriptor.size = total_of(record);
    return {record.pieces, descriptor.size};
}

// Copies the destination address into the descriptor. If the record has no bytes, prints a message and returns false.
bool tx_get_dst_mac_addr(lm_device& device, lm_packet_t& descriptor, const l2_packet_t& record) {
    if (record.pieces.empty()) {
        debug_break(device, "Debug Break Message: Invalid frag count.\n");
        return false;
    }
    for (uint32_t i = 0; i < descriptor.dst_mac.size(); ++i) {
        const uint8_t* const byte = l2_main_get_byte(record, i); // the address may continue in the next piece
        descriptor.dst_mac[i] = byte ? *byte : 0;
    }
    return true;
}

int stalled(const lm_device& device, descriptors& pool, stall reason) {
    chip::trace(device, trace_error, reason == no_descriptor ? "No tx desc\n" : "No bd\n");
    pool.stalls |= reason;
    return no_resources;
}

// Returns whether the ring exists, and whether a completion can name it. If not, prints a message.
bool can_send_by(lm_device& device, uint32_t ring) {
    const uint32_t rings = std::min(static_cast<uint32_t>(device.rings.tx.size()), most_sending_rings);
    if (ring >= rings) debug_break(device, format("invalid chain index (%d, %d)\n", ring, rings).c_str());
    return ring < rings;
}

int send_packet(lm_device& device, const packet& record) {
    const uint32_t chosen = lm_hwrm_get_tx_ring_id(device);
    const uint32_t ring = chosen == chip::ring_by_packet ? record->pipe : chosen;
    if (!can_send_by(device, ring)) return failure;

    descriptors& pool = state_of(device).tx[ring];
    if (pool.free_descq.empty()) return stalled(device, pool, no_descriptor);
    if (record->pieces.size() > most_pieces) {
        debug_break(device, "Debug Break Message: frag_list is too long\n");
        return invalid_parameters;
    }
    if (record->pieces.size() >= device.rings.tx[ring].bd_left) return stalled(device, pool, no_entries);

    lm_packet_t& descriptor = *pool.free_descq.front();
    const lm_frag_list_t list = um_dump_sgl(descriptor, *record);
    lm_tx_info_t info;
    if (!translate_flags(device, *record, info) || !tx_get_dst_mac_addr(device, descriptor, *record)) return failure;

    descriptor.record = record;
    if (lm_send_packet(device, descriptor, list, info) != send_result::sent) {
        descriptor.record = nullptr;
        chip::trace(device, trace_error, "send failed.\n");
        return failure;
    }
    pool.free_descq.pop_front();
    return 0;
}

}

int um_send_packet(lm_device& device, const packet& record) {
    if (device.state == drv_state::running) return send_packet(device, record);

    chip::trace(device, trace_error, "Driver wasn't in RUNNING state: performing a zero-send\n");
    um_proto_complete_tx_packet(device, *record);
    return aborted;
}
