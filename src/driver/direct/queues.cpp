// Sets up the queues of the PCI function's port: their shares of the chip's packet buffers, their priorities, and the
// classes that they pause.
#include "driver/direct/steps.h"
#include <algorithm>

namespace direct {

namespace {

constexpr uint32_t block_bytes = 128; // the buffer managers count in blocks of this size
constexpr uint32_t priorities = 8;

// The registers of a buffer manager. The transmit side and the receive side each have one.
struct buffer_manager {
    constexpr explicit buffer_manager(uint32_t base)
        : enable{base + 4}, full{base + 0x100}, xoff{base + 0x300}, xoff_end{base + 0x500}, full_end{base + 0x700},
          most{base + 0x900}, reserved{base + 0xB00}, shared{base + 0xF04}, port_of{base + 0x1000} {}

    reg enable;
    reg full, xoff, xoff_end, full_end, most, reserved; // one for each queue
    reg shared;                                         // one for each port
    reg port_of;                                        // one for each queue
};
constexpr buffer_manager tbm{0x190000}, rbm{0x230000};
constexpr reg tdi_queue_control{0x104000}, rxp_prefetch{0x216D00};

uint32_t queue_of(const lm_device& device, uint32_t cos) { return device.port_num * queues_of_port + cos; }

// Divides BLOCKS by PARTS. BLOCKS is treated as a signed number, because it can be negative: the smallest emulations
// have fewer blocks than are reserved.
uint32_t part_of(uint32_t blocks, int parts) { return static_cast<uint32_t>(static_cast<int32_t>(blocks) / parts); }
uint32_t seven_tenths(uint32_t blocks) { return part_of(blocks * 7 + 9, 10); }

uint32_t transmit_class(const lm_device& device) {
    const uint32_t classes = device.settings.tx_cos_cnt;
    return device.is_vf ? device.vf_num % classes : classes - 1;
}

void close_upper_ports(lm_device& device, const buffer_manager& manager) {
    write(device, {{manager.shared[2], 0}, {manager.shared[3], 0}});
}

void share_out(lm_device& device, const buffer_manager& manager, uint32_t blocks) {
    write(device, manager.shared[device.port_num], blocks);
    if (sizes_of(device).ports == 2) close_upper_ports(device, manager);
}

struct transmit_share {
    uint32_t shared, reserved, resumes_at;
};

void open_transmit_queue(lm_device& device, uint32_t queue, const transmit_share& share) {
    write(device, {{tbm.port_of[queue], device.port_num},
                   {tbm.full[queue], share.shared + share.reserved},
                   {tbm.full_end[queue], share.shared + share.resumes_at},
                   {tbm.reserved[queue], share.reserved},
                   {tbm.most[queue], seven_tenths(share.shared) + share.reserved},
                   {tdi_queue_control[queue], 5}});
}

// Opens the PCI function's transmit queue, and reserves many buffers for it, as the command `lmdev set_mbuf` asks for.
// If this isn't queue 0, queue 0 is opened too, with the usual number of buffers.
void open_single_queue(lm_device& device, const transmit_share& usual) {
    const chip::sizes& chip = sizes_of(device);
    constexpr uint32_t all_reserves = 992;
    const transmit_share large = {part_of(chip.tx_bytes / block_bytes - all_reserves, chip.ports), 240, 165};
    const uint32_t queue = queue_of(device, transmit_class(device));
    open_transmit_queue(device, queue, large);
    if (queue != 0) open_transmit_queue(device, 0, usual);
    write(device, tbm.shared[device.port_num], large.shared);
    close_upper_ports(device, tbm);
}

void map_priority(lm_device& device, uint32_t priority, uint32_t queue) {
    constexpr reg lut_address{0x214E24}, lut_data{0x214E28};
    constexpr reg tunnel_qos{0x214000}, ip_qos{0x211000};
    const uint32_t entry = device.port_num * priorities + priority;
    write(device, {{lut_address, entry},
                   {lut_data, queue},
                   {lut_address, entry + priorities * sizes_of(device).ports},
                   {lut_data, queue},
                   {vlan_qos[entry], priority},
                   {tunnel_qos[entry], 7 - priority}});
    for (uint32_t i = 0; i < 32; ++i) write(device, ip_qos[256u * device.port_num + 8 * priority + i], priority);
}

void open_receive_queue(lm_device& device, uint32_t queue, uint32_t shared) {
    const uint32_t xoff = (shared * 7 + 23) / 10;
    write(device, {{rbm.port_of[queue], device.port_num},
                   {rbm.full[queue], shared + 2},
                   {rbm.full_end[queue], shared - 10},
                   {rbm.xoff[queue], xoff},
                   {rbm.xoff_end[queue], (xoff * 8 + 9) / 10},
                   {rbm.reserved[queue], 2},
                   {rbm.most[queue], seven_tenths(shared) + 2},
                   {rxp_prefetch[queue], 1}});
}

// Makes a port ask its link partner for a pause when the receive queue QUEUE is full. The pause is either for the
// frames of the class PRIORITY, or for all frames. This is set for the PCI function's port and for the chip's internal
// port.
void map_pauses(lm_device& device, uint32_t priority, uint32_t queue) {
    const uint8_t ports[] = {device.port_num, device.num_ports};
    for (const uint8_t port : ports) lm_set_rx_queue_pfc_map(device, port, queue, priority, true);
    for (const uint8_t port : ports) lm_set_rx_pause_queue(device, port, queue, true);
}

template <class Work> void for_each_priority(const lm_device& device, Work work) {
    for (uint32_t priority = 0; priority < priorities; ++priority)
        work(priority, queue_of(device, priority % device.settings.rx_cos_cnt));
}

// Returns the number of receive buffers that the queues of one port share.
uint32_t shared_receive_buffers(const lm_device& device) {
    const chip::sizes& chip = sizes_of(device);
    return (chip.rx_bytes / block_bytes - 2 * chip.rx_queues) / chip.ports;
}

// Releases the buffers that are reserved for queues without a port, and starts the buffer manager.
void close_unused_receive_queues(lm_device& device) {
    for (uint32_t queue = 0; queue < sizes_of(device).rx_queues; ++queue) {
        if (!(read(device, rxp_prefetch[queue]) & 1)) write(device, {{rbm.reserved[queue], 0}, {rbm.most[queue], 1}});
    }
    write(device, rbm.enable, 1);
}

// Starts to place received frames in buffers. Sets when a ring that runs out of buffers pauses the sender, and how many
// buffers are reserved for aggregation.
void start_placement(lm_device& device) {
    constexpr reg control{0x14C0000}, pause_thresholds{0x14C0004}, tpa_reserve{0x1500014};
    constexpr uint32_t on = 1, most_descriptors = 4 << 8, reserve = 0x84;
    const bool reserves_aggregation_buffers = device.driver_flag & (chip::p4 | chip::p35);
    write(device, {{pause_thresholds, device.chip_cfg_id == chip_cfg::moss_hollow ? 0x11F40000u : 0x12180000},
                   {control, on | most_descriptors},
                   {tpa_reserve, reserves_aggregation_buffers ? reserve << 16 | reserve : reserve}});
}

void map_ring_to_function(lm_device& device, uint32_t id) {
    constexpr reg vf_map{0x107000}, vf_map_p45{0x10C000};
    const identity who = identity_of(device);
    if (device.driver_flag & chip::p45) {
        write(device, vf_map_p45[id], who.pf << 16 | (who.is_vf ? 0x80000000 | who.vf : 0));
    } else {
        write(device, vf_map[id], who.owner_word());
    }
}

// Maps a traffic class to its transmit queue, in the transmit processors of the PCI function's port and of the chip's
// internal port.
void map_traffic_class(lm_device& device, uint32_t cos) {
    constexpr uint32_t tc_map = 0x80;
    const uint32_t classes =
        chip_cfg::is_nimbra(device.chip_cfg_id) || chip_cfg::is_skarrow(device.chip_cfg_id) ? 8 : 10;
    const uint32_t entry = device.port_num * classes + cos % classes;
    for (const uint8_t instance : {device.port_num, device.num_ports})
        set_bits(device, of_txp(instance, tc_map)[entry], 1u << cos);
}

}

void close_unused_queues(lm_device& device) {
    for (uint32_t cos = 0; cos < device.settings.tx_cos_cnt; ++cos) {
        const uint32_t queue = queue_of(device, cos);
        if (read(device, tbm.most[queue]) == 0) write(device, tdi_queue_control[queue], 0);
    }
}

void lm_init_tx_buffer_manager(lm_device& device) {
    constexpr reg tdi_buffer_allocation{0x100014};
    const chip::sizes& chip = sizes_of(device);
    const transmit_share usual = {part_of(chip.tx_bytes / block_bytes - (chip.tx_queues + 2) * 16, chip.ports), 16, 4};
    share_out(device, tbm, usual.shared);
    if (device.settings.tx_mbuf != 0) {
        open_single_queue(device, usual);
    } else {
        for (uint32_t cos = 0; cos < device.settings.tx_cos_cnt; ++cos)
            open_transmit_queue(device, queue_of(device, cos), usual);
    }

    for (uint32_t queue = 0; queue < chip.tx_queues; ++queue) {
        if (!(read(device, tdi_queue_control[queue]) & 1)) write(device, tbm.reserved[queue], 0);
    }
    const uint32_t internal_queue = chip.tx_queues;
    for (const reg limit : {tbm.full, tbm.full_end, tbm.reserved, tbm.most}) write(device, limit[internal_queue], 32);
    write(device, tbm.enable, 1);
    if (device.chip_cfg_id == chip_cfg::nimbra_a) write(device, tdi_buffer_allocation, 154);
}

void map_receive_queues(lm_device& device) {
    for_each_priority(device, [&](uint32_t priority, uint32_t queue) {
        map_priority(device, priority, queue);
        map_pauses(device, priority, queue);
    });
}

void share_out_receive_buffers(lm_device& device) {
    const uint32_t shared = shared_receive_buffers(device);
    share_out(device, rbm, shared);
    for_each_priority(device, [&](uint32_t, uint32_t queue) { open_receive_queue(device, queue, shared); });
    close_unused_receive_queues(device);
}

void set_up_receive_buffers(lm_device& device) {
    const uint32_t shared = shared_receive_buffers(device);
    share_out(device, rbm, shared);
    for_each_priority(device, [&](uint32_t priority, uint32_t queue) {
        map_priority(device, priority, queue);
        open_receive_queue(device, queue, shared);
        map_pauses(device, priority, queue);
    });
    close_unused_receive_queues(device);
    start_placement(device);
}

void assign_transmit_queues(lm_device& device) {
    constexpr reg arbiter_input{0x101000}, queue_destination{0x2400B00};
    constexpr uint32_t arbiter_inputs = 1024; // the queues of the rings come after these
    constexpr uint32_t rate_limit = 0x44C;
    const uint32_t ring_ids = std::min(sizes_of(device).clients, arbiter_inputs);
    for (uint32_t id = 0; id < ring_ids; ++id) write(device, arbiter_input[id], id);

    const bool one_queue = device.chip_cfg_id == chip_cfg::skarrow_platform && device.settings.tx_mbuf != 0;
    const uint32_t cos = one_queue ? device.settings.tx_cos_cnt - 1u : transmit_class(device);
    const uint32_t queue = queue_of(device, cos);
    for (const ring& r : rings_of(device, chip::tx_ring)) {
        map_ring_to_function(device, r.id);
        write(device, {{tdi_ring_queue[r.id], queue}, {queue_destination[queue], 1u << device.port_num}});
        map_traffic_class(device, cos);
    }
    if (device.chip_cfg_id == chip_cfg::nimbra_platform || device.chip_cfg_id == chip_cfg::skarrow_platform)
        write(device, of_txp(sizes_of(device).ports, rate_limit), 0x200);
}

}

void lm_set_rx_queue_pfc_map(lm_device& device, uint32_t port, uint32_t queue, uint32_t cos, bool enable) {
    constexpr direct::reg demux{0x216980}, to_pfc{0x216AC0};
    constexpr uint32_t enabled = 8;
    chip::modify(device, demux[queue].address, 0xFu << 4 * port, enable ? (cos + enabled) << 4 * port : 0);
    chip::modify(device, to_pfc[cos].address, 7u << 3 * port, cos << 3 * port);
}

void lm_set_rx_pause_queue(lm_device& device, uint32_t port, uint32_t queue, bool enable) {
    constexpr direct::reg pause_classes{0x216B00};
    chip::modify(device, pause_classes[4 * port + queue / 32].address, 1u << queue % 32, enable ? ~0u : 0);
}
