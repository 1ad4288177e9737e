// Compares two frames, field by field.
#include "formats/crc.h"
#include "shell/print.h"
#include "traffic/frames/checker.h"

using namespace formats;
using traffic::circumstances;

namespace {

struct header_field {
    const char* name;
    uint8_t offset, size;
    const char* shown;
    uint32_t mask = UINT32_MAX;
    int shift = 0;
};

// clang-format off
constexpr header_field control_fields[] = {{"macOpcode", 0, 2, "0x%04x"}, {"macParams", 2, 2, "0x%04x"}};

constexpr header_field ipv4_fields[] = {
    {"ipVer",      0, 1, "0x%02x"}, {"ipType",       1, 1, "0x%02x"}, {"ipPduLen",  2, 2, "%d"},
    {"ipFragID",   4, 2, "%d"},     {"ipFragOffset", 6, 2, "0x%x"},   {"ipTTL",     8, 1, "%d"},
    {"l4Protocol", 9, 1, "%d"},     {"ipHdrChksum", 10, 2, "0x%04x"}, {"ipSA",     12, 4, "0x%08x"},
    {"ipDA",      16, 4, "0x%08x"},
};

constexpr header_field ipv6_fields[] = {
    {"ipVer",         0, 1, "0x%02x", 0xF, 4},  {"ipv6Priority", 0, 2, "0x%02x", 0xFF, 4},
    {"ipv6FlowLabel", 0, 4, "0x%06x", 0xFFFFF}, {"ipPduLen",     4, 2, "%d"},
    {"ipv6NextHeader", 6, 1, "0x%02x"},         {"ipHopLimit",   7, 1, "%d"},
};

constexpr header_field tcp_fields[] = {
    {"tcpSP",      0, 2, "%d"},     {"tcpDP",        2, 2, "%d"},     {"tcpSeqNum",   4, 4, "0x%08x"},
    {"tcpAckNum",  8, 4, "0x%08x"}, {"tcpCodeBits", 12, 2, "0x%04x"}, {"tcpWinSize", 14, 2, "%d"},
    {"tcpUrgPtr", 18, 2, "0x%04x"}, {"tcpChksum",   16, 2, "0x%08x"},
};

constexpr header_field udp_fields[] = {
    {"tcpSP", 0, 2, "%d"}, {"tcpDP", 2, 2, "%d"}, {"udpMsgLen", 4, 2, "%d"}, {"udpChksum", 6, 2, "0x%04x"},
};
// clang-format on

// A field or a header in both frames: as it should be, and as it was found.
struct both {
    bytes reference, found;

    bool there() const { return !reference.empty() && !found.empty(); }
    both part(size_t offset, size_t size) const {
        return {within(reference, offset, size), within(found, offset, size)};
    }
};

struct frames {
    const l2_decoded_frame &reference, &found;

