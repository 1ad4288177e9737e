#include "adapter/packets/headers.h"
#include "formats/rings.h"
#include <bit>

namespace adapter {

using namespace formats;

namespace {

constexpr uint16_t least_type = 0x0600; // a smaller value in the type field is a length

struct Parser {
    bytes frame;
    uint16_t configured_tpid;
    bool knows_fragments; // otherwise each fragment is taken for a whole datagram

    uint8_t byte(size_t at) const { return byte_at(frame, at); }
    uint16_t word(size_t at) const { return be16(frame, at); }

    // Returns the size of the IPv6 extension header at AT, or 0 if TYPE is no extension header.
    size_t extension_size(uint8_t type, size_t at) const {
        switch (type) {
        case protocol::hop_by_hop:
        case protocol::routing:
        case protocol::destination: return 8 + 8u * byte(at + 1);
        case protocol::fragment:
        case protocol::security: return 8;
        case protocol::authentication: return 8 + 4u * byte(at + 1);
        default: return 0;
        }
    }

    Layer::Part part_of(bool is_later, bool has_more) const {
        if (!knows_fragments) return Layer::whole;
        return is_later ? Layer::later_fragment : has_more ? Layer::first_fragment : Layer::whole;
    }

    Layer ipv4(size_t at) const {
        constexpr uint16_t offset = 0x1FFF, more = 0x2000;
        const uint16_t fragment = word(at + in_ipv4::fragment);
        return {.kind = Layer::ipv4,
                .part = part_of(fragment & offset, fragment & more),
                .network = at,
                .transport = at + 4u * (byte(at) & 0xF),
                .end = at + word(at + in_ipv4::length),
                .protocol = byte(at + in_ipv4::protocol)};
    }

    Layer ipv6(size_t at) const {
        constexpr uint16_t offset = 0xFFF8, more = 1;
        Layer layer = {.kind = Layer::ipv6,
                       .network = at,
                       .transport = at + header::ipv6,
                       .end = at + header::ipv6 + word(at + in_ipv6::length),
                       .protocol = byte(at + in_ipv6::next_header)};
        while (const size_t size = extension_size(layer.protocol, layer.transport)) {
            if (layer.transport > frame.size() || layer.part == Layer::later_fragment) break;
            if (layer.protocol == protocol::fragment) {
                const uint16_t fragment = word(layer.transport + 2);
                layer.part = part_of(fragment & offset, fragment & more);
            }
            layer.protocol = byte(layer.transport);
            layer.transport += size;
        }
        return layer;
    }

    // Returns the size of the TCP or UDP header, or 0 if there is none.
    size_t transport_size(const Layer& ip) const {
        if (ip.protocol == protocol::udp) return header::udp;

        const size_t size = 4u * (byte(ip.transport + in_tcp::header_words) >> 4);
        return ip.protocol == protocol::tcp && size >= header::tcp ? size : 0;
    }

    Layer ip(size_t at) const {
        const bool is_ipv4 = byte(at) >= 0x45 && byte(at) <= 0x4F; // version 4, a header of five words or more
        Layer layer = is_ipv4 ? ipv4(at) : byte(at) >> 4 == 6 ? ipv6(at) : Layer{.network = at};
        if (layer.transport > frame.size()) return {};

        const size_t payload = layer.transport + transport_size(layer);
        layer.payload = payload <= std::min(layer.end, frame.size()) ? payload : layer.transport;
        return layer;
    }

    size_t behind_labels(size_t at) const {
        constexpr uint8_t bottom_of_stack = 1;
        while (at < frame.size() && !(byte(at + 2) & bottom_of_stack)) at += header::label;
        return at + header::label;
    }

    Layer of_type(uint16_t type, size_t at) const {
        switch (type) {
        case ether::ipv4:
        case ether::ipv6: return ip(at);
        case ether::mpls:
        case ether::mpls_multicast: return ip(behind_labels(at));
        case ether::fcoe: return {.kind = Layer::fcoe, .network = at};
        case ether::ptp: return {.kind = Layer::ptp, .network = at};
        case ether::arp: return {.kind = Layer::arp, .network = at};
        case ether::roce: {
            Layer layer = ip(at);
            layer.roce = layer.is_ip();
            return layer;
        }
        default: return {};
        }
    }

