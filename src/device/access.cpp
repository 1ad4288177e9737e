#include "device/access.h"
#include "chip/chip_id.h"
#include "chip/duart.h"
#include "device/device.h"
#include "formats/maker.h"
#include "formats/pci_cfg.h"
#include "host/uart.h"
#include <optional>

namespace {

constexpr uint32_t duart_port = port_min;

// Any 32-bit word of BAR 0 can be reached through the PCI configuration space: write its offset into BAR 0 to
// window_offset, then read or write window_data. The registers of the chip appear in BAR 0 at 0x1000, one page of 4 KiB
// at a time. The register that selects this page is at 0x400 on some chips and at 0x404 on the others, so the tool
// writes both. That does no harm, because nobody uses what the other register selects.
constexpr uint32_t window_offset = 0x78, window_data = 0x80;
constexpr uint32_t page_registers[] = {0x400, 0x404}, window_view = 0x1000, in_page = 0xFFF;

std::optional<platform::Location> pcicfg_dut_bdf;

// Returns the device under test. If none was chosen, this is the first function of the host. In no-PCI mode the result
// is null then, because the host's first function isn't the adapter.
platform::PciFunction* dut() {
    return pcicfg_dut_bdf || !dg_get_no_pci_mode() ? host::pci_function(pcicfg_dut_get_bdf()) : nullptr;
}

// Makes a register of the chip accessible through window_data. Refuses PCI functions of other makers, such as the
// host's bridge, because they have other registers at these offsets.
int open_window(uint32_t address) {
    uint32_t vendor = 0;
    if (pcicfg_dut_read(pci_cfg::vendor_id, 2, &vendor) != 0) return -1;
    // The vendor id of a virtual function reads as 0xFFFF.
    if (vendor != maker::vendor_id && vendor != pci_cfg::nobody) return -1;

    for (const uint32_t page : page_registers) {
        if (pcicfg_dut_write(window_offset, 4, page) != 0 || pcicfg_dut_write(window_data, 4, address & ~in_page) != 0)
            return -1;
    }
    return pcicfg_dut_write(window_offset, 4, window_view | (address & in_page));
}

}

int dg_reg_read(uint32_t address, uint32_t* value) {
    const pci_dev_info_t* const current = dg_current();
    return current && current->hidden ? dg_reg_read_indirect(address, value) : dg_reg_read_direct(address, value);
}

int dg_reg_write(uint32_t address, uint32_t value) {
    const pci_dev_info_t* const current = dg_current();
    return current && current->hidden ? dg_reg_write_indirect(address, value) : dg_reg_write_direct(address, value);
}

// The release register of a chip never has the value 0xFFFFFFFF.
bool device::answers() {
    uint32_t release = 0;
    return dg_reg_read(GRC_EMULATION_RELEASE_ID, &release) == 0 && release != UINT32_MAX;
}

int dg_reg_read_direct(uint32_t address, uint32_t* value) {
    if (dg_get_no_pci_mode()) return dg_reg_read_raw(address + chip::duart_grc, value);

    lm_device* const device = device::selected();
    return device ? um_grc_read(*device, address, value) : -1;
}

int dg_reg_write_direct(uint32_t address, uint32_t value) {
    if (dg_get_no_pci_mode()) return dg_reg_write_raw(address + chip::duart_grc, value);

    lm_device* const device = device::selected();
    return device ? um_grc_write(*device, address, value) : -1;
}

int dg_reg_read_indirect(uint32_t address, uint32_t* value) {
    if (dg_get_no_pci_mode()) return dg_reg_read_raw(address + chip::duart_grc, value);
    return open_window(address) == 0 ? pcicfg_dut_read(window_data, 4, value) : -1;
}

int dg_reg_write_indirect(uint32_t address, uint32_t value) {
    if (dg_get_no_pci_mode()) return dg_reg_write_raw(address + chip::duart_grc, value);
    return open_window(address) == 0 ? pcicfg_dut_write(window_data, 4, value) : -1;
}

int dg_reg_read_raw(uint32_t address, uint32_t* value) {
    return dg_os_duart_read_raw(duart_port, address, value) == 0 ? 0 : -1;
}

int dg_reg_write_raw(uint32_t address, uint32_t value) {
    return dg_os_duart_write_raw(duart_port, address, value) == 0 ? 0 : -1;
}

int dg_bar_read(uint8_t bar, uint32_t offset, uint32_t nbytes, uint64_t* value) {
    lm_device* const device = device::selected();
    return device ? um_bar_read(*device, bar, offset, nbytes, value) : -1;
}

int dg_bar_write(uint8_t bar, uint32_t offset, uint32_t nbytes, uint64_t value) {
    lm_device* const device = device::selected();
    return device ? um_bar_write(*device, bar, offset, nbytes, value) : -1;
}

int dg_bar_copy_buffer(uint8_t bar, uint32_t offset, std::span<const uint32_t> dwords) {
    lm_device* const device = device::selected();
    return device ? um_bar_write_buffer(*device, bar, offset, dwords) : -1;
}

void pcicfg_dut_set_bdf(platform::Location location) { pcicfg_dut_bdf = location; }
platform::Location pcicfg_dut_get_bdf() { return pcicfg_dut_bdf.value_or(platform::Location{}); }

int pcicfg_dut_read(uint32_t offset, int width, uint32_t* value) {
    platform::PciFunction* const io = dut();
    return io ? io->config_read(offset, width, *value) : -1;
}

// Refuses to write if no function was chosen. Otherwise it would write to the host's first function, which is a bridge
// of the computer itself.
int pcicfg_dut_write(uint32_t offset, int width, uint32_t value) {
    platform::PciFunction* const io = pcicfg_dut_bdf ? dut() : nullptr;
    return io ? io->config_write(offset, width, value) : -1;
}

uint8_t pcicfg_dut_find_cap(uint8_t id) {
    constexpr uint32_t has_list = 1 << 4, multi_function = 0x80, cardbus = 2, cardbus_capabilities = 0x14;
    constexpr uint32_t first_capability = 0x40, places = 48;

    uint32_t flags = 0, header = 0;
    if (pcicfg_dut_read(pci_cfg::status, 2, &flags) != 0) return 0;
    if (pcicfg_dut_read(pci_cfg::header_type, 1, &header) != 0) return 0;
    header &= ~multi_function;
    if (!(flags & has_list) || header > cardbus) return 0;

    // If the list of capabilities is a loop, the search ends after as many steps as there are places for capabilities.
    uint32_t position = header == cardbus ? cardbus_capabilities : pci_cfg::capabilities;
    for (uint32_t step = 0; step < places; ++step) {
        uint32_t offset = 0, found = 0;
        if (pcicfg_dut_read(position, 1, &offset) != 0 || offset < first_capability) return 0;
        offset &= ~3u;
        if (pcicfg_dut_read(offset, 1, &found) != 0 || found == 0xFF) return 0;
        if (found == id) return static_cast<uint8_t>(offset);
        position = offset + 1;
    }
    return 0;
}
