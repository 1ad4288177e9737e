#include "traffic/frames/generator.h"
#include "formats/crc.h"
#include "shell/print.h"
#include "traffic/frames/draft.h"
#include <fstream>
#include <utility>

using namespace traffic;
using host::chance;
namespace header = formats::header;

namespace {

using enum word;

uint16_t next_id = 1; // for the id field of IP headers, over all specs

// Memory for the frames of one series. The frames share blocks of the adapter's memory, because allocating a block for
// each frame would take longer than building the frame.
class frame_store {
public:
    // Returns SIZE bytes, or an empty span if there is no memory. FOLLOWING is the number of frames of about this size
    // that will be needed afterwards.
    room take(size_t size, size_t following) {
        // Larger blocks are slow, because the arena gets them from the system each time.
        constexpr size_t usual_block = 24'000;
        constexpr size_t align = 8;

        const size_t needed = (size + align - 1) / align * align;
        if (rest.size() < needed) {
            const size_t bytes = needed * (1 + std::min(following, usual_block / needed));
            block = l2_bmgmt_alloc_buffer(bytes);
            if (!block) return {};
            rest = {block.get(), bytes};
        }
        return std::exchange(rest, rest.subspan(needed)).first(size);
    }
    const std::shared_ptr<uint8_t[]>& owner() const { return block; }

private:
    std::shared_ptr<uint8_t[]> block;
    room rest;
};

// Gives the frame lengths of all packets, or the gaps between the packets, one after the other.
struct series {
    word mode;
    uint32_t least, most, step;
    uint32_t coming = least;

