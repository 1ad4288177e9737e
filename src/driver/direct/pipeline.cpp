// Sets up the parts of the chip that a frame passes between a ring and the port: filters, parsers, placement in
// buffers, and aggregation.
#include "driver/config.h"
#include "driver/direct/steps.h"

namespace direct {

namespace {

// Makes the chip check the memories (TCAMs) of both classification engines for errors.
void scrub_tcams(lm_device& device) {
    constexpr uint32_t transmit_side = 0x1000000, hits_and_misses = 3;
    constexpr setting controls[] = {
        {{0x10000A8}, hits_and_misses},       // L2 contexts
        {{0x100010C}, hits_and_misses},       // IPv6 prefixes
        {{0x101608C}, hits_and_misses},       // profiles
        {{0x1016200}, hits_and_misses},       // wildcard lookup
        {{0x1000480}, hits_and_misses},       // source properties
        {{0x1006400}, hits_and_misses},       // external exact match
        {{0x100078C}, hits_and_misses},       // VEB
        {{0x1016114}, hits_and_misses << 27}, // the cache
    };
    for (const auto& [control, bits] : controls) {
        set_bits(device, control, bits);
        set_bits(device, {control.address + transmit_side}, bits);
    }
}

void set_up_management_filters(lm_device& device) {
    constexpr reg te_reconcile{0x244F4F8}, te_scrub{0x244F088}, rxp_reconcile{0x21E4F8}, rxp_scrub{0x21E088};
    clear_bits(device, te_reconcile, 0xF);
    write(device, {{te_scrub[0], 3}, {te_scrub[1], 3}}); // on a hit, on a miss
    set_bits(device, rxp_reconcile, 1);
    write(device, {{rxp_scrub[0], 3}, {rxp_scrub[1], 3}});
}

// Sets up the ring to which the chip writes the counters of flows. This is the last aggregation ring of function 0,
// which has an extra ring for it. Until the driver of function 0 is loaded, a ring of another function can be used.
void eject_statistics(lm_device& device) {
    static constexpr reg rx_ring{0x380C04};
    constexpr reg enable{0x380000}, buffer_count{0x380308}, bd_size{0x380C00}, cmp_ring{0x380C08};
    constexpr reg vnic{0x380C0C}, timeout{0x380C10}, fid{0x380C14};
    const std::vector<ring> rings = rings_of(device, chip::agg_ring), completions = rings_of(device, chip::agg_cmp);
    constexpr uint32_t block_and_timer = 3;
    write(device, {{enable, block_and_timer}, {buffer_count, 8}, {bd_size, 0x400}});
    const bool is_first = device.pf_num == 0 && !device.is_vf;
    if ((is_first || read(device, rx_ring) == 0) && !rings.empty() && !completions.empty()) {
        write(device, {{rx_ring, rings.back().id},
                       {cmp_ring, completions.back().id},
                       {vnic, device.vnic_id},
                       {fid, identity_of(device).fid()}});
        chip::on_release(device, [&device, id = rings.back().id] {
            if (read(device, rx_ring) == id) write(device, rx_ring, 0);
        });
    }
    write(device, timeout, 16);
}

void lift_rate_limits(lm_device& device) {
    constexpr reg least_of_queue{0x1480200}, most_of_queue{0x1480300}, most_of_port{0x14808E0};
    for (uint32_t port = 0; port < sizes_of(device).ports; ++port) {
        for (uint32_t queue = port * queues_of_port; queue < (port + 1) * queues_of_port; ++queue)
            write(device, {{least_of_queue[queue], 0}, {most_of_queue[queue], 0}});
        write(device, most_of_port[port], 0);
    }
}

}

void enable_receive_processor(lm_device& device) {
    constexpr reg enable{0x210000}, pa_ports{0x250060}, pa_timestamps{0x250064}, crc_strip{0x216B94};
    constexpr reg reserve_threshold{0x216F00}, reserve_request{0x216F04}, reserve_ceiling{0x216F08};
    constexpr uint32_t keeps_crc = 1; // a bit of driver_flag
    constexpr uint32_t allocates = 0x200, loopback = 1, loopback_skips_header = 4;
    const uint32_t port = 1u << device.port_num;
    if (!device.is_vf) set_bits(device, enable, port | 1u << device.num_ports | allocates);
    set_bits(device, pa_ports, loopback | loopback_skips_header);
    write(device, pa_timestamps, device.driver_flag & chip::real_silicon ? 0x615 : 0x15);
    scrub_tcams(device);
    set_up_management_filters(device);
    write(device, {{reserve_threshold, 16}, {reserve_request, 10}, {reserve_ceiling, 32}});
    chip::modify(device, crc_strip.address, port, device.driver_flag & keeps_crc ? 0 : port);
}

void set_up_transmit_ports(lm_device& device) {
    constexpr reg control_0{0x1B0100}, control_1{0x1B0120};
    chip::modify(device, control_1[device.port_num].address, 3, 2);
    clear_bits(device, control_1[device.num_ports], 3);
    write(device, {{control_0[device.port_num], 9}, {control_0[sizes_of(device).ports], 9}});
}

void set_up_parsers(lm_device& device) {
    constexpr uint32_t l2_kinds = 0x2F9FC0, tunnel_kinds = 0x12B70FFF, tpid = 0x8888;
    constexpr uint32_t bad_ip_checksum = 2;
    // clang-format off
    write(device, {
        {te.errors, 0}, {te.l2_enables, l2_kinds}, {te.vxlan, usual_vxlan}, {te.nge_type, usual_nge},
        {te.tag_style, 0x91C8}, {te.ptp_port, 0x140013F}, {te.tunnels, tunnel_kinds}, {te.l2_root_shift, 0x421084},
        {re.l2_enables, l2_kinds}, {re.vxlan, usual_vxlan}, {re.nge_type, usual_nge},
        {rxp.l2_enables, l2_kinds}, {rxp.l2_root_shift, 0x400000}, {re.l2_root_shift, 0x400000},
        {rxp.vlan_tpid, tpid}, {re.vlan_tpid, tpid}, {te.vlan_tpid, tpid},
        {rxp.vxlan, usual_vxlan}, {rxp.nge_type, usual_nge}, {rxp.tunnels, tunnel_kinds}, {re.tunnels, tunnel_kinds},
    });
    // clang-format on
    const uint32_t place = 8u * device.port_num;
    for (const reg table : {rxp.svif_table, re.svif_table}) {
        if (!device.is_vf) chip::modify(device, table.address, 0xFFu << place, uint32_t{device.svif} << place);
    }
    for (const reg errors : {re.errors, rxp.errors}) clear_bits(device, errors, bad_ip_checksum);
}

void set_up_placement(lm_device& device) {
    constexpr reg plc_config{0x14C0040}, pause_control{0x1480100}, te_nic_control{0x2430000};
    constexpr reg ring_header{0x2411000}, builder_context{0x2452000}, te_dec_control{0x2400004};
    constexpr uint32_t stall_time = 0xFFFFF, nic_on = 1, tunnel_checksums = 0x1E;
    write(device, plc_config, stall_time);
    for (uint32_t queue = 0; queue < sizes_of(device).rx_queues; ++queue) write(device, pause_control[queue], 1u << 31);
    write(device, te_nic_control, nic_on | tunnel_checksums);
    if (device.settings.stat_ejection) eject_statistics(device);

    // Other parts of the chip learn from a ring's header where the frames of this ring come from.
    const uint32_t header = (device.pf_num * 4u + device.port_num) << 14 | device.svif;
    for (const ring& r : rings_of(device, chip::tx_ring))
        write(device, {{builder_context[r.id], r.id}, {ring_header[r.id], header}});
    set_bits(device, te_dec_control, 3);
}

void set_up_vnic_modes(lm_device& device) {
    constexpr reg owner{0x14C3000}, buffer_size{0x14C4000}, rest{0x14C5000};
    constexpr uint32_t shared_buffer_entry = 1024;
    const chip::settings& settings = device.settings;
    const uint32_t vnic = device.vnic_id;
    lift_rate_limits(device);
    if (driver::vnic_is_anothers(device)) return;

    driver::write_placement(device);
    write(device, owner[vnic], identity_of(device).owner_word());

    const bool has_entry = sizes_of(device).clients > shared_buffer_entry;
    write(device, {{buffer_size[vnic], settings.rx_buf_len[has_entry ? shared_buffer_entry : 0]}, {rest[vnic], 0}});
}

bool set_up_aggregation(lm_device& device) {
    constexpr reg control{0x1500000}, largest_packet{0x1500004}, timers{0x150000C};
    constexpr reg ring_data{0x150D000}, credit{0x150E000};
    constexpr uint32_t tables_ready = 0x2AA0000;
    if (!(device.driver_flag & chip::tpa_enabled)) return true;
    if (!await_ready(device, control, tables_ready, 2000)) return false;

    write(device, {{timers, 0xFFF0FFF}, {largest_packet, 0xFFFF}});
    um_enable_tpa(device, device.settings.tpa_gro);
    for (const auto& [kind, data] : {std::pair{chip::rx_ring, 64u}, {chip::agg_ring, 128u}}) {
        const std::vector<ring> rings = rings_of(device, kind);
        if (!rings.empty()) write(device, {{ring_data[rings[0].id], data}, {credit[rings[0].id], 0}});
    }
    return true;
}

}
