#include "adapter/packets/headers.h"
#include "formats/rings.h"
#include <bit>

namespace adapter {

namespace {

using formats::bytes;

// clang-format off
enum : uint16_t {
    least_type = 0x0600,  type_ipv4 = 0x0800,  type_arp = 0x0806,  type_bridged = 0x6558,  type_ipv6 = 0x86DD,
    type_mpls = 0x8847,  type_mpls_multicast = 0x8848,  type_long_llc = 0x8870,  type_ptp = 0x88F7,
    type_fcoe = 0x8906,  type_roce = 0x8915,  type_vntag = 0x8926,
};
// clang-format on

enum : uint8_t { hop_by_hop = 0, routing = 43, fragment = 44, security = 50, authentication = 51, destination = 60 };

struct Parser {
    bytes frame;
    uint16_t configured_tpid;

    uint8_t byte(size_t at) const { return at < frame.size() ? frame[at] : 0; }
    uint16_t word(size_t at) const { return word_at(frame, at); }

    // 0: none.
    size_t extension_size(uint8_t protocol, size_t at) const {
        switch (protocol) {
        case hop_by_hop:
        case routing:
        case destination: return 8 + 8u * byte(at + 1);
        case fragment:
        case security: return 8;
        case authentication: return 8 + 4u * byte(at + 1);
        default: return 0;
        }
    }

    Layer ip(size_t at) const {
        Layer layer = {.network = at};
        if (byte(at) >= 0x45 && byte(at) <= 0x4F) {
            layer.kind = Layer::ipv4;
            layer.transport = at + 4u * (byte(at) & 0xF);
            layer.end = at + word(at + 2);
            layer.protocol = byte(at + 9);
        } else if (byte(at) >> 4 == 6) {
            layer.kind = Layer::ipv6;
            layer.transport = at + 40;
            layer.end = layer.transport + word(at + 4);
            layer.protocol = byte(at + 6);
            while (const size_t size = extension_size(layer.protocol, layer.transport)) {
                if (layer.transport > frame.size()) break;
                layer.protocol = byte(layer.transport);
                layer.transport += size;
            }
        }
        if (layer.transport > frame.size()) return {};

        const size_t tcp_size = 4u * (byte(layer.transport + 12) >> 4);
        const size_t size = layer.protocol == udp ? 8 : layer.protocol == tcp && tcp_size >= 20 ? tcp_size : 0;
        layer.payload = layer.transport + (layer.transport + size <= std::min(layer.end, frame.size()) ? size : 0);
        return layer;
    }

    size_t behind_labels(size_t at) const {
        while (at < frame.size() && !(byte(at + 2) & 1)) at += 4;
        return at + 4;
    }

    Layer of_type(uint16_t type, size_t at) const {
        switch (type) {
        case type_ipv4:
        case type_ipv6: return ip(at);
        case type_mpls:
        case type_mpls_multicast: return ip(behind_labels(at));
        case type_fcoe: return {.kind = Layer::fcoe, .network = at};
        case type_ptp: return {.kind = Layer::ptp, .network = at};
        case type_arp: return {.kind = Layer::arp, .network = at};
        case type_roce: {
            Layer layer = ip(at);
            layer.roce = layer.is_ip();
            return layer;
        }
        default: return {};
        }
    }

    Layer ethernet(size_t start) const {
        size_t at = start + behind_addresses;
        while (word(at) == type_vntag || is_tpid(word(at), configured_tpid))
            at += word(at) == type_vntag ? 6 : tag_size;
        if (word(at) >= least_type && word(at) != type_long_llc) return of_type(word(at), at + 2);

        // Behind a bare length there is no type: IP is known by its version.
        const bool snap = word(at + 2) == 0xAAAA && byte(at + 4) == 3;
        Layer layer = snap ? of_type(word(at + 8), at + 10) : ip(at + 2);
        if (!snap && layer.end != at + 2 + word(at)) return {};
        layer.length_field = at;
        return layer;
    }

    bool repeats_one_byte(size_t at, size_t count) const {
        return at + count <= frame.size() &&
               std::ranges::equal(frame.subspan(at, count - 1), frame.subspan(at + 1, count - 1));
    }

    // Nothing announces a stacking header, and two addresses may look like one: what follows must bear it out.
    Layer outermost() const {
        constexpr size_t stacking_sizes[] = {12, 16}, fcoe_reserved = 13;
        const Layer plain = ethernet(0);
        for (const size_t size : stacking_sizes) {
            if (plain.kind != Layer::unknown || !repeats_one_byte(0, size)) break;

            const Layer layer = ethernet(size);
            if (layer.is_ip() && layer.end <= frame.size() + crc_size) return layer; // a RoCE CRC may be yet to come
            if (layer.kind == Layer::fcoe && repeats_one_byte(layer.network, fcoe_reserved)) return layer;
        }
        return plain;
    }

    Layer inside(const Layer& outer) const {
        constexpr uint8_t ipv4_in_ip = 4, ipv6_in_ip = 41, gre = 47;
        constexpr uint16_t vxlan_port = 4789, nge_port = 43130, gre_optional_fields = 0xB000;

        const size_t at = outer.transport;
        if (!outer.is_ip()) return {};
        if (outer.protocol == ipv4_in_ip || outer.protocol == ipv6_in_ip) return ip(at);
        if (outer.protocol == udp && outer.has_ports() && (word(at + 2) == vxlan_port || word(at + 2) == nge_port))
            return ethernet(outer.payload + 8);
        if (outer.protocol != gre) return {};

        const size_t carried =
            at + 4 + 4 * static_cast<size_t>(std::popcount<unsigned>(word(at) & gre_optional_fields));
        return word(at + 2) == type_bridged ? ethernet(carried) : of_type(word(at + 2), carried);
    }
};

}

bytes Layer::addresses(bytes frame) const {
    return kind == ipv4 ? frame.subspan(network + 12, 8) : frame.subspan(network + 8, 32);
}

bool is_tpid(uint16_t type, uint16_t configured_tpid) {
    return type >= least_type && (type == configured_tpid || std::ranges::count(fixed_tpids, type) != 0);
}

Headers parse(bytes frame, uint16_t configured_tpid) {
    const Parser parser = {frame, configured_tpid};
    const Layer first = parser.outermost(), second = parser.inside(first);
    return second.kind != Layer::unknown ? Headers{first, second} : Headers{{}, first};
}

}
