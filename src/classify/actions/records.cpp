#include "classify/actions/records.h"
#include "classify/state.h"
#include "formats/bytes.h"

using namespace classify;
using formats::put;
using formats::swapped;

namespace {

constexpr uint32_t act_ecr0_cfg1 = 0x1000690, gre_set_k = 0x100;

// The bits in the header of an encapsulation record.
constexpr uint16_t encap_valid = 0x8000, has_two_tags = 0x1000, has_one_tag = 0x400, has_mac = 0x200;
// The bits of cfa_encap_t::kind that tell the kind of each header.
constexpr formats::field network_kind{8, 3}, transport_kind{11, 3}, tunnel_kind{14, 3};
enum network : uint32_t { ipv4 = 1, ipv6, one_label, two_labels };
enum tunnel : uint32_t { vxlan = 1, nge, keyed_gre, gre };

using image = std::vector<uint8_t>;

// Reverses each line of eight bytes, because the SRAM holds a line as a number whose highest byte is the first one.
void turn_lines(image& record) {
    record.resize((record.size() + 7) / 8 * 8);
    for (auto line = record.begin(); line != record.end(); line += 8) std::reverse(line, line + 8);
}

void write_image(lm_device& device, engine side, const cfa_sram_region& region, uint32_t index, formats::bytes record) {
    for (uint32_t at = 0; at < region.width; at += 4)
        write(device, side, action_sram(device) + region.address(index) + at, formats::get<uint32_t>(record, at));
}

void lm_cfa_set_encap_cfg1_flag(lm_device& device, bool on) {
    if (is_p4(device)) return;
    for (uint32_t region = 0; region < 4; ++region)
        change(device, tx, act_ecr0_cfg1 + 8 * region, gre_set_k, on ? gre_set_k : 0);
}

// Each of these functions appends its part of the headers to the record, and returns the bits that describe this part
// in the record's header. In these bits, the kinds 1 to 4 of a network or transport header have the codes 4 to 7, and
// the kinds of tunnels have the codes 2 to 5.
uint32_t put_link(image& record, const cfa_encap_t& headers) {
    const bool first = headers.kind & cfa_encap_t::first_tag, second = headers.kind & cfa_encap_t::second_tag;
    const auto put_tag = [&record](cfa_encap_t::tag tag) {
        put(record, std::array{swapped(tag.tpid), swapped(tag.tci)});
    };

    if (headers.kind & cfa_encap_t::mac) put(record, headers.dst_mac);
    if (first) put_tag(headers.tags[0]);
    if (second) put_tag(headers.tags[1]);

    constexpr uint32_t by_tags[] = {0, has_one_tag, has_two_tags};
    return (headers.kind & cfa_encap_t::mac ? has_mac : 0u) | by_tags[first + second];
}

uint32_t put_network(image& record, const cfa_encap_t& headers) {
    const auto& words = headers.network_header;
    const uint32_t kind = formats::get(headers.kind, network_kind);
    switch (kind) {
    case ipv4: put(record, std::array{words[0], words[1], swapped(words[2])}); break;
    case ipv6: put(record, words); break;
    case one_label: put(record, swapped(words[0])); break;
    case two_labels: put(record, std::array{swapped(words[0]), swapped(words[1])}); break;
    default: return 0;
    }
    return (3 + kind) << 6;
}

uint32_t put_ports(image& record, const cfa_encap_t& headers) {
    const uint32_t kind = formats::get(headers.kind, transport_kind);
    put(record, std::array{swapped(headers.src_port), swapped(headers.dst_port)});
    return kind >= 1 && kind <= 4 ? (3 + kind) << 3 : 0;
}

uint32_t put_tunnel(lm_device& device, image& record, const cfa_encap_t& headers) {
    const uint32_t kind = formats::get(headers.kind, tunnel_kind);
    switch (kind) {
    case vxlan: formats::append(record, formats::bytes_of(headers.tunnel_header).first(8)); break;
    case nge: formats::append(record, formats::bytes_of(headers.tunnel_header).first(10)); break;
    case keyed_gre:
    case gre:
        put(record, swapped(headers.tunnel_header[0]));
        lm_cfa_set_encap_cfg1_flag(device, kind == keyed_gre);
        break;
    default: return 0;
    }
    return 1 + kind;
}

struct nat_tables {
    nat_table ports, ipv4, ipv6;
};

int add_nat(lm_device& device, engine side, nat_tables tables, uint32_t index, const cfa_nat_t& record) {
    if (!is_p4(device)) return 0;

    const auto ports = nat_table_base(device, side, tables.ports), ipv4 = nat_table_base(device, side, tables.ipv4),
               ipv6 = nat_table_base(device, side, tables.ipv6);
    if (index >= nat_entries || !ports || !ipv4 || !ipv6) return 1;

    const uint32_t sram = action_sram(device);
    if (record.port) write_packed(device, side, {sram + *ports, 16, 16}, index, *record.port);
    if (record.ipv4) write_packed(device, side, {sram + *ipv4, 32, 16}, index, *record.ipv4);
    if (record.ipv6) {
        action_record line{};
        formats::set(line, {0, 64}, static_cast<uint64_t>(*record.ipv6 >> 64));
        formats::set(line, {64, 64}, static_cast<uint64_t>(*record.ipv6));
        write(device, side, sram + *ipv6 + 16 * index, line);
    }
    return 0;
}

}

