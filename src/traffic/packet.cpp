#include "traffic/packet.h"
#include "formats/frames/network.h"
#include "host/host.h"
#include "shell/print.h"

using traffic::packet;

namespace {

size_t total_of(const l2_packet_t& record) {
    size_t total = 0;
    for (const auto piece : record.pieces) total += piece.size();
    return total;
}

bool pieces_adjoin(const l2_packet_t& record) {
    const auto apart = [](auto piece, auto next) { return piece.data() + piece.size() != next.data(); };
    return std::ranges::adjacent_find(record.pieces, apart) == record.pieces.end();
}

// Copies each piece to a place of its own in the record's new memory, with at least GAP bytes between them.
bool move_to_new_memory(l2_packet_t& record, size_t gap) {
    const size_t size = total_of(record) + gap * record.pieces.size() + 1; // a block can't be empty
    const auto memory =
        record.is_received() ? std::make_shared_for_overwrite<uint8_t[]>(size) : traffic::adapter_memory(size);
    if (!memory) return false;

    uint8_t* place = memory.get();
    for (auto& piece : record.pieces) {
        std::copy_n(piece.data(), piece.size(), place);
        piece = {place, piece.size()};
        place += piece.size() + gap;
    }
    record.memory = memory;
    return true;
}

packet gathered(const packet& copy) {
    if (!move_to_new_memory(*copy, 0)) return nullptr;

    if (l2_main_is_frag_form(*copy)) copy->pieces = {{copy->memory.get(), total_of(*copy)}};
    return copy;
}

}

std::shared_ptr<uint8_t[]> traffic::adapter_memory(size_t size) {
    platform::Arena& arena = host::current().memory;
    auto* const block = static_cast<uint8_t*>(arena.take(size));
    if (!block) return nullptr;
    return {block, [&arena](const uint8_t* taken) { arena.give(taken); }};
}

formats::bytes traffic::frame_of(const l2_packet_t& record, std::vector<uint8_t>& room) {
    if (!record.pieces.empty() && pieces_adjoin(record)) return {record.pieces[0].data(), total_of(record)};

    room.clear();
    for (const auto piece : record.pieces) formats::append(room, piece);
    return room;
}

uint32_t traffic::stacking_header_length(const l2_packet_t& record) {
    if (record.tx.flags & TX_FLAG_TORIX || record.rx.flags & RX_FLAG_TORIX_HDR_INCLUDED) return torix_length;
    return record.tx.flags & TX_FLAG_TORIX2 || record.rx.flags & RX_FLAG_TORIX2_HDR_INCLUDED ? torix2_length : 0;
}

formats::bytes traffic::bare_frame(const l2_packet_t& record, formats::bytes frame) {
    const size_t crc = record.tx.flags & TX_FLAG_NO_CRC_GEN ? formats::header::crc : 0;
    return formats::within(frame.first(frame.size() - crc), stacking_header_length(record));
}

bool l2_main_is_frag_form(const l2_packet_t& record) {
    return record.tx.flags & TX_FLAG_FRAG_LIST || record.rx.flags & RX_FLAG_FRAG_LIST;
}

uint8_t* l2_main_get_byte(const l2_packet_t& record, uint32_t index) {
    if (index >= record.length) return nullptr;

    for (const auto piece : record.pieces) {
        if (index < piece.size()) return &piece[index];
        index -= static_cast<uint32_t>(piece.size());
    }
    return nullptr;
}

packet l2_main_duplicate_packet(const l2_packet_t& record) {
    const packet copy = std::make_shared<l2_packet_t>(record);
    if (record.is_received() && record.pieces.size() > 1)
        copy->rx.hds_hdr_len = static_cast<uint32_t>(record.pieces[0].size());
    return gathered(copy);
}

packet l2_main_convert_rx_to_tx(const l2_packet_t& record) {
    l2_packet_t copy = {.length = record.length, .pipe = record.pipe, .pieces = record.pieces};
    copy.tx.flags = TX_FLAG_FRAG_LIST;
    return gathered(std::make_shared<l2_packet_t>(std::move(copy)));
}

packet l2_main_fragment_frame(const packet& record, bool contiguous) {
    constexpr size_t gap = 16; // an adapter that doesn't follow each descriptor's address sends zeros
    if (record->is_received()) return nullptr;
    if (l2_main_is_frag_form(*record)) return record;

    const packet split = std::make_shared<l2_packet_t>(*record);
    split->tx.flags |= contiguous ? TX_FLAG_FRAG_LIST | TX_FLAG_CONTIG_BUF : TX_FLAG_FRAG_LIST;
    if (move_to_new_memory(*split, contiguous ? 0 : gap)) return split;

    say("Memory allocation of %d bytes failed\n", record->length);
    return nullptr;
}

packet l2_main_genmagic(std::span<const uint8_t, 6> mac, uint32_t offset) {
    constexpr int repeats = 16;
    constexpr uint8_t usual_gap = 12;

    std::vector<uint8_t> frame(mac.size(), 0xFF);
    formats::append(frame, mac);
    formats::put(frame, formats::swapped(formats::ether::wake_on_lan));
    frame.insert(frame.end(), offset, 0);
    frame.insert(frame.end(), mac.size(), 0xFF);
    for (int i = 0; i < repeats; ++i) formats::append(frame, mac);

    l2_packet_t magic = {.length = static_cast<uint32_t>(frame.size()), .tx = {.ipg = usual_gap, .status = 0}};
    magic.pieces = {std::span(frame).first(formats::header::ethernet),
                    std::span(frame).subspan(formats::header::ethernet)};
    return l2_main_duplicate_packet(magic);
}

bool l2_main_set_bd_lengths(l2_packet_t& record, std::span<const uint32_t> lengths) {
    if (record.is_received() || l2_main_is_frag_form(record) || lengths.empty()) return false;

    std::span<uint8_t> rest(record.pieces[0].data(), record.length);
    record.pieces.clear();
    for (const uint32_t length : lengths.first(std::min<size_t>(lengths.size(), traffic::most_pieces) - 1)) {
        if (length >= rest.size()) break;
        if (length > 0) record.pieces.push_back(rest.first(length));
        rest = rest.subspan(length);
    }
    record.pieces.push_back(rest);
    return true;
}

bool l2_main_set_push(l2_packet_t& record) {
    constexpr uint32_t longest_push = 512;
    if (record.is_received()) return false;

    const bool scattered = l2_main_is_frag_form(record) && !(record.tx.flags & TX_FLAG_CONTIG_BUF);
    if (record.length > longest_push || scattered) {
        msg_printf(no_colour, print_inform, record.length > longest_push ? "<512\n" : "splitted and fragmented.\n");
        return false;
    }
    record.tx.flags |= TX_FLAG_PUSH;
    return true;
}
