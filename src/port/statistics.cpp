#include "port/statistics.h"
#include "device/access.h"
#include "device/device.h"
#include "port/pm_intf.h"
#include <algorithm>

namespace {

constexpr uint64_t version = 1;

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

std::array<uint64_t, 69> lm_get_stats(const lm_device& device) {
    // Each total is the sum of three counters in a row: unicast, multicast and broadcast.
    constexpr size_t in_octets = 1, in_unicast_octets = 13, in_packets = 6, in_unicast_packets = 7;

    std::array<uint64_t, 69> values = device.stats.mirror_stats;
    const auto all_casts = [&](size_t first) { return values[first] + values[first + 1] + values[first + 2]; };
    values[0] = version;
    values[in_octets] = all_casts(in_unicast_octets);
    values[in_packets] = all_casts(in_unicast_packets);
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