std::vector<uint8_t> classify::build_encap(lm_device& device, const cfa_encap_t& headers) {
    image record(2);
    uint32_t header = encap_valid | put_link(record, headers);
    if (headers.kind & cfa_encap_t::network) header |= put_network(record, headers);
    if (headers.kind & cfa_encap_t::ports) header |= put_ports(record, headers);
    if (headers.kind & cfa_encap_t::tunnel) header |= put_tunnel(device, record, headers);
    put(record, 0, swapped(static_cast<uint16_t>(header)));
    turn_lines(record);
    return record;
}

int classify::store_encap(lm_device& device, engine side, uint8_t size_class, formats::bytes record, uint32_t index,
                          uint32_t& pointer) {
    const auto region = lm_cfa_get_encap_region(device, side, size_class);
    if (!region) return 1;
    const auto taken = take_index(device, {tables_of(device, side).sram.encaps[size_class], region->count}, index);
    if (!taken) return 1;

    if (size_class == 0) {
        write_packed(device, side, {action_sram(device) + region->base, 16}, *taken, formats::get<uint16_t>(record));
    } else {
        write_image(device, side, *region, *taken, record);
    }
    flush(device);
    pointer = region->first_pointer + *taken;
    return 0;
}

int lm_cfa_add_encap_record(lm_device& device, engine side, const cfa_encap_t& headers, uint32_t index,
                            uint32_t& pointer) {
    return store_encap(device, side, encap_class, build_encap(device, headers), index, pointer);
}

int lm_cfa_add_smac_ip_record(lm_device& device, engine side, const cfa_source_t& source, uint32_t index,
                              uint32_t& address) {
    cfa_dev_state_t& tables = tables_of(device, side);
    if (!tables.plan) return 1;

    const size_t size_class = source.family == cfa_source_t::ipv6 ? 2 : source.family == cfa_source_t::ipv4 ? 1 : 0;
    const cfa_sram_region& region = tables.plan->sources[size_class];
    const auto taken = take_index(device, {tables.sram.sources[size_class], region.count}, index);
    if (!taken) return 1;

    image record(source.mac.begin(), source.mac.end());
    if (source.family == cfa_source_t::ipv4) put(record, swapped(source.address[0]));
    if (source.family == cfa_source_t::ipv6) put(record, source.address);
    turn_lines(record);
    write_image(device, side, region, *taken, record);
    address = region.address(*taken);
    return 0;
}

int lm_cfa_add_multicast_record(lm_device& device, engine side, std::span<const action_record> group, uint32_t index,
                                uint32_t& address) {
    cfa_dev_state_t& tables = tables_of(device, side);
    if (!tables.plan || group.size() > 32) return 1;

    const cfa_sram_region& region = tables.plan->multicast;
    const auto run = static_cast<uint8_t>(group.size());
    const auto taken =
        take_index(device, {tables.sram.multicast, region.count, "lm_cfa_add_multicast_record", run}, index);
    if (!taken) return 1;

    for (uint32_t i = 0; i < run; ++i) write(device, side, action_sram(device) + region.address(*taken + i), group[i]);
    address = region.address(*taken);
    return 0;
}

int lm_cfa_alloc_ctr_idx(lm_device& device, engine side, uint32_t index, uint32_t& counter) {
    cfa_dev_state_t& tables = tables_of(device, side);
    const auto taken = take_index(device, {tables.sram.counters, tables.plan ? tables.plan->counters.count : 0}, index);
    if (!taken) return 1;

    counter = *taken;
    return 0;
}

int lm_cfa_add_nat_src_record(lm_device& device, engine side, uint32_t index, const cfa_nat_t& record) {
    return add_nat(device, side, {source_port, source_ipv4, source_ipv6}, index, record);
}

int lm_cfa_add_nat_dst_record(lm_device& device, engine side, uint32_t index, const cfa_nat_t& record) {
    return add_nat(device, side, {destination_port, destination_ipv4, destination_ipv6}, index, record);
}
