#include "port/link/steps.h"

namespace port {

namespace {

constexpr uint32_t bus_flags = PHYHUB_BUS_MERGES | PHYHUB_BUS_TAKES_AER;
constexpr phyhub_bus_t plain_bus = {
    .name = "pm", .read = pm_intf_bus_read, .write = pm_intf_bus_write, .flags = bus_flags};
constexpr phyhub_bus_t vostrel_bus = {.name = "pm",
                                      .read = pm_intf_bus_read_ext,
                                      .write = pm_intf_bus_write_ext,
                                      .mem_read = pm_intf_bus_mem_read,
                                      .mem_write = pm_intf_bus_mem_write,
                                      .flags = bus_flags};

const phyhub_bus_t& bus_of(const lm_pm_port_config_t& config) {
    return config.core_type == vostrel ? vostrel_bus : plain_bus;
}

}

uint64_t job::read(pm_register reg) {
    uint64_t value = 0;
    pm_intf_mac_reg_read(device, reg, value);
    return value;
}

uint64_t job::modify(pm_register reg, uint64_t mask, uint64_t value) {
    const uint64_t merged = (read(reg) & ~mask) | value;
    write(reg, merged);
    return merged;
}

phyhub_phy_access_t job::handle(uint32_t lane_mask) const {
    return {
        .access = {.user = &device, .bus = &bus_of(config), .lane_mask = lane_mask, .phy_address = config.core_addr},
        .type = shared.core_type};
}

uint32_t job::read_pcs(uint16_t reg) {
    uint32_t value = 0;
    if (has_port()) phyhub_phy_reg_read(own_lanes(), PHYHUB_REG_PCS | reg, value);
    return value;
}

uint32_t job::read_core(uint32_t address) {
    uint32_t value = 0;
    bus_of(config).read(&device, config.core_addr, address, value);
    return value;
}

void job::write_core(uint32_t address, uint32_t value) {
    bus_of(config).write(&device, config.core_addr, address, value);
}

int job::fail(host::trace_point code, const char* format, ...) const {
    if (!ok()) return -1;

    const platform::Location where = device.pci_io.location();
    va_list arguments;
    va_start(arguments, format);
    host::vtrace(code, &where, format, arguments);
    va_end(arguments);
    return -1;
}

}
