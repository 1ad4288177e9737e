// Reads the firmware of the external 10GBASE-T PHYs from the NVRAM, and sends it to all of these PHYs at the same time.
#include "port/link/mdio.h"
#include "port/link/steps.h"
#include "port/phy.h"

namespace {

using namespace port;

constexpr phy_register memory_command = {1, 0xA817}, address_low = {1, 0xA819}, address_high = {1, 0xA81A},
                       data_low = {1, 0xA81B}, data_high = {1, 0xA81C};
constexpr uint16_t end_burst = 0, write_word = 9, start_burst = 56; // memory commands
constexpr phy_register broadcast_address = {30, 0x4107}, broadcast_mode = {30, 0x4117}, processor_hold = {30, 0x4181};
constexpr uint16_t pma_reset = 0x8000, pma_running = 0x2040;                   // values of pma_control
constexpr uint32_t boot_control = 0xC3000000, qp494_boot_control = 0xF0003000; // addresses in a PHY's memory

// A program for the processor of the oldest PHY, qp456. It overwrites the processor's memory, and then loops forever.
constexpr uint32_t boot_stub_address = 0xFFFF0000;
constexpr uint32_t boot_stub[] = {0xE59F1018, 0xEE091F11, 0xE3A00000, 0xE3A01806, 0xE8A00002,
                                  0xE1500001, 0x3AFFFFFC, 0xEAFFFFFE, 0x00040021};

// The external PHYs that receive the firmware. There is one for each port. A write to BROADCAST reaches all of them.
struct download {
    uint8_t type;
    std::vector<copper_phy> phys;
    copper_phy broadcast;

    void write_each(phy_register reg, uint16_t value, uint8_t from = 0) const {
        pm_intf_miim_c45_write_ports(broadcast.device, phys[0].address + from, reg.mmd, reg.number, value,
                                     static_cast<uint8_t>(phys.size() - from));
    }
};

void lm_hw_pm_ext_phy_mem_write(const copper_phy& phy, uint32_t address, uint32_t value) {
    phy.write(address_low, address);
    phy.write(address_high, address >> 16);
    phy.write(data_low, value);
    phy.write(data_high, value >> 16);
    phy.write(memory_command, write_word);
}

void write_each_memory(const download& to, uint32_t address, uint32_t value) {
    for (const copper_phy& phy : to.phys) lm_hw_pm_ext_phy_mem_write(phy, address, value);
}

void lm_hw_pm_ext_phy_dl_prepare(const download& to) {
    if (to.type == phy_qp494) { // the other PHYs receive what is sent to the first one
        to.write_each(broadcast_address, static_cast<uint16_t>((to.phys[0].address & 31) << 5 | 0x0401), 1);
        return to.write_each(broadcast_mode, 0xF001, 1);
    }
    to.write_each(broadcast_mode, 0xF003);
    to.write_each(broadcast_address, 0x0401);
}

void hold_processors(const download& to) {
    constexpr uint16_t held = 0x40;
    to.write_each(processor_hold, 0x017C);
    to.write_each({30, 0x4186}, 0x8000);
    for (const copper_phy& phy : to.phys) {
        for (int tries = 0; tries < 50; ++tries) {
            phy.write(processor_hold, held);
            if (phy.read(processor_hold) == held) break;
        }
    }
}

void lm_hw_pm_ext_phy_dl_start(const download& to) {
    if (to.type != phy_qp456) to.write_each({30, 0x418C}, 0);
    to.write_each({30, 0x4188}, to.type == phy_qp456 ? 0x40 : 0x48F0);
    if (to.type == phy_qp494) {
        write_each_memory(to, qp494_boot_control, 0x121);
        to.write_each({30, 0x80A6}, 0);
        to.write_each({1, 0xA010}, 0);
        return to.write_each(pma_control, pma_reset);
    }

    hold_processors(to);
    if (to.type == phy_qp488e) {
        to.write_each({30, 0x4186}, 0x8000);
        write_each_memory(to, boot_control, 1);
    } else {
        lm_hw_pm_ext_phy_mem_write(to.broadcast, boot_control, 16);
        for (uint32_t i = 0; i < std::size(boot_stub); ++i)
            lm_hw_pm_ext_phy_mem_write(to.broadcast, boot_stub_address + 4 * i, boot_stub[i]);
    }
    to.write_each(processor_hold, 0);
}

int lm_hw_pm_ext_phy_fw_write(job& at, const download& to, uint32_t length) {
    const copper_phy& all = to.broadcast;
    all.write(address_high, 0);
    all.write(address_low, 0);
    all.write(memory_command, start_burst);
    uint32_t offset = 0;
    for (uint32_t word; offset < length && lm_phy_ext_fw_read_dword(at.device, offset, word) == 0; offset += 4) {
        all.write(data_high, word >> 16);
        all.write(data_low, word);
    }
    all.write(memory_command, end_burst);
    if (offset < length) return at.fail(trace_error, "The PHY's firmware can't be read at offset 0x%x\n", offset);

    if (to.type == phy_qp456) lm_hw_pm_ext_phy_mem_write(all, boot_control, 0);
    return 0;
}

bool has_started(uint16_t control) { return control == pma_running; }

int lm_hw_pm_ext_phy_init(job& at, const download& to) {
    if (to.type == phy_qp494) {
        to.write_each(broadcast_address, 0, 1);
        to.write_each(broadcast_mode, 0, 1);
        write_each_memory(to, qp494_boot_control, 0x20);
    } else {
        to.broadcast.write({1, 0xA008}, 0);
        to.write_each({30, 0x8004}, 0x5555);
        if (to.type == phy_qp488e) to.broadcast.write({1, 0xA003}, 0);
        to.broadcast.write(pma_control, pma_reset);
    }

    int status = 0;
    for (const copper_phy& phy : to.phys) {
        if (!phy.await(pma_control, has_started, {120, 10'000}))
            status = at.fail(trace_error, "The PHY at address %d didn't start\n", phy.address);
    }
    return status;
}

}

int lm_hw_pm_ext_phy_fw_download(job& at) {
    uint32_t length;
    if (lm_phy_ext_fw_open(at.device, length) != 0)
        return at.fail(trace_error, "The PHY's firmware can't be found in the NVRAM\n");

    download to = {lm_hw_pm_get_phy_type(at.config), {}, {at.device, 0}};
    for (size_t i = 0; i < at.shared.ports.size(); ++i)
        to.phys.push_back({at.device, static_cast<uint8_t>((at.config.external_phy_address & ~1u) + i)});

    if (to.type == phy_qp456) lm_hw_pm_ext_phy_dl_prepare(to);
    lm_hw_pm_ext_phy_dl_start(to);
    if (to.type != phy_qp456) lm_hw_pm_ext_phy_dl_prepare(to);
    return lm_hw_pm_ext_phy_fw_write(at, to, length) == 0 ? lm_hw_pm_ext_phy_init(at, to) : -1;
}