    uint32_t next() {
        if (mode == word::random) return chance.between(least, most);
        return mode == increment ? std::exchange(coming, most - coming < step ? least : coming + step) : most;
    }
};

bool read_log(l2_spec_t& spec, formats::packet_log& log) {
    constexpr size_t longest_file = 4 << 20;

    std::ifstream file(spec.pktlog, std::ios::binary);
    std::string text;
    for (char part[4096]; text.size() < longest_file && file.read(part, sizeof part).gcount() > 0;)
        text.append(part, static_cast<size_t>(file.gcount()));
    log = file.is_open() ? formats::read_packet_log(text) : formats::packet_log{.fault = "can't be opened"};
    if (log.fault) {
        say("\n\nError - Packet log %s: %s!!!\n", spec.pktlog.c_str(), log.fault);
        return false;
    }
    spec.maxPktLen = std::min(log.length, longest_frame) + header::crc;
    spec.minPktLen = std::min(spec.minPktLen, spec.maxPktLen);
    return true;
}

void l2_main_randomize_addresses(l2_spec_t& spec) {
    for (l2_spec_t::number* const address : {&spec.ipSA, &spec.ipDA}) {
        if (address->mode != word::random) continue;
        for (int i = 0; i < 4; ++i) address->value = address->value << 8 | (chance.below(255) + 1);
    }
    for (size_t i = 0; i < spec.macDA.bytes.size(); ++i) {
        for (l2_spec_t::mac_address* const address : {&spec.macDA, &spec.macSA}) {
            if (address->mode == word::random) address->bytes[i] = static_cast<uint8_t>(chance.between(0, 255));
        }
    }
}

word draw_l4() {
    const uint32_t lot = chance.below(50) + 1;
    return lot < 16 ? icmp : lot < 33 ? udp : tcp;
}

// Makes the choices that the spec leaves to chance. Don't change the order of the random numbers: the same seed must
// always give the same packets.
shape draw_shape(l2_spec_t& spec) {
    shape drawn =
        fullest_shape(spec, spec.l3Type == word::random ? random_l3[chance.below(std::size(random_l3))] : spec.l3Type);
    if (spec.vlanMode == word::random) drawn.tagged = chance.below(2) == 0;
    l2_main_randomize_addresses(spec);

    if (drawn.l3 == ip && spec.ipType == word::random) drawn.l4 = draw_l4();
    if (drawn.ip_options != 0 && spec.ipRandOption == on)
        drawn.ip_options = whole_words(chance.between(0, spec.ipOptionSize));
    if (drawn.l4 != tcp) drawn.tcp_options = 0;
    if (drawn.tcp_options != 0 && spec.tcpRandOption == on)
        drawn.tcp_options = whole_words(chance.between(0, spec.tcpOptionSize));
    if (spec.encapMode == word::random)
        drawn.encapsulation = random_encapsulation[chance.below(std::size(random_encapsulation))];
    return drawn;
}

// Copies the outermost tag into the record. If the adapter is to insert this tag, removes it from the frame.
void take_tag(draft& work, l2_packet_t& record) {
    if (work.at.tags.insertion == none) return;

    const size_t before = work.at.macs + header::macs;
    record.vlan_tci = formats::be16(work.frame, before + 2);
    if (work.at.tags.by_adapter() == 0) return;

    record.tx.vlan_tpid = formats::be16(work.frame, before);
    std::ranges::copy_backward(work.frame.first(before), work.from(before + header::tag).begin());
    work.frame = work.from(header::tag);
}

// Appends the CRC. The memory after the frame is large enough for this.
void append_crc(draft& work) {
    const size_t size = work.frame.size(), padded = std::max<size_t>(size, shortest_frame);
    work.frame = {work.frame.data(), padded + header::crc};
    fill(work.from(size), 0);
    formats::put(work.frame, padded,
                 work.spec.crcGen == specified ? work.spec.crcVal : formats::crc32(work.frame.first(padded)));
}

uint32_t transmit_flags(const draft& work) {
    const l2_spec_t& spec = work.spec;
    const layout& at = work.at;
    const bool logged = !spec.pktlog.empty(), has_ip = at.is_ip() || at.has_outer_ip() || logged;
    const bool has_ports = at.l4 == tcp || at.l4 == udp || at.has_outer_udp() || logged;

    const std::pair<uint32_t, bool> flags[] = {
        {TX_FLAG_INSERT_VLAN, at.tags.by_adapter() != 0},
        {TX_FLAG_IP_XSUM, has_ip && spec.ipChksumGen == hardware},
        {TX_FLAG_TUN_IP_XSUM, (has_ip || at.adapters_tunnel) && spec.tunnelIpChksumGen == hardware},
        {TX_FLAG_L4_XSUM, has_ports && spec.tcpChksumGen == hardware},
        {TX_FLAG_NO_CRC_GEN, spec.crcGen != hardware},
        {TX_FLAG_TORIX, spec.torixHdrType == torix},
        {TX_FLAG_TORIX2, spec.torixHdrType == torix2},
        {TX_FLAG_VNTAG, spec.vntagType == vntag},
        {TX_FLAG_TUN_ENCAP, work.encap.has_value()},
        {TX_FLAG_TIME_STAMP, spec.TsStamp == on},
        {at.is_fcoe() ? TX_FLAG_FCOE_CRC : TX_FLAG_ROCE_CRC, at.adapters_crc != 0},
    };
    uint32_t all = 0;
    for (const auto& [flag, set] : flags) all |= set ? flag : 0;
    return all;
}

// Cuts a frame into pieces. No piece is ever empty.
struct cutter {
    room rest;
    std::vector<room>& pieces;

