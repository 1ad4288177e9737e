// The tool doesn't keep the packets that it sends. To check a frame, the checker builds it again from the spec. If the
// spec leaves a value to chance or to a counter, the checker copies this value from the frame that it examines. It
// always computes the checksums itself.
#include "traffic/frames/checker.h"
#include "formats/frames/layers.h"
#include "shell/print.h"
#include "traffic/frames/draft.h"
#include "traffic/frames/generator.h"

using namespace traffic;
using namespace formats;

namespace {

using enum word;

using buffer = std::vector<uint8_t>;

// Buffers that are kept between checks, so that a check doesn't have to allocate memory.
struct {
    buffer gathered, tagged, trial, nearest;
} rooms;

// The state of one check.
struct inquiry {
    l2_spec_t spec; // a copy, changed to describe frames without their stacking header
    packet_log log;
    bool received;
    uint32_t shortest = shortest_frame; // a shorter frame is padded to this length
    bytes frame;                        // the examined frame, as it is on the wire
    circumstances known;
    size_t distance = SIZE_MAX; // the number of bytes in which the best reference so far differs from the frame
    size_t carried = 0;
    std::optional<l2_tun_encap_t> outer; // the outer headers that the adapter was to put before the frame
};

void adapt_spec(inquiry& ask) {
    l2_spec_t& spec = ask.spec;
    const uint32_t stacking = layout_of(spec, fullest_shape(spec, none)).macs;
    spec.torixHdrType = none;
    spec.minPktLen -= stacking;
    spec.maxPktLen -= stacking;
    ask.shortest -= stacking;

    // If the spec asks for a wrong checksum, the frame is still reported as wrong.
    if (spec.ipChksumGen == specified) spec.ipChksumGen = software;
    if (spec.tcpChksumGen == specified) spec.tcpChksumGen = software;
}

void insert_tag(inquiry& ask, uint32_t tag) {
    const bytes addresses = within(ask.frame, 0, header::macs);
    rooms.tagged.assign(addresses.begin(), addresses.end());
    put(rooms.tagged, swapped(tag));
    append(rooms.tagged, ask.frame.subspan(addresses.size()));
    ask.frame = rooms.tagged;
}

// Returns the tags directly after the MAC addresses. This is where an adapter inserts and removes a tag. If the frame
// comes from a packet log, the log's tags replace those of the spec, except a tag that the adapter inserts.
tagging first_tags(const inquiry& ask, word l3, bool tagged) {
    const tagging tags = outer_tags(ask.spec, l3, tagged);
    if (tags.by_adapter() != 0) return tags;

    const bytes logged = slice(ask.log.start, header::macs, header::tag);
    if (logged.empty()) return ask.spec.vntagType == none ? tags : tagging{};

    const uint16_t type = be16(logged, 0), control = be16(logged, 2);
    return is_tpid(type) ? tagging{software, {specified, control}, type, uint32_t{control} >> 13} : tagging{};
}

// Returns whether the frame lacks the first VLAN tag of its packet log. This matters if the spec leaves its own tag to
// chance. The adapter removes only one tag: the spec's tag if it has inserted one, otherwise the log's.
bool has_lost_logged_tag(const inquiry& ask, bytes frame) {
    const bytes logged = slice(ask.log.start, header::macs, header::tag);
    return ask.spec.vlanMode == word::random && is_tpid(be16(logged, 0)) &&
           !std::ranges::equal(logged, slice(frame, header::macs, header::tag));
}

// If the adapter has removed the VLAN tag, puts it back into the frame. If an expected tag is missing, notes this and
// inserts the expected tag, so that the fields after it are found in their places.
void restore_tag(inquiry& ask, const l2_packet_t& record, bytes frame, word l3) {
    const tagging possible = first_tags(ask, l3, !has_lost_logged_tag(ask, frame));
    const bool always = first_tags(ask, l3, ask.spec.vlanMode != word::random).insertion != none;
    const uint32_t expected = possible.outermost(possible.tag.value);
    ask.frame = frame;
    ask.known.tag_fault = nullptr;
    ask.known.tag_from_record = record.tx.flags & TX_FLAG_INSERT_VLAN || record.rx.flags & RX_FLAG_VLAN_TAG;
    if (possible.insertion == none) return;

    // If the removed tag was 0, only the record's metadata show that there was one, and sometimes nothing does.
    if (ask.known.tag_from_record || record.rx.flags & RX_FLAG_VLAN_EXTRACT) {
        insert_tag(ask, (ask.received ? expected & 0xFFFF0000 : uint32_t{record.tx.vlan_tpid} << 16) | record.vlan_tci);
        ask.known.tag_from_record = false;
    } else if (const uint16_t type = be16(frame, header::macs); always && !is_tpid(type) && type != expected >> 16) {
        insert_tag(ask, expected);
        const bool is_zero = possible.tag.mode == specified && (expected & 0xFFFF) == 0;
        if (!ask.received || !is_zero) ask.known.tag_fault = "expected VLAN tag not present";
    }
}

layout with_options_found(const inquiry& ask, shape guess) {
    layout at = layout_of(ask.spec, guess);
    if (guess.ip_options != 0 && ask.spec.ipRandOption == on) {
        const size_t first_ipv4 = at.has_outer_ip() && !at.outer_ipv6 ? at.outer_ip : at.network;
        guess.ip_options = std::min(ipv4_option_length(within(ask.frame, first_ipv4)), guess.ip_options);
        at = layout_of(ask.spec, guess);
    }
    if (guess.tcp_options != 0 && ask.spec.tcpRandOption == on) {
        guess.tcp_options = std::min(tcp_option_length(within(ask.frame, at.transport)), guess.tcp_options);
        at = layout_of(ask.spec, guess);
    }
    return at;
}

// Writes a checksum into a part of the frame. PART must be a view of FRAME.
void put_checksum(room frame, bytes part, size_t field, uint16_t checksum) {
    if (!part.empty())
        writer(frame.subspan(static_cast<size_t>(part.data() - frame.data()), part.size()), field).u16(checksum);
}

void finish_packet(room frame, const carrier& packet, word header_by, word transport_by) {
    const bytes own = within(packet.packet, 0, packet.headers), segment = packet.segment();
    if (header_by == hardware && !packet.is_ipv6)
        put_checksum(frame, own, in_ipv4::checksum, l2_inet_checksum(own, in_ipv4::checksum));
    if (transport_by == hardware && (packet.protocol == protocol::tcp || packet.protocol == protocol::udp))
        put_checksum(frame, segment, checksum_field(packet.protocol),
                     transport_checksum(own, packet.protocol, segment));
}

// Computes the checksums that the adapter has inserted into a frame from a packet log. If the outer UDP checksum is 0,
// the frame has no such checksum.
void finish_sums(const l2_spec_t& spec, room frame) {
    const carrier outer = carrier_in({ether::bridged, frame}), inner = carrier_in(tunnel_in(outer));
    if (inner.packet.empty()) return finish_packet(frame, outer, spec.ipChksumGen, spec.tcpChksumGen);

    const bool summed = be16(outer.rest(), in_udp::checksum) != 0;
    finish_packet(frame, inner, spec.ipChksumGen, spec.tcpChksumGen);
    finish_packet(frame, outer, spec.tunnelIpChksumGen, summed ? spec.tcpChksumGen : none);
}

void build_reference(inquiry& ask, const layout& at, uint32_t length, buffer& reference) {
    l2_spec_t spec = ask.spec;
    host::random_numbers unused;
    uint16_t id = 0;
    reference.resize(at.size_for(length));
    draft work = {spec, at, reference, unused, id, ask.frame};
    build_frame(work);
    ask.outer = work.encap;
    if (!ask.received) leave_sums_to_adapter(work);
    if (!spec.pktlog.empty()) l2_main_generate_pktlog_packet(work, ask.log);
    if (!spec.pktlog.empty() && ask.received) finish_sums(spec, work.frame);
    reference.resize(work.frame.size());

    // If the tool writes the CRC, it pads a short frame before the adapter inserts anything. So the frame on the wire
    // is longer by what the adapter inserted.
    const size_t inserted = at.tags.by_adapter() + (ask.received ? at.adapters_crc : 0), size = ask.frame.size();
    if (reference.size() < size && (size == ask.shortest || size == ask.shortest + inserted)) reference.resize(size);
}

// The functions below build references, which are frames that the spec allows. They return true as soon as a reference
// is equal to the frame.
bool try_length(inquiry& ask, const layout& at, uint32_t length) {
    build_reference(ask, at, length, rooms.trial);
    if (const size_t apart = bytes_apart(rooms.trial, ask.frame); apart < ask.distance) {
        ask.distance = apart;
        std::swap(rooms.trial, rooms.nearest);
    }
    return ask.distance == 0;
}

// Tries the length of the examined frame, but only if the spec allows this length. Otherwise, a frame that was cut off
// would pass the check.
bool try_lengths(inquiry& ask, const layout& at) {
    const l2_spec_t& spec = ask.spec;
    if (spec.pktLenMode.mode == fixed || at.message != 0) return try_length(ask, at, spec.maxPktLen);

    const size_t on_wire = ask.frame.size() + (ask.received ? 0 : at.adapters_crc);
    const auto length = static_cast<int64_t>(on_wire + at.overhead()) - at.payload - at.trailer;
    if (try_length(ask, at, static_cast<uint32_t>(std::clamp<int64_t>(length, spec.minPktLen, spec.maxPktLen))))
        return true;

    const bool maybe_padded = length <= ask.shortest + 2 * header::crc;
    for (uint32_t shorter = spec.minPktLen; maybe_padded && shorter < std::min<int64_t>(length, spec.maxPktLen);
         ++shorter) {
        if (try_length(ask, at, shorter)) return true;
    }
    return false;
}

std::span<const word> choices(const word& asked, std::span<const word> drawn_from) {
    return asked == word::random ? drawn_from : std::span(&asked, 1);
}

bool try_shapes(inquiry& ask, word l3) {
    constexpr word random_l4[] = {tcp, udp, icmp};
    const l2_spec_t& spec = ask.spec;
    const shape fullest = fullest_shape(spec, l3);

    for (const word l4 : choices(l3 == ip ? spec.ipType : fullest.l4, random_l4)) {
        for (const word encapsulation : choices(spec.encapMode, random_encapsulation)) {
            shape guess = {l3, l4, encapsulation, true, fullest.ip_options, l4 == tcp ? fullest.tcp_options : 0};
            if (try_lengths(ask, with_options_found(ask, guess))) return true;

            guess.tagged = false;
            if (spec.vlanMode == word::random && try_lengths(ask, with_options_found(ask, guess))) return true;
        }
    }
    return false;
}

// Finds the reference that is most similar to the frame, and leaves it in rooms.nearest. A reference is a frame that
// the spec allows. The examined frame is left in ask.frame, with its tag restored to match.
void find_reference(inquiry& ask, const l2_packet_t& record, bytes frame) {
    std::pair nearest = {SIZE_MAX, none};
    for (const word l3 : choices(ask.spec.l3Type, random_l3)) {
        restore_tag(ask, record, frame, l3);
        if (try_shapes(ask, l3)) return;
        if (ask.distance < nearest.first) nearest = {ask.distance, l3};
    }
    restore_tag(ask, record, frame, nearest.second);
}

// Returns how many bytes of outer headers the adapter was to put before the frame.
size_t inserted_length(const l2_spec_t& spec, bytes whole) {
    const bool asked =
        spec.tunnelHwInsert == hardware && over_udp(spec.tunnel) && (spec.l3Type == ip || spec.l3Type == ipv6);
    const size_t network = be16(whole, header::macs) == ether::ipv6 ? header::ipv6 : header::ipv4;
    return asked ? std::min(whole.size(), header::ethernet + network + header::udp + header::overlay) : 0;
}

void compare_inserted(const inquiry& ask, bytes found, field_list& out) {
    if (found.empty() || !ask.outer) return;

    const auto reference = inserted_headers(ask.spec, *ask.outer, ask.carried, found);
    if (const size_t apart = bytes_apart(reference, found)) out.add("tunnelHdr", "%zu differences", apart);
}

}

