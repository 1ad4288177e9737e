// Shows a packet record as a list of names and values.
#include "formats/frames/dump.h"
#include "formats/frames/network.h"
#include "host/memory.h"
#include "shell/print.h"
#include "traffic/packet.h"

using formats::field_list;

namespace {

struct flag_name {
    uint32_t flag;
    const char* name;
};

// clang-format off
constexpr flag_name transmit_flags[] = {
    {TX_FLAG_INSERT_VLAN, "insertVlanTag"}, {TX_FLAG_IP_XSUM, "ipXsumOffld"},  {TX_FLAG_L4_XSUM, "l4XsumOffld"},
    {TX_FLAG_NO_CRC_GEN, "noCrcGen"},       {TX_FLAG_COALESCE, "coalesceNow"}, {TX_FLAG_TCP_LSO, "doTcpLso"},
    {TX_FLAG_FRAG_LIST, "validFragList"},   {TX_FLAG_TORIX, "torix"},          {TX_FLAG_TORIX2, "torix2"},
    {TX_FLAG_VNTAG, "vntag"},               {TX_FLAG_TIME_STAMP, "TsStamp"},
};

constexpr flag_name receive_flags[] = {
    {RX_FLAG_VLAN_TAG, "validVlanTag"},         {RX_FLAG_IP_XSUM, "validIpXsum"},
    {RX_FLAG_TUN_IP_XSUM, "validTunIpXsum"},    {RX_FLAG_TCP, "isTcpSegment"},
    {RX_FLAG_UDP, "isUdpDatagram"},             {RX_FLAG_PTP, "ptp_wo_ts"},
    {RX_FLAG_PTP_STAMP, "ptp_ts"},              {RX_FLAG_FCOE, "isFCoEDatagram"},
    {RX_FLAG_ROCE, "isRoCEDatagram"},           {RX_FLAG_L4_XSUM, "validL4Xsum"},
    {RX_FLAG_TUN_L4_XSUM, "validTunL4Xsum"},    {RX_FLAG_CRC, "validCrc"},
    {RX_FLAG_INNER_CRC, "validFCoERoCECRC"},    {RX_FLAG_FRAG_LIST, "validFragList"},
    {RX_FLAG_TORIX_HDR_INCLUDED, "torix"},      {RX_FLAG_TORIX2_HDR_INCLUDED, "torix2"},
    {RX_FLAG_VNTAG, "vntag"},                   {RX_FLAG_JUMBO, "isJumboPlc"},
    {RX_FLAG_HDS, "isHdsPlc"},                  {RX_FLAG_GRO_JUMBO, "isGROJumboPlc"},
    {RX_FLAG_GRO_HDS, "isGROHdsPlc"},           {RX_FLAG_VLAN_EXTRACT, "validVlanExtract"},
    {RX_FLAG_INNER_IPV4, "innerIPV4"},          {RX_FLAG_INNER_IPV6, "innerIPV6"},
};
// clang-format on

void add_flags(field_list& out, uint32_t flags, std::span<const flag_name> names) {
    std::string text;
    for (const auto [flag, name] : names) {
        if (flags & flag) text.append(name).append(" ");
    }
    out.add("flags", "%s", text.c_str());
}

void add_lengths(field_list& out, const l2_packet_t& record) {
    std::string text;
    for (const auto piece : record.pieces) text += format("%zu ", piece.size());
    out.add("fragLengths", "%s", text.c_str());
}

void add_payload(field_list& out, formats::bytes frame) {
    constexpr size_t shown = 256, per_item = 10;

    frame = formats::within(frame, 0, shown);
    for (size_t item = 0; item * per_item < frame.size(); ++item) {
        std::string text;
        for (const uint8_t byte : formats::within(frame, item * per_item, per_item)) text += format("0x%02x ", byte);
        out.add(formats::numbered("payload", item), "%s", text.c_str());
    }
}

void add_received(field_list& out, const l2_packet_t& record, formats::bytes frame) {
    const auto& rx = record.rx;
    out.add("pktType", "rx");
    add_flags(out, rx.flags, receive_flags);
    if (rx.tpa_ts != 0) out.add("tpats", "0x%x", rx.tpa_ts);
    if (rx.tpa_offset != 0) out.add("tpaoffset", "0x%x", rx.tpa_offset);
    out.add("metadata", "0x%08x", rx.metadata);
    out.add("meta_format", "0x%08x", rx.meta_format);
    out.add("cfa_code", "0x%08x", rx.cfa_code);
    out.add("cfa_hash0", "0x%08x", rx.cfa_hash0);
    out.add("cfa_hash1", "0x%08x", rx.cfa_hash1);
    if (rx.flags & RX_FLAG_VLAN_TAG) out.add("vlanTag", "0x%04x", record.vlan_tci);
    out.add("torixHdrVal", "0x%x", traffic::stacking_header_length(record) ? formats::byte_at(frame, 0) : 0);
    out.add("vntagVal", "0x%x", rx.vntag_val);
    out.add("ipChksum", "0x%04x", rx.ip_checksum);
    out.add("l4Chksum", "0x%04x", rx.l4_checksum);
    out.add("crc", "0x%08x", rx.crc);
    out.add("hwRxStatus", "0x%08x", rx.hw_status);
    out.add("fragCount", "%zu", record.pieces.size());
    out.add("fragAddr", "%s", traffic::fragment_addresses(record).c_str());
    if (!l2_main_is_frag_form(record)) return out.add("fragLengths", "%u", record.length);

    add_lengths(out, record);
    add_payload(out, frame);
}

void add_transmit(field_list& out, const l2_packet_t& record, formats::bytes frame) {
    const auto& tx = record.tx;
    out.add("pktType", "tx");
    add_flags(out, tx.flags, transmit_flags);
    out.add("torixHdrVal", "0x%x", tx.torix_val);
    out.add("vntagVal", "0x%x", tx.vntag_val);
    out.add("tcpMss", "%u", tx.tcp_mss);
    out.add("tcpOptionSize", "%u", tx.tcp_opt_size);
    out.add("ipg", "%u", tx.ipg);
    out.add("fragCount", "%zu", record.pieces.size());
    add_lengths(out, record);
    out.add("fragAddr", "%s", traffic::fragment_addresses(record).c_str());
    add_payload(out, frame);
}

}

