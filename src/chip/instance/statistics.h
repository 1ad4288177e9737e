// The counters that the driver of a PCI function keeps in host memory.
#pragma once
#include <array>
#include <cstdint>
#include <map>

struct lm_device;

namespace chip {

inline constexpr uint32_t most_flows = 16384;

struct flow_counts {
    uint64_t tx_bytes = 0, tx_packets = 0, rx_bytes = 0, rx_packets = 0;
    bool operator==(const flow_counts&) const = default;
};

enum driver_counter : uint8_t {
    rx_ipv4_fragments,
    rx_ip_checksum_errors,
    rx_tcp_checksum_errors,
    rx_llc_snap,
    rx_phy_errors,
    rx_ipv6_extensions,
    tx_no_l2_bd,
    tx_no_sq_wqe,
    tx_assembly_buffers,
    driver_counters
};

struct statistics {
    bool collecting = false;
    std::map<uint32_t, flow_counts> flows; // by the flow's id; a flow that isn't in the map has counted nothing
    std::array<uint32_t, driver_counters> driver{};
    std::array<uint64_t, 69> mirror_stats{}; // copies of the chip's counters, in the order of lm_get_stats
};

}

void lm_stats_zero_mirror(lm_device& device);
void lm_set_stats_enable(lm_device& device, bool on);
void lm_stats_on_timer(lm_device& device);
