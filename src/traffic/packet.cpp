#include "traffic/packet.h"
#include "chip/instance/resources.h"
#include "formats/crc.h"
#include "formats/frames/network.h"
#include "host/host.h"
#include "host/memory.h"
#include "shell/print.h"

using namespace traffic;

namespace {

bool pieces_adjoin(const l2_packet_t& record) {
    const auto apart = [](auto piece, auto next) { return piece.data() + piece.size() != next.data(); };
    return std::ranges::adjacent_find(record.pieces, apart) == record.pieces.end();
}

// Copies each piece to a place of its own in the record's new memory, with at least GAP bytes between them.
bool move_to_new_memory(l2_packet_t& record, size_t gap) {
    // The memory is one byte larger than necessary, because a block can't be empty.
    const size_t size = total_of(record) + gap * record.pieces.size() + 1;
    const auto memory =
        record.is_received() ? std::make_shared_for_overwrite<uint8_t[]>(size) : l2_bmgmt_alloc_buffer(size);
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

    if (l2_main_is_frag_form(*copy)) copy->pieces.assign(1, {copy->memory.get(), total_of(*copy)});
    return copy;
}

void tell_fragments(const l2_packet_t& split, const void* former_frame) {
    for (size_t i = 0; i < split.pieces.size(); ++i)
        msg_printf(no_colour, print_inform, "l2_main_fragment_frame: Frag #%zu addr: %p!!!\n", i,
                   split.pieces[i].data());

    if (split.tx.flags & TX_FLAG_CONTIG_BUF) {
        msg_printf(no_colour, print_inform, "l2_main_fragment_frame: set TX_FLAG_CONTIG_BUF bit\n");
    } else {
        msg_printf(no_colour, print_inform, "Fragments: free contiguous temp buffer pkt_buf_ptr %p!!!\n", former_frame);
    }
}

void tell_freed_fragments(const l2_packet_t& record) {
    for (size_t i = 0; i < record.pieces.size(); ++i) {
        msg_printf(no_colour, print_inform, "Free fragments %zu: ptr %p!!!\n", i, record.pieces[i].data());
        if (!(record.tx.flags & TX_FLAG_CONTIG_BUF)) continue;

        msg_printf(no_colour, print_inform, "Freed contigous block ptr!!!\n");
        return;
    }
}

}

uint32_t traffic::total_of(const l2_packet_t& record) {
    size_t total = 0;
    for (const auto piece : record.pieces) total += piece.size();
    return static_cast<uint32_t>(total);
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

std::shared_ptr<uint8_t[]> l2_bmgmt_alloc_buffer(size_t size) {
    platform::Memory& arena = host::current().memory;
    auto* const block = static_cast<uint8_t*>(arena.take(size));
    if (!block) {
        say("Failed to allocated memory, free (ptr %p)\n", block);
        return nullptr;
    }

    msg_printf(no_colour, print_inform, "Allocated memory for data buffer (virtual ptr 0x%lx physical ptr 0x%lx )\n",
               reinterpret_cast<uintptr_t>(block), host::dma_address(block));
    return {block, [&arena](const uint8_t* taken) {
                msg_printf(no_colour, print_inform, "Free buffer (ptr %p)\n", taken);
                arena.give(taken);
            }};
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

std::optional<l2_crc_t> l2_main_check_crc(const l2_packet_t& record) {
    if (!(record.tx.flags & TX_FLAG_NO_CRC_GEN) && !(record.rx.flags & RX_FLAG_CRC)) return {};

    std::vector<uint8_t> room;
    const formats::bytes frame = frame_of(record, room);
    if (record.is_received()) return {{formats::swapped(record.rx.crc), formats::crc32(frame)}};

    const size_t end = frame.size() - formats::header::crc;
    return {{formats::get<uint32_t>(frame, end), formats::crc32(frame.first(end))}};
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
    // There are zeros between the pieces. An adapter that ignores the address of each piece sends these zeros, so the
    // fault is noticed.
    constexpr size_t gap = 16;
    if (record->is_received()) return nullptr;
    if (l2_main_is_frag_form(*record)) return record;

    const packet split = std::make_shared<l2_packet_t>(*record);
    split->tx.flags |= contiguous ? TX_FLAG_FRAG_LIST | TX_FLAG_CONTIG_BUF : TX_FLAG_FRAG_LIST;
    if (!move_to_new_memory(*split, contiguous ? 0 : gap)) {
        say("Memory allocation of %d bytes failed\n", record->length);
        return nullptr;
    }
    tell_fragments(*split, l2_main_get_byte(*record, 0));
    return split;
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

void l2_main_free_packet(packet& record) {
    if (!record) return;

    if (l2_main_is_frag_form(*record)) tell_freed_fragments(*record);
    msg_printf(no_colour, print_inform, "free packet_desc_ptr %p!!!\n", record.get());
    record.reset();
}

bool l2_main_set_bd_lengths(l2_packet_t& record, std::span<const uint32_t> lengths) {
    if (record.is_received() || l2_main_is_frag_form(record) || lengths.empty()) return false;

    std::span<uint8_t> rest(record.pieces[0].data(), record.length);
    record.pieces.clear();
    for (const uint32_t length : lengths.first(std::min<size_t>(lengths.size(), most_pieces) - 1)) {
        if (length >= rest.size()) break;
        if (length > 0) record.pieces.push_back(rest.first(length));
        rest = rest.subspan(length);
    }
    record.pieces.push_back(rest);
    return true;
}

bool l2_main_set_push(l2_packet_t& record) {
    if (record.is_received()) return false;

    const bool scattered = l2_main_is_frag_form(record) && !(record.tx.flags & TX_FLAG_CONTIG_BUF);
    if (record.length > longest_push || scattered) {
        msg_printf(no_colour, print_inform, record.length > longest_push ? "<512\n" : "splitted and fragmented.\n");
        return false;
    }
    record.tx.flags |= TX_FLAG_PUSH;
    return true;
}

bool l2_main_set_lso(l2_packet_t& record, uint16_t mss, uint8_t option_words, bool variant) {
    if (record.is_received()) return false;

    record.tx.flags |= variant ? TX_FLAG_TCP_LSO | TX_FLAG_LSO_VARIANT : TX_FLAG_TCP_LSO;
    record.tx.tcp_mss = mss;
    record.tx.tcp_opt_size = option_words;
    return true;
}

bool l2_main_set_pipe(l2_packet_t& record, uint32_t pipe) {
    if (record.is_received()) return false;

    record.pipe = pipe;
    return true;
}

bool l2_main_set_rx_torix_flag(l2_packet_t& record, uint32_t header_length) {
    const bool first_kind = header_length == torix_length;
    if (!record.is_received() || (!first_kind && header_length != torix2_length)) return false;

    record.rx.flags |= first_kind ? RX_FLAG_TORIX_HDR_INCLUDED : RX_FLAG_TORIX2_HDR_INCLUDED;
    msg_printf(no_colour, print_inform, "Set pkt_ptr->u.rx.flags %s\n",
               first_kind ? "RX_FLAG_TORIX_HDR_INCLUDED" : "RX_FLAG_TORIX2_HDR_INCLUDED");
    return true;
}