    both operator[](bytes l2_decoded_frame::*part) const { return {reference.*part, found.*part}; }
};

void add_if_apart(field_list& out, const char* name, const std::string& reference, const std::string& found) {
    if (reference != found) out.add(name, "%s (ref) vs. %s (src)", reference.c_str(), found.c_str());
}

uint32_t value_of(const header_field& field, bytes header) {
    const auto value = static_cast<uint32_t>(formats::big_endian(header.subspan(field.offset, field.size)));
    return value >> field.shift & field.mask;
}

void compare_fields(field_list& out, both headers, std::span<const header_field> fields) {
    for (const header_field& field : fields) {
        const uint32_t reference = value_of(field, headers.reference), found = value_of(field, headers.found);
        if (reference != found)
            add_if_apart(out, field.name, format(field.shown, reference), format(field.shown, found));
    }
}

void compare_first_byte(field_list& out, const char* name, both data) {
    const auto [reference, found] = std::ranges::mismatch(data.reference, data.found);
    if (reference == data.reference.end() || found == data.found.end()) return;

    out.add(name, "byte#%td: 0x%02x (ref) vs. 0x%02x (src)", found - data.found.begin(), *reference, *found);
}

void count_differences(field_list& out, const char* name, both data) {
    const size_t count = traffic::bytes_apart(data.reference, data.found);
    if (count != 0) out.add(name, "%zu differences", count);
}

const char* tag_fault(frames two, const circumstances& known) {
    const size_t expected = two.reference.l2.kind->tags, found = two.found.l2.kind->tags;
    if (known.tag_fault) return known.tag_fault;
    if (expected == 0) return found != 0 || known.tag_from_record ? "unexpected VLAN tag present" : nullptr;
    if (found == 0) return "expected VLAN tag not present";

    const both tags = two[&l2_decoded_frame::frame].part(header::macs, header::tag * std::min(expected, found));
    return std::ranges::equal(tags.reference, tags.found) ? nullptr : "VLAN tag incorrect";
}

void compare_ethernet(field_list& out, frames two, const circumstances& known) {
    const l2_header &reference = two.reference.l2, &found = two.found.l2;
    const bool only_untagged =
        found.kind->tags == 0 && reference.kind->tags == 1 && found.kind->framed == reference.kind->framed;
    if (!only_untagged) add_if_apart(out, "macHdr", reference.kind->name, found.kind->name);

    for (const auto& [name, offset] : {std::pair("macDA", 0u), std::pair("macSA", header::mac)}) {
        const both address = two[&l2_decoded_frame::frame].part(offset, header::mac);
        add_if_apart(out, name, mac_text(address.reference), mac_text(address.found));
    }
    if (const char* const fault = tag_fault(two, known)) out.add("vlanTag", "%s", fault);
    if (found.type != reference.type)
        out.add("typelen", "typelen field error: 0x%x vs 0x%x", found.type, reference.type);
}

void compare_udp(field_list& out, frames two, const circumstances& known) {
    constexpr char no_verdict[] = "no UDP checksum indication";
    constexpr uint16_t more_or_offset = 0x3FFF;

    compare_fields(out, two[&l2_decoded_frame::udp], udp_fields);
    // An adapter can't check the checksum of a fragment.
    const bool is_fragment = be16(two.found.ipv4, in_ipv4::fragment) & more_or_offset;
    if (!known.lacks_udp_verdict || two.found.ipv4.empty() || is_fragment) return;

    if (!out.entries.empty() && out.entries.back().name == "udpChksum") {
        out.entries.back().value.append(" ").append(no_verdict);
    } else {
        out.add("udpChksum", no_verdict);
    }
}

void compare_transport(field_list& out, frames two, const circumstances& known) {
    if (const both tcp = two[&l2_decoded_frame::tcp]; tcp.there()) {
        compare_fields(out, tcp, tcp_fields);
        count_differences(out, "tcpOption", two[&l2_decoded_frame::tcp_options]);
    } else if (two[&l2_decoded_frame::udp].there()) {
        compare_udp(out, two, known);
    } else if (two.reference.protocol != two.found.protocol) {
        out.add("l4Protocol", "transport (L4) protocol error");
    }
}

void compare_network(field_list& out, frames two, const circumstances& known) {
    compare_first_byte(out, "arpPayload", two[&l2_decoded_frame::arp]);
    if (const both control = two[&l2_decoded_frame::control]; control.there())
        compare_fields(out, control, control_fields);

    const both ipv4 = two[&l2_decoded_frame::ipv4], ipv6 = two[&l2_decoded_frame::ipv6];
    if (ipv4.there()) {
        compare_fields(out, ipv4, ipv4_fields);
        count_differences(out, "ipOption", two[&l2_decoded_frame::ip_options]);
    } else if (ipv6.there()) {
        compare_fields(out, ipv6, ipv6_fields);
        for (const auto& [name, at] : {std::pair("ipv6SA", in_ipv6::source), std::pair("ipv6DA", in_ipv6::destination)})
            add_if_apart(out, name, ipv6_text(ipv6.reference.subspan(at)), ipv6_text(ipv6.found.subspan(at)));
    } else {
        return;
    }
    compare_transport(out, two, known);
}

void compare_payload(field_list& out, both payload) {
    for (size_t i = 0; i < std::min(payload.reference.size(), payload.found.size()); ++i) {
        if (payload.reference[i] == payload.found[i]) continue;
        msg_printf(no_colour, print_warning, "received payload[%zu]=0x%x is different than expected 0x%x\n", i,
                   payload.found[i], payload.reference[i]);
    }
    count_differences(out, "payload", payload);
}

void compare_frames(field_list& out, frames two, const circumstances& known) {
    const both whole = two[&l2_decoded_frame::frame];
    const bool record_objects = known.tag_fault || known.tag_from_record || known.lacks_udp_verdict;
    if (!record_objects && std::ranges::equal(whole.reference, whole.found)) return;

    compare_ethernet(out, two, known);
    compare_network(out, two, known);
    compare_payload(out, two[&l2_decoded_frame::payload]);

    // Some parts of a frame have no field name: an LLC header, MPLS labels, or headers that are missing because the
    // frame was cut off. Differences in them are reported as macHdr or payload.
    if (out.entries.empty()) compare_first_byte(out, "macHdr", whole);
    if (out.entries.empty()) count_differences(out, "payload", whole);
}

void compare_crc(field_list& out, bytes reference, const circumstances& known) {
    const uint32_t crc = swapped(crc32(reference, crc32(known.stacking_header)));
    if (crc != *known.crc) out.add("macCrc", "0x%08x (ref) vs. 0x%08x (src) CRC error (s/w)", crc, *known.crc);
}

}

size_t traffic::bytes_apart(bytes reference, bytes frame) {
    if (std::ranges::equal(reference, frame)) return 0;

    const size_t common = std::min(reference.size(), frame.size());
    size_t count = std::max(reference.size(), frame.size()) - common;
    for (size_t i = 0; i < common; ++i) count += reference[i] != frame[i];
    return count;
}

field_list l2_main_compare_decoded(const l2_decoded_frame& found, const l2_decoded_frame& reference,
                                   const circumstances& known) {
    field_list out;
    compare_frames(out, {reference, found}, known);
    msg_printf(no_colour, print_inform, "There are %zu diferences\n", out.entries.size());
    msg_printf(no_colour, print_inform, "message_text %s\n",
               out.entries.empty() ? "" : out.entries.back().value.c_str());
    if (known.crc) compare_crc(out, reference.frame, known);
    return out;
}