    Layer ethernet(size_t start) const {
        size_t at = start + header::macs;
        while (word(at) == ether::vntag || is_tpid(word(at), configured_tpid))
            at += word(at) == ether::vntag ? header::vntag : header::tag;
        if (word(at) >= least_type && word(at) != ether::jumbo_llc) return of_type(word(at), at + 2);

        // This Ethernet header has a length in place of a type. If a SNAP header follows, it has the type. If not, the
        // next header counts as IP if it has a valid IP version, and if both headers give the same length.
        const bool snap = word(at + 2) == 0xAAAA && byte(at + 4) == 3;
        Layer layer = snap ? of_type(word(at + header::snap), at + 2 + header::snap) : ip(at + 2);
        if (!snap && layer.end != at + 2 + word(at)) return {};
        layer.length_field = at;
        return layer;
    }

    bool repeats_one_byte(size_t at, size_t count) const {
        return at + count <= frame.size() &&
               std::ranges::equal(frame.subspan(at, count - 1), frame.subspan(at + 1, count - 1));
    }

    // Returns the frame's first headers. A stacking header may precede the Ethernet header, but nothing announces it,
    // and two MAC addresses may look like one. So it counts only if valid headers follow it.
    Layer outermost() const {
        constexpr size_t stacking_sizes[] = {12, 16}, fcoe_reserved = 13;
        const Layer plain = ethernet(0);
        for (const size_t size : stacking_sizes) {
            if (plain.kind != Layer::unknown || !repeats_one_byte(0, size)) break;

            const Layer layer = ethernet(size);
            // The frame may be four bytes too short, because the CRC of a RoCE packet may not have been added yet.
            if (layer.is_ip() && layer.end <= frame.size() + header::crc) return layer;
            if (layer.kind == Layer::fcoe && repeats_one_byte(layer.network, fcoe_reserved)) return layer;
        }
        return plain;
    }

    Layer inside(const Layer& outer) const {
        constexpr uint16_t gre_optional_fields = 0xB000; // 32 bits each

        const size_t at = outer.transport;
        if (!outer.is_ip() || outer.part == Layer::later_fragment) return {};
        if (outer.protocol == protocol::ipv4 || outer.protocol == protocol::ipv6) return ip(at);
        if (outer.protocol == protocol::udp && outer.has_ports()) {
            const uint16_t port = word(at + in_udp::destination);
            if (port == udp_port::vxlan || port == udp_port::nge) return ethernet(outer.payload + header::overlay);
        }
        if (outer.protocol != protocol::gre) return {};

        const size_t carried =
            at + 4 + 4 * static_cast<size_t>(std::popcount<unsigned>(word(at) & gre_optional_fields));
        return word(at + 2) == ether::bridged ? ethernet(carried) : of_type(word(at + 2), carried);
    }
};

Headers headers_of(const Parser& parser) {
    const Layer first = parser.outermost(), second = parser.inside(first);
    return second.kind != Layer::unknown ? Headers{first, second} : Headers{{}, first};
}

}

bytes Layer::addresses(bytes frame) const {
    return kind == ipv4 ? frame.subspan(network + in_ipv4::source, 8) : frame.subspan(network + in_ipv6::source, 32);
}

size_t checksum_place(const Layer& ip) {
    return ip.transport + (ip.protocol == protocol::tcp ? in_tcp::checksum : in_udp::checksum);
}

Cast cast_of(bytes frame) {
    if (std::ranges::count(slice(frame, 0, header::mac), 0xFF) == header::mac) return broadcast;
    return byte_at(frame, 0) & 1 ? multicast : unicast;
}

bool is_tpid(uint16_t type, uint16_t configured_tpid) {
    return type >= least_type && (type == configured_tpid || std::ranges::count(fixed_tpids, type) != 0);
}

Headers parse(bytes frame, uint16_t configured_tpid) { return headers_of({frame, configured_tpid, true}); }

Headers parse_for_offloads(bytes frame, uint16_t configured_tpid) {
    return headers_of({frame, configured_tpid, false});
}

}
