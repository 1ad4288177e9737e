#include "port/statistics.h"
#include "device/access.h"
#include "device/device.h"
#include "port/pm_intf.h"
#include <algorithm>

namespace {

constexpr uint64_t version = 1;

// The counters of lm_get_stats that are read from the MAC. ENTRY is the place in lm_get_stats's array, and COUNTER is
// the number of the MAC's counter. The MAC also counts the unicast, multicast and broadcast frames that were sent, but
// these three counters aren't in the list, so lm_get_stats returns 0 for them.
constexpr struct {
    uint8_t entry, counter;
} counted_by_mac[] = {
    {1, 61},  // IfHCInOctets
    {3, 111}, // IfHCOutOctets
    {5, 76},  // IfHCOutPkts
    {7, 12},  // IfHCInUcastPkts
    {8, 13},  // IfHCInMulticastPkts
    {9, 14},  // IfHCInBroadcastPkts
    {20, 25}, // IfHCInFalseCarrierErrors
    {23, 15}, // Dot3StatsFCSErrors
    {24, 22}, // Dot3StatsAlignmentErrors
    {25, 88}, // Dot3StatsSingleCollisionFrames
    {26, 89}, // Dot3StatsMultipleCollisionFrames
    {28, 91}, // Dot3StatsExcessiveCollisions
    {29, 90}, // Dot3StatsLateCollisions
    {31, 53}, // EtherStatsFragments
    {32, 27}, // EtherStatsJabbers
    {33, 52}, // EtherStatsUndersizePkts
    {34, 26}, // EtherStatsOverrsizePkts
    {35, 64}, // EtherStatsPktsTx64Octets
    {36, 65}, // EtherStatsPktsTx65Octetsto127Octets
    {37, 66}, // EtherStatsPktsTx128Octetsto255Octets
    {38, 67}, // EtherStatsPktsTx256Octetsto511Octets
    {39, 68}, // EtherStatsPktsTx512Octetsto1023Octets
    {47, 16}, // MacControlFramesReceived
};

// Selects a counter through the debug UART. The function first waits until the port macro's command block is idle.
// Because the UART is slow, it doesn't reserve this block, and doesn't wait for the end of its own command.
bool select_over_uart(port::pm_register counter) {
    constexpr uint32_t busy = 1, most_reads = 50000;
    uint32_t status = busy;
    for (uint32_t reads = 0; status & busy; ++reads) {
        if (reads == most_reads || dg_reg_read(port::pm_status, &status) != 0) return false;
    }
    return dg_reg_write(port::pm_command, port::pm_register_command) == 0 &&
           dg_reg_write(port::pm_address, counter.address()) == 0;
}

int dg_uart_get_mac_stat(port::pm_register counter, uint64_t& value) {
    uint32_t low, high;
    if (!select_over_uart(counter)) return -1;
    if (dg_reg_read(port::pm_read_data, &low) != 0 || dg_reg_read(port::pm_read_data, &high) != 0) return -1;

    value = uint64_t{high} << 32 | low;
    return 0;
}

int dg_uart_clear_mac_stat(port::pm_register counter) {
    if (!select_over_uart(counter) || dg_reg_write(port::pm_write_data, 0) != 0) return -1;
    return dg_reg_write(port::pm_write_data, 0);
}

}

std::array<uint64_t, 69> lm_get_stats(lm_device& device) {
    constexpr size_t in_packets = 6, in_unicast = 7, in_multicast = 8, in_broadcast = 9;

    auto& values = device.stats.mirror_stats;
    values = {version};
    const port::sequence reads(device);
    for (const auto [entry, counter] : counted_by_mac) {
        if (pm_intf_mac_reg_read(device, {counter, device.port_num}, values[entry]) == 0)
            values[entry] &= mac_counter_bits;
    }
    if (!chip::answers(device)) values = {version}; // all reads have returned all ones
    values[in_packets] = values[in_unicast] + values[in_multicast] + values[in_broadcast];
    return values;
}

std::array<uint64_t, 10> lm_get_port_stats(const lm_device& device) {
    std::array<uint64_t, 1 + chip::driver_counters> values = {version};
    std::ranges::copy(device.stats.driver, values.begin() + 1);
    return values;
}

int dg_get_mac_stat(uint8_t port, uint16_t counter, uint64_t& value) {
    if (dg_get_no_pci_mode()) return dg_uart_get_mac_stat({counter, port}, value);
    return dg_current() ? pm_intf_mac_reg_read(*device::selected(), {counter, port}, value) : -1;
}

int dg_clear_mac_stat(uint8_t port, uint16_t counter) {
    if (dg_get_no_pci_mode()) return dg_uart_clear_mac_stat({counter, port});
    return dg_current() ? pm_intf_mac_reg_write(*device::selected(), {counter, port}, 0) : -1;
}