uint64_t traffic::address_of(const l2_packet_t& record, const uint8_t* byte) {
    return record.is_received() ? reinterpret_cast<uintptr_t>(byte) : host::dma_address(byte);
}

std::string traffic::address_text(uint64_t address) {
    return format("0x%x 0x%x ", static_cast<uint32_t>(address), static_cast<uint32_t>(address >> 32));
}

std::string traffic::fragment_addresses(const l2_packet_t& record) {
    std::string text;
    for (const auto piece : record.pieces) {
        text += address_text(address_of(record, piece.data()));
        if (!l2_main_is_frag_form(record)) break;
    }
    return text;
}

field_list l2_main_decode_and_dump_pkt(const l2_packet_t& record) {
    std::vector<uint8_t> room;
    const formats::bytes frame = traffic::frame_of(record, room);
    if (frame.size() != record.length) {
        say("Fragments (%zu bytes) don't add up the total (%d bytes).\n", frame.size(), record.length);
        return {};
    }
    if (const uint32_t stacking = traffic::stacking_header_length(record)) {
        msg_printf(no_colour, print_warning, "%s Packet includes %s header\n", record.is_received() ? "RX" : "TX",
                   stacking == traffic::torix_length ? "TORIX" : "TORIX2");
    }
    field_list fields = formats::l2_dump_frame(traffic::bare_frame(record, frame));
    if (!room.empty()) msg_printf(no_colour, print_inform, "free tmp buffer %p!!!\n", room.data());
    return fields;
}

void l2_main_dump_pkt_attributes(const l2_packet_t& record, field_list& out) {
    std::vector<uint8_t> room;
    (record.is_received() ? add_received : add_transmit)(out, record, traffic::frame_of(record, room));
}