std::optional<field_list> l2_main_check_packet(const l2_packet_t& record, const l2_spec_t& spec) {
    if (l2_main_is_frag_form(record) && record.pieces.size() > 1) {
        say("Warning: Checker does not support fragmented frames.\n");
        return {};
    }
    inquiry ask = {.spec = spec, .received = record.is_received()};
    if (!prepare(ask.spec, ask.log)) return {};
    adapt_spec(ask);

    const uint32_t stacking = stacking_header_length(record);
    if (stacking != 0 && ask.received) {
        msg_printf(no_colour, print_warning, "l2_main_check: RX Packet includes %s header\n",
                   stacking == torix_length ? "TORIX" : "TORIX2");
    }
    const bytes whole = frame_of(record, rooms.gathered);
    const size_t inserted = ask.received ? inserted_length(ask.spec, whole) : 0;
    ask.carried = whole.size() - inserted;
    find_reference(ask, record, bare_frame(record, whole.subspan(inserted)));

    circumstances& known = ask.known;
    const l2_decoded_frame found = l2_main_decode_frame(ask.frame);
    known.lacks_udp_verdict =
        ask.received && !found.udp.empty() && !(record.rx.flags & (RX_FLAG_L4_XSUM | RX_FLAG_TUN_L4_XSUM));
    if (record.rx.flags & RX_FLAG_CRC) known.crc = record.rx.crc;
    known.stacking_header = within(whole, 0, inserted + stacking);
    field_list differences = l2_main_compare_decoded(found, l2_main_decode_frame(rooms.nearest), known);
    compare_inserted(ask, whole.first(inserted), differences);
    return differences;
}
