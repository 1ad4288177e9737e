// Data in the memory of two processors, the APE and the TANG. Their firmware writes it, and the tool prints it.
#pragma once
#include <cstdint>

namespace firmware::ape {

// The addresses that the APE uses for this data. The host uses other addresses for the same memory.
inline constexpr uint32_t shared_memory = 0x60220000, shared_size = 0x2000;
inline constexpr uint32_t header_address = shared_memory + 0x80;
inline constexpr uint32_t request_mailbox = shared_memory + 0x100, response_mailbox = shared_memory + 0x180;
inline constexpr uint32_t event_ring = shared_memory + 0x400, ncsi_address = shared_memory + 0x800;
inline constexpr uint32_t request_log = 0x200000;

struct header {
    static constexpr uint32_t valid = 0x41504521, valid_for_tang = 0x54414E47;

    uint32_t signature;
    uint16_t segment_length, init_count;
    uint32_t heartbeat; // in seconds
    uint32_t status;
    uint8_t name[16];
    uint32_t version, features, behaviour;
    uint16_t event_offset, event_length;
    uint16_t log_offset, log_length; // LOG_OFFSET is in bytes, from the start of the shared memory
    uint32_t log_index;              // the number of the newest entry; the first entry has number 1
};
static_assert(sizeof(header) == 14 * 4);

// The events in the log. The time stamps of events 0x40 to 0x4F are in milliseconds, and those of all others in
// seconds.
enum class log_event : uint8_t {
    rmu_egress = 0x08,
    rmu_egress_filters = 0x09,
    smbus_0 = 0x0E,
    smbus_1 = 0x10,
    reset = 0x14,
    ingress = 0x1B,
    message = 0x1C,
    power = 0x40,
    links = 0x43,
    core_reset = 0xD0,
    own_oem_command = 0xE0,
    oem_command = 0xE1,
    request = 0xE8,
    refusal = 0xE9,
    pldm = 0xEA,
    ncsi_command = 0xF0,
    notification = 0xF1,
    crash = 0xF2,
    trouble = 0xF4,
    failed_response = 0xF5,
    mctp = 0xF7,
    time_taken = 0xFF,
};

struct log_entry {
    uint32_t event; // the lowest byte is the log_event, the other bits are its parameter
    uint32_t time;  // the highest four bits count how often the event has occurred
};

// An event that the firmware reports to a driver without having been asked.
struct event {
    static constexpr uint32_t slots = 16;
    static constexpr uint16_t asynchronous = 0x2E, link_change = 0x00, driver_unloads = 0x20, driver_loads = 0x21;

    uint16_t type, id;
    uint32_t data2;
    // The lowest byte counts how often the ring has been filled. The other bits are the time in tenths of a second.
    uint32_t pass_and_time;
    uint32_t data1;
};

struct request_log_header {
    static constexpr uint32_t valid = 0x676F6C68;

    uint32_t signature;
    uint16_t offset, slots; // OFFSET is the distance from this header to the records
    uint32_t written, unused;
};

struct request_record {
    static constexpr uint32_t response = 1u << 31;

    uint32_t message; // bits 0-11: type, 12-19: sequence number, 20-28: channel
    uint32_t microseconds;
};

struct ncsi_channel {
    uint32_t state, controller_id, aen_rmii, broadcast_filter, multicast_filter, link_setting[2], vlan_mode;
    uint32_t mac_filters[8][2];
    uint32_t aen_smbus, aen_pci, vlan_valid, vlan, unused_1, service_vlan;
    uint32_t link_status, resets, pxe_state, drop_filter, system_link, paths, unused_2, debug, unused_3[2];
    uint32_t more_link_status[2], unused_4[2];
    struct {
        uint32_t received, dropped, type_errors, checksum_errors, all_received, sent, aens;
    } control;
    struct {
        uint32_t packets_high, packets_low, dropped, state_errors, runts, jabbers;
    } egress;
    uint32_t ingress_packets, ingress_dropped, egress_bytes, ingress_bytes, ingress_state_errors, if_hc;
    uint16_t debug_counts[2];
};
static_assert(sizeof(ncsi_channel) == 256);

// Counts the traffic in each direction between the network (n), the management controller or BMC (b), and the host (h).
struct ncsi_traffic {
    struct {
        uint64_t packets, bytes;
    } n2b, h2b, b2n, b2h;
};

struct ncsi_data {
    static constexpr uint32_t valid = 0x4E435349;

    uint32_t signature, package, package_resets, channel_count;
    uint8_t build_time[12], build_date[16];
    uint32_t flags, more_flags;
    uint8_t bmc_address, nc_address, unused_1[202];
    ncsi_channel channels[4];
    uint32_t unused_2, resets, unused_3[5], command_state;
    uint32_t invalid_sources, ingress_blocked, size_errors, bad_egress, no_resources, unused_4[259];
    ncsi_traffic traffic[4];
};
static_assert(sizeof(ncsi_data) == 2624);

}
