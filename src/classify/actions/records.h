// Writes the records that action records point to: encapsulations (outer headers), source addresses, multicast groups
// and NAT tables.
#pragma once
#include "classify/actions/action_layouts.h"
#include "classify/engine.h"
#include "classify/lookups/flow_key.h"
#include "formats/maker.h"

// The outer headers that the chip puts in front of a packet. The member tun_encap of a packet record holds the bytes of
// a cfa_tunnel_t.
struct cfa_encap_t {
    enum : uint32_t { second_tag = 1, first_tag = 2, mac = 4, network = 8, ports = 0x10, tunnel = 0x20 };
    struct tag {
        uint16_t tpid = 0, tci = 0;
    };

    // The flags above: which headers there are. Bits 8 to 10 also tell the kind of network header, bits 11 to 13 the
    // kind of transport header, and bits 14 to 16 the kind of tunnel.
    uint32_t kind = 0;
    std::array<tag, 2> tags{};
    chip::mac_address dst_mac{};
    std::array<uint32_t, 6> network_header{};
    uint16_t src_port = 0, dst_port = 0;
    std::array<uint32_t, 4> tunnel_header{};
    uint32_t tunnel_code = 0;
};

struct cfa_source_t {
    enum : uint32_t { mac_only = 0, ipv4 = 1, ipv6 = 3 };

    uint32_t family = mac_only;
    chip::mac_address mac{};
    // An IPv4 address is a number in the first element; an IPv6 address is stored as its bytes.
    std::array<uint32_t, 4> address{};
};

struct cfa_tunnel_t {
    cfa_encap_t encap{};
    cfa_source_t source{};
};
static_assert(sizeof(cfa_encap_t) == 68 && sizeof(cfa_tunnel_t) == 96);

struct cfa_nat_t {
    std::optional<uint16_t> port{};
    std::optional<uint32_t> ipv4{};
    std::optional<classify::key_value> ipv6{};
};

namespace classify {

inline constexpr cfa_source_t default_source{.mac = {maker::oui[0], maker::oui[1], maker::oui[2], 0xAA, 0xBB, 0xCC}};
inline constexpr cfa_encap_t default_encap{.kind = cfa_encap_t::mac,
                                           .dst_mac = {maker::oui[0], maker::oui[1], maker::oui[2], 0x11, 0x22, 0x33}};

// Headers are always stored in records of this size class (128 bytes), even if a smaller record would do.
inline constexpr uint8_t encap_class = 5;
// Returns the record's bytes as the chip's memory holds them.
std::vector<uint8_t> build_encap(lm_device& device, const cfa_encap_t& headers);
int store_encap(lm_device& device, engine side, uint8_t size_class, std::span<const uint8_t> image, uint32_t index,
                uint32_t& pointer);

}

int lm_cfa_add_encap_record(lm_device& device, classify::engine side, const cfa_encap_t& headers, uint32_t index,
                            uint32_t& pointer);
int lm_cfa_add_smac_ip_record(lm_device& device, classify::engine side, const cfa_source_t& source, uint32_t index,
                              uint32_t& address);
int lm_cfa_add_multicast_record(lm_device& device, classify::engine side,
                                std::span<const classify::action_record> group, uint32_t index, uint32_t& address);
int lm_cfa_alloc_ctr_idx(lm_device& device, classify::engine side, uint32_t index, uint32_t& counter);

inline constexpr uint32_t nat_entries = 16;
// Chips before p4 have no NAT tables. On these chips, the functions write nothing and return 0.
int lm_cfa_add_nat_src_record(lm_device& device, classify::engine side, uint32_t index, const cfa_nat_t& record);
int lm_cfa_add_nat_dst_record(lm_device& device, classify::engine side, uint32_t index, const cfa_nat_t& record);