    void cut(size_t size) {
        size = std::min(size, rest.size());
        if (size == 0) return;

        pieces.push_back(rest.first(size));
        rest = rest.subspan(size);
    }
};

void cut_at_random(cutter& frame, uint32_t count) {
    for (; count > 1 && !frame.rest.empty(); --count)
        frame.cut(chance.below(static_cast<uint32_t>((frame.rest.size() + count - 1) / count)) + 1);
}

// Returns the length of the second piece, which holds the IP header, or 0 if the frame has none.
uint32_t network_piece(const layout& at) {
    if (at.is_ip()) return (at.l4 == tcp ? at.bth : at.transport) - at.network;
    if (!at.has_outer_ip()) return 0;
    return at.is_fcoe() ? fcoe_length : at.tunnel_header - at.outer_ip;
}

void cut_by_headers(cutter& frame, uint32_t count, const layout& at) {
    frame.cut(at.outer_ip - at.tags.by_adapter());
    frame.cut(network_piece(at));

    const size_t parts =
        std::min(std::max<size_t>(count, frame.pieces.size()) - frame.pieces.size(), frame.rest.size());
    for (size_t size = parts > 0 ? frame.rest.size() / parts : 0, i = 1; i < parts; ++i) frame.cut(size);
}

void tell_pieces(std::span<const room> pieces) {
    for (size_t i = 0; i < pieces.size(); ++i) {
        const char* const title = i + 1 < pieces.size() ? "BD #" : "Last BD ";
        msg_printf(no_colour, print_inform, "%s%zu buffer_ptr %p\n", title, i, pieces[i].data());
        msg_printf(no_colour, print_inform, "%s%zu no_bytes %zu\n", title, i, pieces[i].size());
    }
    for (size_t i = 0; i < pieces.size(); ++i)
        msg_printf(no_colour, print_inform, "Copy to frag %zu no_bytes %zu\n", i, pieces[i].size());
}

void l2_main_assign_packet_attributes(const draft& work, series& gaps, l2_packet_t& record) {
    const l2_spec_t& spec = work.spec;
    record.length = static_cast<uint32_t>(work.frame.size());
    record.pipe = spec.ringID;
    record.tx.flags = transmit_flags(work);
    record.tx.ipg = static_cast<uint8_t>(gaps.next());
    if (spec.torixHdrType != none) record.tx.torix_val = static_cast<uint8_t>(spec.torixHdrVal);
    if (spec.vntagType != none) record.tx.vntag_val = spec.vntagVal;
    if (work.encap) record.tx.tun_encap = *work.encap;

    cutter frame = {work.frame, record.pieces};
    record.pieces.reserve(spec.maxBDs);
    if (spec.randBDs == on) {
        cut_at_random(frame, spec.maxBDs);
    } else {
        cut_by_headers(frame, spec.maxBDs, work.at);
    }
    frame.cut(frame.rest.size());
    tell_pieces(record.pieces);
}

packet make_packet(draft work, const formats::packet_log& log, series& gaps) {
    const packet record = std::make_shared<l2_packet_t>();
    msg_printf(no_colour, print_inform, "Allocated memory for packet list (ptr %p)\n", record.get());

    build_frame(work);
    leave_sums_to_adapter(work);
    if (work.at.l4 == tcp) {
        msg_printf(no_colour, print_inform, "tcp_pkt_hdr->checksum =%x\n",
                   formats::be16(work.frame, work.at.transport + formats::in_tcp::checksum));
    }
    if (!work.spec.pktlog.empty()) l2_main_generate_pktlog_packet(work, log);
    take_tag(work, *record);
    if (work.spec.crcGen != hardware) append_crc(work);
    l2_main_assign_packet_attributes(work, gaps, *record);
    return record;
}

void tell_lack_of_memory(std::span<const packet> run, size_t made) {
    say(made == 0 ? "Failed to allocate, free memory for packet list node(ptr %p)\n"
                  : "Problem allocating memory, free %p \n",
        run.data());
    say("\n\nError - No memory for packet %zu of %zu!!!\n", made + 1, run.size());
}

std::vector<packet> l2_main_generate(l2_spec_t& spec, const formats::packet_log& log) {
    series lengths = {spec.pktLenMode.mode, spec.minPktLen, spec.maxPktLen, spec.pktLenMode.value};
    series gaps = {spec.ipgMode, spec.minIPG, spec.maxIPG, 1};
    frame_store store;
    std::vector<packet> run(spec.pktCnt);
    msg_printf(no_colour, print_inform, "Allocate memory for packet list %p\n", run.data());

    for (size_t i = 0; i < run.size(); ++i) {
        const uint32_t length = lengths.next();
        const layout at = layout_of(spec, draw_shape(spec));
        const uint32_t size = at.size_for(length);
        const room place = store.take(std::max(size, shortest_frame + header::tag) + header::crc, run.size() - i - 1);
        if (place.empty()) {
            tell_lack_of_memory(run, i);
            return {};
        }
        run[i] = make_packet({spec, at, place.first(size), chance, next_id}, log, gaps);
        run[i]->memory = store.owner();
    }
    if (spec.coalesceNow == on) run.back()->tx.flags |= TX_FLAG_COALESCE;
    return run;
}

}

bool traffic::prepare(l2_spec_t& spec, formats::packet_log& log) {
    return (spec.pktlog.empty() || read_log(spec, log)) && l2_main_compute_overhead(spec);
}

std::vector<packet> l2_main_generate_frames(l2_spec_t& spec) {
    l2_spec_t moved_on = spec;
    formats::packet_log log;
    if (!prepare(moved_on, log)) return {};

    std::vector<packet> run = l2_main_generate(moved_on, log);
    if (!run.empty()) spec = moved_on;
    return run;
}
